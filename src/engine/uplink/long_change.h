#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mailbox.h"

namespace qx {

// What the user does to very many mails of one account, of which this thread need not know more than how to find them.
// It is noted in the store (storage/mail/long_changes.h) and then made in parts: what is not done when the client ends
// is done after the next start. UI thread.
class LongChange final {
 public:
  // Runs on QX_DB, and names those first that are to be changed first.
  using SelectCallback = std::function<std::vector<int64_t>()>;
  // target: of a move. mailboxes: where the mails lie, when that is known; others can be listed meanwhile.
  LongChange(int64_t account, entity::SyncType type, const std::string& target, SelectCallback select,
             std::vector<std::string> mailboxes = {});

  void Run();
  // Before it runs: from now on it outlives the client, but can still be taken back.
  void Note();
  void TakeBack();

  static void GoOn(int64_t account);  // with those of the last run

 private:
  struct Pass;
  void RunOnDb(std::function<void(Pass* pass)> task);  // in the order of these calls

  const std::shared_ptr<Pass> pass_;  // QX_DB has it, but for what does not change
  bool notes_later_ = false;
};

}  // namespace qx
