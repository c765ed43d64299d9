/*
 * Implements the events that need more than a plain Notify: some clear a mark afterwards, some
 * rearm a timer, some are told once for a batch. The day runs in a circle: StartDateChangedChecker
 * sets the next midnight, CheckDate waits for it, tells the new day and starts over.
 */
#include "model/notify/notification_center.h"

#include <algorithm>

#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"

namespace notify {

NotificationCenter* NotificationCenter::GetInstance() {
  return platform::Lazy<NotificationCenter>::Get();
}

void AccountNotification::Invoke(int kind, const entity::AccountMeta& account) {
  // Indexed by Kind, so the order must follow the enum: kVerified is 3 and picks
  // OnAccountVerified.
  static constexpr std::function<void(const entity::AccountMeta&)> Observer::*kEvents[] = {
      &Observer::OnAccountLoaded,   &Observer::OnAccountAdded,       &Observer::OnAccountRemoved,
      &Observer::OnAccountVerified, &Observer::OnAccountLoginFailed, &Observer::OnAccountImported,
  };
  if (kind >= kLoaded && kind <= kImported) Notify(kEvents[kind], account);
}

void MigrateNotification::InvokeMigrateFinished(const shared::ErrorPtr& error) {
  Notify(&Observer::OnMigrateFinished, error);
  if (clear_running) clear_running();
}

void MigrateNotification::InvokeMigrateProgress(int stage, const std::string& email, double fraction) {
  Notify(&Observer::OnMigrateProgress, stage, email, fraction);
  if (stage == kFinishedState && clear_running) platform::TaskRunner::Current()->Post(clear_running);
}

void TimeChangedNotification::NotifyTimeChanged() {
  Notify(&Observer::OnTimeChanged);
  // The midnight computed earlier rests on the old clock or zone. Moving it does not tell
  // OnDateChanged, even if the clock jumped to another day.
  StartDateChangedChecker();
}

void TimeChangedNotification::NotifyResumed() {
  Notify(&Observer::OnResumed);
  NotifyTimeChanged();
}

// Computed anew for each day, since days have 23 to 25 hours; the second more keeps it from firing a moment too early.
void TimeChangedNotification::StartDateChangedChecker() {
  platform::CalendarTime day = platform::ToLocal(platform::NowMs());
  // On 31 January this asks for day 32, which FromLocal has to carry over to 1 February.
  next_day_ = platform::FromLocal({.year = day.year, .month = day.month, .day = day.day + 1, .second = 1});
  CheckDate();
}

void TimeChangedNotification::CheckDate() {
  const int64_t rest = next_day_ - platform::NowMs();
  // The wall clock decides, not the timer: woken 40 ms early, it waits another 40.
  if (rest > 0) return midnight_.Start(rest, [this] { CheckDate(); });
  Notify(&Observer::OnDateChanged);
  StartDateChangedChecker();
}

void ContactsNotification::NotifyContactViewChanged(const entity::ContactView& view) {
  Notify(&Observer::OnContactViewChanged, view);
  if (!in_batch_) Notify(&Observer::OnContactViewsChangeEnd);
}

// A flag, not a counter: the first EndBatch also ends nested batches.
void ContactsNotification::EndBatch() {
  in_batch_ = false;
  Notify(&Observer::OnContactViewsChangeEnd);
}

}  // namespace notify
