#include "ui/fields/calendar_util.h"

#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui::CalendarUtil {

std::string FormatHourMinute(int hour, int minute) {
  return FormatString("%02d:%02d", hour, minute);
}

std::string FormatDate(int year, int month, int day) {
  return FormatString(GetStringById("STRID_CAL_DATE_FORMAT"), year, month, day);
}

std::string WeekDayName(int weekday) {
  static constexpr const char* kIds[] = {"STRID_SUNDAY",   "STRID_MONDAY", "STRID_TUESDAY", "STRID_WEDNESDAY",
                                         "STRID_THURSDAY", "STRID_FRIDAY", "STRID_SATURDAY"};
  return weekday >= 0 && weekday < std::ssize(kIds) ? GetStringById(kIds[weekday]) : "";
}

platform::CalendarTime ToLocalExploded(int64_t seconds) {
  return platform::ToLocal(seconds * 1000);
}

}  // namespace ui::CalendarUtil
