#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mission_complete.h"
#include "platform/base/timer.h"

namespace qx {

// Deletes the mails in an account's local recycle bin for good: first their files, then their rows, so that no file
// stays behind. What the server has yet to learn of a mail keeps it. Some mails at a time: others want the database,
// too.
class DeleteLocalMailFlow final : public MissionComplete {
 public:
  explicit DeleteLocalMailFlow(int64_t account) : account_id_(account) {}
  void Start();

 private:
  struct Trash {
    int count = 0;  // mails; 0: none are left, or they cannot be read
    std::vector<std::string> files;
  };
  static Trash CollectTrash(int64_t account);  // QX_DB

  // The steps, in the order in which they run.
  void FindAttachments();
  void RemoveAttachments(const Trash& trash);
  void RemoveTables();
  void Finish();

  const int64_t account_id_;
};

// Cleans all accounts, one after the other, and does it again ten minutes later.
class DeleteLocalMailFlowScheduler final : public FlowScheduler {
 public:
  void AddAccount(int64_t account) { accounts_.insert(account); }
  void RemoveAccount(int64_t account);
  void Start(int64_t delay);  // ms; the next run begins then, and not when it was to begin before
  void OnAccountEvent(const entity::AccountMeta& account) override { RemoveAccount(account.id); }

 private:
  void Run();
  void DoClean();

  std::set<int64_t> accounts_, pending_;  // pending: in this run
  std::unique_ptr<DeleteLocalMailFlow> current_;
  platform::Timer next_run_;
  platform::WeakBinder weak_;
};

}  // namespace qx
