/*
 * Syncs the calendars on one repeating timer, every 5 minutes while they are shown and every 15
 * while they are hidden. OnCalendarShown may sync at once and then calls DoSync, which sets the
 * timer to the fitting period; each tick runs SyncAll. The timer and the time of the last sync at
 * once lie in one shared SyncState.
 */
#include "ui/main_window/sync_calendar_helper.h"

#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "ui/fields/calendar_util.h"

namespace ui {
namespace {

constexpr int64_t kShownPeriodMs = 5 * 60'000, kHiddenPeriodMs = 15 * 60'000;
constexpr int64_t kLeastPauseSeconds = 10;

struct SyncState {
  platform::Timer period;
  int64_t last_at_once = 0;  // seconds since 1970
};

}  // namespace

void SyncCalendarHelper::OnCalendarShown(bool shown) {
  SyncState* state = platform::Lazy<SyncState>::Get();
  // The stored time starts at 0, so the first showing syncs at once; coming back after 10 s or
  // less just restarts the period.
  if (const int64_t now = platform::NowSeconds(); shown && now - state->last_at_once > kLeastPauseSeconds) {
    state->last_at_once = now;
    SyncAll();
  }
  DoSync(shown);
}

void SyncCalendarHelper::DoSync(bool shown) {
  platform::Lazy<SyncState>::Get()->period.StartRepeating(shown ? kShownPeriodMs : kHiddenPeriodMs, SyncAll);
}

void SyncCalendarHelper::SyncAll() {
  for (const int64_t account : cache::GetAccountIds()) SyncAccount(account);
}

void SyncCalendarHelper::FindAndSyncAll() {
  for (const int64_t account : cache::GetAccountIds()) {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    // Goes by the user's setting alone, where SyncAccount also wants HasCalendar to agree.
    if (config && config->EnableCalendar) CalendarUtil::SyncAccountCalendars(account, false);
  }
}

void SyncCalendarHelper::SyncAccount(int64_t account) {
  if (HasCalendar(account)) CalendarUtil::SyncAccountCalendars(account, false);
}

bool SyncCalendarHelper::HasCalendar(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  return config && CalendarUtil::HasCalendar(*config, true);
}

}  // namespace ui
