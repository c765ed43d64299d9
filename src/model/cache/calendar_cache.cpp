/*
 * Maps calendar ids to shared records. Updates swap the pointer and leave the record alone, so a
 * reader keeps the old one until it asks again.
 */
#include "model/cache/calendar_cache.h"

namespace cache {

CalendarCache::CalendarPtr CalendarCache::GetCalendar(int64_t id) const {
  const auto found = calendars_.find(id);
  return found == calendars_.end() ? nullptr : found->second;
}

std::vector<CalendarCache::CalendarPtr> CalendarCache::GetAllCalendars() const {
  std::vector<CalendarPtr> calendars;
  for (const auto& [id, calendar] : calendars_) calendars.push_back(calendar);
  return calendars;
}

void CalendarCache::AddCalendars(const std::vector<ical::CalendarMetaPtr>& calendars) {
  for (const ical::CalendarMetaPtr& calendar : calendars) calendars_.try_emplace(calendar->Id, calendar);
}

void CalendarCache::UpdateCalendar(const CalendarPtr& calendar) {
  const auto found = calendars_.find(calendar->Id);
  // An update that comes after the calendar was removed therefore cannot bring it back.
  if (found != calendars_.end()) found->second = calendar;
}

void CalendarCache::RemoveCalendarsOfAccount(int64_t account_id) {
  // Looks at every entry, as the map is ordered by calendar id, not by account.
  std::erase_if(calendars_, [account_id](const auto& entry) { return entry.second->AccountId == account_id; });
}

}  // namespace cache
