/*
 * Creates the client's own calendars when there are none, recognises them again by collection
 * name, and drives the hourly festival synchronisation. The creation is one transaction on the
 * database; the hourly part only calls the function it was given and posts itself anew.
 */
#include "engine/calendar/default_calendars.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

constexpr int64_t kHourMs = 3600 * 1000;
constexpr char kOnly[] = "default", kWork[] = "work", kLife[] = "life";

ical::CalendarMeta MakeCalendar(const char* collection, const char* name, uint32_t color) {
  ical::CalendarMeta calendar;
  calendar.CollectionName = collection;
  calendar.AccountId = storage::kNoAccount;
  calendar.AccountType = 2;
  calendar.DisplayName = name;
  calendar.Privileges = storage::kLocalCalendar;
  calendar.Color = color;
  return calendar;
}

}  // namespace

void InitDefaultCalendars(bool single, std::vector<ical::CalendarMeta>* added) {
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  if (!provider) {
    LOG(ERROR) << "Cannot get calendar provider.";
    return;
  }
  std::vector<ical::CalendarMetaPtr> present;
  // A failed read ends here too, so calendars are not added on a mere guess that there are none.
  // Festival calendars have no account either, but other privileges, and do not count. `added` is
  // left untouched on this way.
  if (!provider->GetCalendars(storage::kNoAccount, storage::RowScope::kAll, &present) ||
      std::ranges::find(present, storage::kLocalCalendar, &ical::CalendarMeta::Privileges) != present.end()) {
    return;
  }
  LOG(INFO) << "Default account has no account. Add default calendars.";
  std::vector<ical::CalendarMeta> calendars;
  if (single) {
    calendars = {MakeCalendar(kOnly, "默认", 0xFFF17A73)};
  } else {
    calendars = {MakeCalendar(kWork, "工作", 0xFFF17A73), MakeCalendar(kLife, "生活", 0xFFFBC673)};
  }
  // All or none: if the second calendar cannot be added, the first is not kept either, and `added`
  // gets an empty list.
  const bool stored = storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    return std::ranges::all_of(calendars,
                               [&](ical::CalendarMeta& calendar) { return provider->AddCalendar(&calendar); });
  });
  if (!stored) {
    LOG(ERROR) << "Failed add calendar";
    calendars.clear();
  }
  if (added) *added = std::move(calendars);
}

bool IsDefaultCalendar(const ical::CalendarMeta& calendar) {
  return calendar.AccountId == storage::kNoAccount && calendar.Privileges == storage::kLocalCalendar &&
         std::ranges::count(std::initializer_list<std::string_view>{kOnly, kWork, kLife}, calendar.CollectionName) > 0;
}

// Each round hands `sync` on to the next task and nothing ends the chain. A second call from
// outside would start a second chain, so one call is enough.
void ScheduleSyncFestivals(std::function<void(int64_t account_id)> sync) {
  sync(storage::kNoAccount);
  shared::PostDelayedTask(
      shared::QX_MAIN, [sync = std::move(sync)]() mutable { ScheduleSyncFestivals(std::move(sync)); }, kHourMs);
}

}  // namespace qx
