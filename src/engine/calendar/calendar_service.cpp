/*
 * Puts the CalendarService interface on top of the flows that FlowManager holds. The service has
 * no state of its own: each call looks up the scheduler or the reminder flow anew and hands the
 * work on. Synchronising goes to the scheduler, alerts and reminders to ReminderFlow.
 */
#include "engine/calendar/calendar_service.h"

#include "engine/calendar/reminder_flow.h"
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/frame/flow_manager.h"

namespace qx {
namespace {

template <class T>
T* Get() {
  return FlowManager::GetInstance()->Get<T>();
}

struct RunningCalendarService final : CalendarService {
  void Sync(int64_t account, SyncDone done) override {
    SyncCalendarFlowScheduler* const scheduler = Get<SyncCalendarFlowScheduler>();
    scheduler->FollowAccounts();  // the start asks for the festivals before it tells of the accounts
    scheduler->Sync(account, std::move(done));
  }
  void SyncLater(int64_t account) override { Get<SyncCalendarFlowScheduler>()->DelaySync(account, {}); }
  void GenerateAlerts(bool anew) override { Get<ReminderFlow>()->GenerateAlerts(anew); }
  void StartReminders() override { Get<ReminderFlow>()->Start(); }
};

}  // namespace

std::unique_ptr<CalendarService> MakeCalendarService() {
  return std::make_unique<RunningCalendarService>();
}

}  // namespace qx
