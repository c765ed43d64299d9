#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "protocol/imap/imap_message.h"
#include "shared/error.h"
#include "shared/index_set.h"

namespace mail {

// Messages that are asked for in batches, the newest first. One that the server cannot read must not keep the others
// away: what a batch does not bring is asked for in smaller ones, at last alone.
class MessageBatches {
 public:
  explicit MessageBatches(uint64_t most = ~0ull) : sizes_{most, 20, 1} {}
  void Add(const shared::IndexSet& uids) { waiting_[0].AddIndexSet(uids); }
  void Clear() { waiting_ = {}; }
  shared::IndexSet Next();  // empty: all were asked for
  // After a partial failure. Gives the message that is at fault, once it is found.
  shared::IndexSet AskAgain(shared::IndexSet batch, const std::vector<std::shared_ptr<IMAPMessage>>& came);

 private:
  // Those that never failed, those of a large batch that did, and those of a small one. The last come first.
  const std::array<uint64_t, 3> sizes_;
  std::array<shared::IndexSet, 3> waiting_;
};

// The fault lies with messages, not with the connection.
bool IsPartialFailure(const shared::ErrorPtr& error);

}  // namespace mail
