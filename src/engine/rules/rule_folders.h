#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "entity/mailbox.h"

// Mail rules name the folders that they fill by display paths, so whoever changes the cached folders tells here. The
// rules themselves are with the FilterManager. UI thread.
namespace qx {

void SyncRulesToCloud(int64_t account);  // after a change of the rules
// Folders have come or gone.
void CheckRulesMailbox(int64_t account);
// The server will never have it.
void RemoveRulesMailbox(const entity::Mailbox& mailbox);

// Make it before folders are renamed in the cache, and commit it afterwards.
class RulesMailboxUpdate {
 public:
  using Texts = std::map<std::string, std::string>;
  explicit RulesMailboxUpdate(int64_t account);
  void Commit(const Texts& new_ids = {}) const;  // by the old ones, where they differ

 private:
  int64_t account_;
  Texts old_paths_;  // by id
};

}  // namespace qx
