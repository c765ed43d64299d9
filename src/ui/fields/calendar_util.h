#pragma once

#include <cstdint>
#include <string>

#include "platform/base/time.h"

// Days and times as windows show them. Months count from 1.
namespace ui::CalendarUtil {

std::string FormatHourMinute(int hour, int minute);  // "09:30"
std::string FormatDate(int year, int month, int day);
std::string WeekDayName(int weekday);  // 0 is Sunday; "" beyond 6
platform::CalendarTime ToLocalExploded(int64_t seconds);

}  // namespace ui::CalendarUtil
