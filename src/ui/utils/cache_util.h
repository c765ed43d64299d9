#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "model/cache/calendar_cache.h"

// What windows ask the caches of folders and calendars. UI thread.
namespace ui {

// The folder is only here, or waits for its id on the server. None: there is no such folder.
std::optional<bool> IsSpecialSyncStateMailbox(int64_t account, const std::string& mailbox);

// As in the folder tree; those of one type keep their order.
void SortMailboxesByTypeOrder(entity::Mailboxes* mailboxes);
entity::Mailboxes GetSortedMailboxes(int64_t account);

// All lists are in the order of the calendars' ids.
class CalendarCacheUtil {
 public:
  using CalendarPtr = cache::CalendarCache::CalendarPtr;
  using Calendars = std::vector<CalendarPtr>;

  static CalendarPtr GetCalendar(int64_t id);  // null: none
  static Calendars GetAccountCalendars(int64_t account);
  static std::map<int64_t, Calendars> GetCalendarsByAccount();
  static Calendars GetAllCalendars();
  // A colour without alpha is made opaque. A calendar that is there stays as it is.
  static void AddCalendar(const ical::CalendarMetaPtr& calendar) { AddCalendars({calendar}); }
  static void AddCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);
  static void ResetCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);
  static void RemoveCalendar(int64_t id);
  static void UpdateCalendar(const CalendarPtr& calendar);  // one that is not there is not added
};

}  // namespace ui
