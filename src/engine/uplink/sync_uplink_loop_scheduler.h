#pragma once

#include <functional>
#include <map>
#include <memory>

#include "engine/frame/flow_scheduler.h"
#include "engine/uplink/sync_uplink_loop.h"

namespace qx {

// One loop for each account.
class SyncUplinkLoopScheduler final : public FlowScheduler {
 public:
  // done: the queue is empty, or cannot be replayed now. At once when the account's server learns nothing.
  void Start(const entity::AccountKey& account, int priority, std::function<void()> done);
  void StartAndHold(const entity::AccountKey& account, int priority, SyncUplinkLoop::HoldWhen when,
                    std::function<void(SyncUplinkLoop::Hold)> held);
  // What waits for the server goes on once somebody has an answer of it: the network is back, or the user has asked.
  void RunWhenReached(int64_t account, std::function<void()> task);
  void OnServerReached(int64_t account);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  SyncUplinkLoop* GetLoop(const entity::AccountKey& account, int priority);  // null: the server learns nothing

  std::map<int64_t, std::shared_ptr<SyncUplinkLoop>> loops_;
  std::multimap<int64_t, std::function<void()>> waiting_;  // by account
};

}  // namespace qx
