/*
 * Answers what may be done with calendars and their events, picks the calendar for a new event,
 * and carries changes to the page, the reminders and the servers. Lookups go to the calendar
 * cache. ReloadCalendars fills that from the database, while SetCalendarVisible changes the cache
 * first and the database afterwards.
 */
#include <algorithm>
#include <tuple>

#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "protocol/dav/caldav.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/base/main_window_base.h"
#include "ui/calendar/calendar_page.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"

// Accounts, calendars and their servers: the part of CalendarUtil that needs the client's data.
namespace ui::CalendarUtil {
namespace {

// Methods that a server allows.
enum : int64_t { kDeleteAllowed = 0x10, kMakeCalendarAllowed = 0x200 };

constexpr char kLastCalendarKey[] = "CalendarOfLastEvent";

// Null while there is no main window or its calendar tab holds no CalendarPage; the callers below
// then do nothing or return false.
CalendarPage* GetPage() {
  return GetMainWindow() ? dynamic_cast<CalendarPage*>(GetMainWindow()->GetPage(kTabCalendar)) : nullptr;
}

}  // namespace

// What may be done.

bool CanCreateCalendar(int64_t account_options) {
  // The options are a set of bits: 0x210 allows both methods, 0x10 only deletion, and then no
  // calendar can be made.
  return (account_options & kMakeCalendarAllowed) != 0;
}

CalendarPermission GetCalendarPermission(int64_t account_options, uint32_t privileges) {
  // These two are compared as whole values, and must be sorted out before the caldav functions
  // read the number as a set of rights.
  if (privileges == storage::kLocalCalendar) return {true, true};
  if (privileges == storage::kFestivalCalendar) return {};
  // Deleting a calendar needs both the server's method and the right to it: with options of 0x200
  // it is refused whatever the privileges say.
  return {caldav::CanWriteProperties(privileges),
          (account_options & kDeleteAllowed) != 0 && caldav::CanDeleteEvents(privileges)};
}

// The account's options play no part for events; beyond the two special kinds only the calendar's
// own privileges count.
EventPermission GetEventPermission(uint32_t privileges) {
  if (privileges == storage::kLocalCalendar) return {true, true, true};
  if (privileges == storage::kFestivalCalendar) return {};
  return {caldav::CanCreateEvents(privileges), caldav::CanWriteContent(privileges),
          caldav::CanDeleteEvents(privileges)};
}

EventPermission GetEventPermissionById(int64_t calendar) {
  const CalendarCacheUtil::CalendarPtr found = CalendarCacheUtil::GetCalendar(calendar);
  return GetEventPermission(found ? found->Privileges : 0);
}

// Accounts and calendars.

bool HasCalendar(const entity::AccountConfig& config, bool use_switch) {
  // Without use_switch the question is only whether a server is set up, even if the user has
  // turned the calendars off.
  return config.CalendarConfig && !config.CalendarConfig->host.empty() && (!use_switch || config.EnableCalendar);
}

std::set<int64_t> GetCalendarAccounts() {
  std::set<int64_t> accounts;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (HasCalendar(account->config, true)) accounts.insert(account->meta.id);
  }
  return accounts;
}

std::set<int64_t> GetCalendarIds(bool only_calendar_accounts, bool only_shown) {
  std::set<int64_t> accounts = GetCalendarAccounts(), ids;
  // Local calendars belong to kNoAccount, which is not among the accounts with a server. Without
  // this line only_calendar_accounts would leave them out.
  accounts.insert(storage::kNoAccount);
  for (const CalendarCacheUtil::CalendarPtr& calendar : CalendarCacheUtil::GetAllCalendars()) {
    if (only_calendar_accounts && !accounts.contains(calendar->AccountId)) continue;
    if (calendar->Visible || !only_shown) ids.insert(calendar->Id);
  }
  return ids;
}

int64_t GetCalendarForNewEvents() {
  const std::string last = config::GetAppString(kLastCalendarKey);
  // Tuples are compared from the left, and true is greater than false. The calendar used last wins
  // even if it is hidden; then come visible ones, those of an account, and primary ones. The
  // negated id settles the rest: of 3 and 7, -3 is greater, so 3 wins.
  const auto rank = [&last](const ical::CalendarMeta& calendar) {
    return std::tuple(std::to_string(calendar.Id) == last, calendar.Visible, calendar.AccountId != storage::kNoAccount,
                      calendar.IsPrimary, -calendar.Id);
  };
  CalendarCacheUtil::CalendarPtr best;
  for (const int64_t id : GetCalendarIds(true, false)) {
    const CalendarCacheUtil::CalendarPtr calendar = CalendarCacheUtil::GetCalendar(id);
    // This also passes over the calendar used last if it no longer takes new events. If none is
    // left, the result is 0.
    if (!calendar || !GetEventPermission(calendar->Privileges).create) continue;
    if (!best || rank(*calendar) > rank(*best)) best = calendar;
  }
  return best ? best->Id : 0;
}

