#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/base/time.h"

// Time zones of calendars, by the names of the computer's zone database ("Asia/Shanghai", "UTC"). "" is the local zone.
// One that only its calendar explains, or explains otherwise, goes by the text of its VTIMEZONE.
namespace ical {

// The name for a TZID, which may also be a Windows name or one with a prefix of its maker; "" when nobody knows it.
std::string FindZone(std::string_view tzid);
std::string GetLocalZone();
std::string GetTzid(const std::string& zone);  // under which lines of a calendar name it

// Wall clock and seconds since 1970. A time that a change of the clock skips is moved on; of a doubled one the first
// counts.
int64_t FromWallClock(const platform::CalendarTime& time, const std::string& zone);
platform::CalendarTime ToWallClock(int64_t seconds, const std::string& zone);

// Whole days are kept by their first moment here, which is not midnight everywhere. The first moment of the day that
// `time` means: midnight of Greenwich, as stored, or the nearest one here, should the computer have been elsewhere.
int64_t GetDayStart(int64_t time, int days_later = 0);
int64_t GetDayNumber(int64_t time);  // the same day, counted from 1970

// A VTIMEZONE for this TZID, good from that time on; "" when the zone database does not know it.
std::string WriteZone(const std::string& tzid, int64_t from);

}  // namespace ical
