/*
 * Stores alerts for some weeks ahead on QX_DB and tells observers which of them are due.
 * GenerateAlerts fills the store through ExtendAlerts and comes back by timer. Start reads what is
 * due and hands it to DidReadDueAlerts, which sets the timer for the next Start. told_ goes from
 * one round into the next, so that an alert already announced is not dropped as too late.
 */
#include "engine/calendar/reminder_flow.h"

#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

constexpr int64_t kDay = 86400;
// Longer than kPeriodMs: a check that finds just enough still leaves a day's alerts when the next
// one comes.
constexpr int64_t kLeast = 4 * kDay;    // so much has to lie ahead
constexpr int64_t kWindow = 20 * kDay;  // so much is made at a time
constexpr int64_t kPeriodMs = 3 * kDay * 1000, kRetryMs = 3600 * 1000;
constexpr int64_t kLateness = 300;  // seconds by which a busy computer may miss the end of an event

// anew: also what is there already. False: nothing has changed, and the same time is still to be done. QX_DB.
bool ExtendAlerts(bool anew) {
  storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  if (!config || !provider) return false;
  const int64_t now = platform::NowSeconds(), stored = config->GetGenerateAlertsDate(), until = stored ? stored : now;
  if (!anew && until - now >= kLeast) return true;
  // With two days of alerts left, this makes those from day 2 to day 22. If the stored date passed
  // two days ago, the gap is filled as well: from two days back to 20 days ahead.
  const int64_t from = anew ? std::min(until, now) : until;
  const int64_t to = (anew ? now : std::max(until, now)) + kWindow;
  const bool made = storage::CalendarStorage::GetInstance()->ExecuteInTransaction(
      [&] { return (!anew || provider->DeletePendingAlerts(from)) && provider->GenerateAlerts(from, to); });
  if (!made) LOG(ERROR) << "Reminders cannot be worked out";
  // The date moves on only after the alerts are stored, so a failure before that leaves the period
  // to be made again.
  return made && config->SetGenerateAlertsDate(to);
}

}  // namespace

void ReminderFlow::Start() {
  alert_timer_.Stop();
  shared::PostTaskForResult(
      shared::QX_DB,
      [told = told_, now = platform::NowSeconds()] {
        Due due;
        storage::CalendarProvider* const provider = storage::GetCalendarProvider();
        if (!provider || !provider->GetDueAlerts(now, &due.alerts, &due.seconds_to_next)) return due;
        std::set<int64_t> over;
        for (const ical::Alert& alert : due.alerts) {
          constexpr int32_t kPutOff = 1;
          // An event that ended at 10:00 still rings at 10:04 and is over at 10:06. An alarm set
          // later than the end counts from its own time.
          const bool is_over = std::max(alert.End, alert.AlarmTime) + kLateness < now;
          if (is_over && alert.State != kPutOff && !told.contains(alert.Id)) over.insert(alert.Id);
        }
        std::erase_if(due.alerts, [&](const ical::Alert& alert) { return over.contains(alert.Id); });
        if (!over.empty()) provider->DeleteAlerts(over);
        return due;
      },
      weak_.Bind([this](const Due& due) { DidReadDueAlerts(due); }));
}

void ReminderFlow::DidReadDueAlerts(const Due& due) {
  told_.clear();
  for (const ical::Alert& alert : due.alerts) told_.insert(alert.Id);
  // Zero sets no timer; then it takes another call of Start to look again.
  if (due.seconds_to_next > 0) alert_timer_.Start(due.seconds_to_next * 1000, [this] { Start(); });
  notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotification::Observer::OnAlertsDue, due.alerts);
}

void ReminderFlow::GenerateAlerts(bool anew) {
  generation_timer_.Stop();
  shared::PostTaskForResult(
      shared::QX_DB, [anew] { return ExtendAlerts(anew); }, weak_.Bind([this](bool done) {
        generation_timer_.Start(done ? kPeriodMs : kRetryMs, [this] { GenerateAlerts(false); });
      }));
}

}  // namespace qx
