#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "engine/calendar/calendar_run.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"

namespace qx {

// Brings the calendars of an account and its server into step. Account -1 has those that belong to none: the festivals.
// UI thread.
class SyncCalendarFlowScheduler final : public FlowScheduler {
 public:
  // At once. Who asks while a run is under way hears how that one ended.
  void Sync(int64_t account, SyncCalendarCallback callback);
  // After a change here: when nobody has called for five seconds, because more may follow.
  void DelaySync(int64_t account, SyncCalendarCallback callback);
  // From now on the calendars of each account are looked for and brought when it comes, or can log in again.
  void FollowAccounts();
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  struct Delayed {
    platform::Timer timer;
    std::vector<SyncCalendarCallback> callbacks;
  };
  void OnDelayEnded(int64_t account);

  FlowTable<int64_t, CalendarRun> flows_;
  std::map<int64_t, Delayed> delayed_;
  std::unique_ptr<notify::AccountNotificationDelegate> accounts_;
};

}  // namespace qx
