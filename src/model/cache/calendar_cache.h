#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "entity/ical.h"

namespace cache {

// The calendars of all accounts.
class CalendarCache {
 public:
  using CalendarPtr = std::shared_ptr<const ical::CalendarMeta>;

  CalendarPtr GetCalendar(int64_t id) const;  // null: none
  std::vector<CalendarPtr> GetAllCalendars() const;
  void AddCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);  // one that is there stays as it is
  void UpdateCalendar(const CalendarPtr& calendar);                        // one that is not there is not added
  void RemoveCalendar(int64_t id) { calendars_.erase(id); }
  void RemoveCalendarsOfAccount(int64_t account_id);
  void Clear() { calendars_.clear(); }

 private:
  std::map<int64_t, CalendarPtr> calendars_;
};

}  // namespace cache
