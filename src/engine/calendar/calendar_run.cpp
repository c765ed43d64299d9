/*
 * Ends a calendar run once: it logs the result, records the error for the account, tells the
 * observers, starts the reminders and at last calls the waiting callbacks. A later Finish or Abort
 * does nothing once completed() holds.
 */
#include "engine/calendar/calendar_run.h"

#include "engine/calendar/reminder_flow.h"
#include "engine/frame/flow_manager.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"

namespace qx {

void CalendarRun::Finish(const shared::ErrorPtr& error) {
  if (completed()) return;
  if (error) {
    LOG(WARNING) << "SyncCalendarFlow finish with error code " << error->code << ". Detail: " << error->description;
  } else {
    LOG(INFO) << "End sync calendar for account : " << account_;
  }
  // Taken out of the member first, so that the loop below runs over a list nobody else can change.
  // account_ is still read after Complete(), so the object has to outlive this call.
  const auto callbacks = std::exchange(callbacks_, {});
  Complete();
  ui::SetCalendarSyncError(account_, error);
  notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotification::Observer::OnCalendarsSynced, account_,
                                                  error);
  FlowManager::GetInstance()->Get<ReminderFlow>()->Start();
  for (const SyncCalendarCallback& callback : callbacks) {
    if (callback) callback(error);
  }
}

}  // namespace qx
