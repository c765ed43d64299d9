#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "entity/ical.h"

namespace qx {

// Makes the first calendars that belong to no account, unless there are some of the client's own making: two at the
// first start, one (`single`) after the user has removed them all. `added` may be null. QX_DB.
void InitDefaultCalendars(bool single, std::vector<ical::CalendarMeta>* added);
bool IsDefaultCalendar(const ical::CalendarMeta& calendar);

// Synchronises the calendars of festivals, which belong to no account, now and then every hour. UI thread.
void ScheduleSyncFestivals(std::function<void(int64_t account_id)> sync);

}  // namespace qx