void SetCalendarForNewEvents(int64_t calendar) {
  config::StoreAppText(kLastCalendarKey, std::to_string(calendar));
}

void SortCalendars(CalendarCacheUtil::Calendars* calendars) {
  // False sorts before true, so festival calendars come last, and within each group the greater id
  // comes first: 3, 7 and a festival calendar 5 become 7, 3, 5.
  std::ranges::stable_sort(*calendars, {}, [](const CalendarCacheUtil::CalendarPtr& calendar) {
    return std::pair(calendar->Privileges == storage::kFestivalCalendar, -calendar->Id);
  });
}

uint32_t GetCalendarColor(int64_t calendar) {
  const CalendarCacheUtil::CalendarPtr found = CalendarCacheUtil::GetCalendar(calendar);
  // A calendar that is not in the cache gets the value with all bits set.
  return found ? found->Color : ~0u;
}

std::string GetLocalAccountName() {
  return GetStringById("STRID_CAL_ACCOUNT_QUORVANE");
}

std::string GetAccountName(const entity::AccountMeta& account) {
  return account.name.empty() ? account.email : account.name;
}

// Refreshing.

void Refresh(int mask) {
  if (mask & kRefreshEvents) RefreshCalendarEvents();
  if (mask & kRefreshReminders) qx::GetServices().calendars->StartReminders();
}

void RefreshCalendarEvents() {
  if (CalendarPage* page = GetPage()) page->ReloadEvents();
}

bool RemoveInPage(int64_t event, int64_t occurrence_start, bool whole_series) {
  CalendarPage* const page = GetPage();
  return page && page->RemoveEvent(event, occurrence_start, whole_series);
}

void EndWaitingRemoval() {
  if (CalendarPage* page = GetPage()) page->EndWaitingRemoval();
}

void RefreshCalendarList() {
  if (CalendarPage* page = GetPage()) page->Reload();
}

void ShowHoursInPage(const ical::Event& event) {
  // An event of whole days has no hours to bring into view, so the page is not even looked up.
  CalendarPage* const page = event.AllDay ? nullptr : GetPage();
  if (page) page->ShowHours(event.DTStart, event.GetEndTime());
}

void NotifySettingsCalendars() {
  if (TabPage* page = GetMainWindow() ? GetMainWindow()->GetPage(kTabSettings) : nullptr) page->OnCalendarsChanged();
}

void ReloadCalendars() {
  using Calendars = std::vector<ical::CalendarMetaPtr>;
  // No value means that reading failed. An empty list is a valid answer and empties the cache, so
  // the two must stay apart, or a failed read would wipe out all calendars.
  const auto read = []() -> std::optional<Calendars> {
    Calendars calendars;
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    if (!provider || !provider->GetCalendars(storage::RowScope::kLive, &calendars)) return std::nullopt;
    return calendars;
  };
  shared::PostTaskForResult(shared::QX_DB, read, [](std::optional<Calendars> calendars) {
    if (!calendars) return;  // what is known stays
    // The accounts are asked for when the rows arrive, so one that went while the database was
    // read does not bring its calendars back. Local calendars stay only if this set holds
    // kNoAccount.
    const std::set<int64_t> accounts = cache::GetActiveAccountIds(true);
    std::erase_if(*calendars, [&](const auto& calendar) { return !accounts.contains(calendar->AccountId); });
    // The cache is filled before the page is told to query its calendars again.
    CalendarCacheUtil::ResetCalendars(*calendars);
    RefreshCalendarList();
  });
}

void SetCalendarVisible(int64_t id, bool visible) {
  const CalendarCacheUtil::CalendarPtr calendar = CalendarCacheUtil::GetCalendar(id);
  if (!calendar) {
    LOG(ERROR) << "SetCalendarVisible: Calendar not found. " << id;
    return;
  }
  if (calendar->Visible == visible) return;
  // Others may hold the cached object, such as the rows of an open list. So a copy is changed and
  // put in its place.
  const auto changed = std::make_shared<ical::CalendarMeta>(*calendar);
  changed->Visible = visible;
  CalendarCacheUtil::UpdateCalendar(changed);
  // The cache already has the new value, so the window need not wait for the database. Without a
  // provider the change is not stored.
  shared::PostTaskToDb([id, visible] {
    if (auto* provider = storage::GetCalendarProvider()) provider->SetCalendarVisible(id, visible);
  });
}

// The servers.

void SyncCalendarOfCalendar(int64_t calendar) {
  const CalendarCacheUtil::CalendarPtr found = CalendarCacheUtil::GetCalendar(calendar);
  if (found) SyncAccountCalendars(found->AccountId, true);
}

void SyncAccountCalendars(int64_t account, bool delayed) {
  // Only positive ids are synchronised, so SyncCalendarOfCalendar can pass on the account of a
  // calendar untested.
  if (account <= 0) return;
  qx::CalendarService& calendars = *qx::GetServices().calendars;
  // The empty callback means that nobody is told when this synchronisation ends.
  delayed ? calendars.SyncLater(account) : calendars.Sync(account, {});
}

}  // namespace ui::CalendarUtil
