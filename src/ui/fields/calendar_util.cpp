/*
 * Helpers for the calendar's fields: they convert between seconds and local dates, word moments,
 * spans, reminders and repetitions, and pack colours. Nothing is stored here; the clock format is
 * read from the calendar settings at each call. Days are reckoned by date and not by adding 86400
 * seconds, since a day on which the clocks change has another length. The texts are built on the
 * functions for days, which take seconds and leave milliseconds to the platform.
 */
#include "ui/fields/calendar_util.h"

#include <array>
#include <chrono>
#include <cstdlib>

#include "entity/event_text.h"
#include "shared/visible_text.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/time_box.h"
#include "ui/fields/time_chooser.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui::CalendarUtil {
namespace {

constexpr int64_t kMinute = 60, kHour = 3600, kDay = 86'400, kWeek = 7 * kDay;

// Tuples compare from left to right, so year goes before month and month before day.
auto DateOf(const Time& time) {
  return std::tuple(time.year, time.month, time.day);
}

int Compare(const auto& a, const auto& b) {
  return a < b ? -1 : a > b ? 1 : 0;
}

// As the calendar's page writes it.
std::string FormatHalfDayTime(int hour, int minute) {
  // Hours 0 and 12 both read 12, and 13 reads 1: (13 + 11) % 12 + 1.
  return FormatString("%s%d:%02d", hour < 12 ? "上午" : "下午", (hour + 11) % 12 + 1, minute);
}

}  // namespace

// Days.

Time ToLocalExploded(int64_t seconds) {
  return platform::ToLocal(seconds * 1000);
}

int64_t LocalTime(int year, int month, int day, int hour, int minute, int second) {
  return platform::FromLocal(
             {.year = year, .month = month, .day = day, .hour = hour, .minute = minute, .second = second}) /
         1000;
}

int64_t NextDayStart(int year, int month, int day) {
  // After the last day of a month this passes a day that the month lacks, such as 32, and relies
  // on FromLocal to carry it over.
  return LocalTime(year, month, day + 1, 0, 0, 0);
}

int64_t PreviousDayStart(int year, int month, int day) {
  // On the 1st the day is 0, which FromLocal has to take as the last day of the month before.
  return LocalTime(year, month, day - 1, 0, 0, 0);
}

bool IsSameDay(const Time& a, const Time& b) {
  return DateOf(a) == DateOf(b);
}

int CompareDate(const Time& a, const Time& b) {
  return Compare(DateOf(a), DateOf(b));
}

int CompareDateTime(const Time& a, const Time& b) {
  // Seconds do not count: 9:00:05 and 9:00:50 are equal.
  return Compare(std::tuple(DateOf(a), a.hour, a.minute), std::tuple(DateOf(b), b.hour, b.minute));
}

// Slots are half hours from midnight, and a time between two goes to the later: 9:00 is 18, 9:10
// is 19 and 9:31 is 20. After 23:30 no slot of the day is left, so kAllDaySlot is the answer.
int TimeToSlot(int hour, int minute) {
  if (minute == 0) return 2 * hour;
  if (minute <= 30) return 2 * hour + 1;
  return hour < 23 ? 2 * hour + 2 : kAllDaySlot;
}

void SetDefaultStartSlot(TimeBox* box, const Time& date) {
  constexpr int kNineOClock = 18;
  const Time now = platform::ToLocal(platform::NowMs());
  // For today the list starts at the coming half hour: 14:10 gives 29, which is 14:30, and 14:31
  // gives 30, which is 15:00. Unlike in TimeToSlot, a full hour moves on as well: 14:00 gives 29.
  box->SetAllDayScrollSlot(!IsSameDay(now, date) ? kNineOClock : now.hour * 2 + (now.minute < 31 ? 1 : 2));
}

// Texts.

std::string GetTitle(const ical::Event& event) {
  const std::string title = shared::KeepVisibleLine(event.Summary);
  // A summary with nothing visible in it counts as having no title.
  return title.empty() ? GetStringById("STRID_CAL_NO_TITLE") : title;
}

std::string GetWeekName(int weekday) {
  // Sunday is 0, as in GetWeekdayName. A number out of range gives an empty text.
  return weekday >= 0 && weekday <= 6 ? GetStringById("STRID_WEEK" + std::to_string(weekday)) : "";
}

std::string GetWeekdayName(int weekday) {
  static constexpr const char* kIds[] = {"STRID_SUNDAY",   "STRID_MONDAY", "STRID_TUESDAY", "STRID_WEDNESDAY",
                                         "STRID_THURSDAY", "STRID_FRIDAY", "STRID_SATURDAY"};
  return weekday >= 0 && weekday < std::ssize(kIds) ? GetStringById(kIds[weekday]) : "";
}

std::string FormatDate(int year, int month, int day) {
  return FormatString(GetStringById("STRID_CAL_DATE_FORMAT"), year, month, day);
}

std::string FormatMonthDay(int month, int day) {
  return FormatString(GetStringById("STRID_CAL_DATE_FORMAT3"), month, day);
}

std::string FormatHourMinute(int hour, int minute) {
  // The half-day form has no leading zero, so this function and the short one differ only with the
  // 24-hour clock: 09:05 and 9:05.
  if (!GetCalendarSettings().Is24HoursFormat) return FormatHalfDayTime(hour, minute);
  return FormatString("%02d:%02d", hour, minute);
}

std::string FormatHourMinuteShort(int hour, int minute) {
  if (!GetCalendarSettings().Is24HoursFormat) return FormatHalfDayTime(hour, minute);
  return FormatString("%d:%02d", hour, minute);
}

std::string FormatMoment(int64_t start, bool all_day) {
  const Time time = ToLocalExploded(start), now = platform::ToLocal(platform::NowMs());
  const auto is_in = [&](int days) {
    // Noon is far from both ends of the day, so a change of the clocks cannot shift the result to
    // a neighbouring date.
    return IsSameDay(time, ToLocalExploded(LocalTime(now.year, now.month, now.day + days, 12, 0, 0)));
  };
  // The order matters: on the last day of a year, the next day is still called tomorrow and is not
  // written with its year.
  const std::string day = is_in(0)                ? GetStringById("STRID_CAL_TODAY")
                          : is_in(1)              ? GetStringById("STRID_CAL_TOMORROW")
                          : time.year == now.year ? FormatMonthDay(time.month, time.day)
                                                  : FormatDate(time.year, time.month, time.day);
  return all_day ? day : day + " " + FormatHourMinuteShort(time.hour, time.minute);
}

std::string FormatSpan(int64_t start, int64_t end, bool all_day) {
  const Time first = ToLocalExploded(start);
  Time last = ToLocalExploded(end);
  // With the 24-hour clock, 22:00 to midnight reads as 22:00 to 24:00 of the same day, not as 0:00
  // of the next. An event without length that stands at midnight keeps its date, hence end >
  // start.
  if (!all_day && end > start && last.hour == 0 && last.minute == 0 && GetCalendarSettings().Is24HoursFormat) {
    last = ToLocalExploded(PreviousDayStart(last.year, last.month, last.day));  // midnight is the end of a day
    last.hour = 24;
  }
  // From the 1st at 0:00 to the 3rd at 0:00 are two whole days, so the last one shown is the 2nd.
  if (all_day) last = ToLocalExploded(PreviousDayStart(last.year, last.month, last.day));  // ends are exclusive
  // An all-day event whose end equals its start has a last day before its first, and counts as one
  // day too.
  const bool one_day = CompareDate(last, first) <= 0;
  const std::string first_day = FormatDate(first.year, first.month, first.day);
  // The last day is left out if it is the first one too, and its year if that is the same.
  const std::string last_day = one_day                   ? ""
                               : last.year == first.year ? FormatMonthDay(last.month, last.day)
                                                         : FormatDate(last.year, last.month, last.day);
  if (all_day) return first_day + " " + (one_day ? GetStringById("STRID_CAL_ALL_DAY") : "至 " + last_day);
  return first_day + " " + FormatHourMinuteShort(first.hour, first.minute) + " 至 " + last_day + (one_day ? "" : " ") +
         FormatHourMinuteShort(last.hour, last.minute);
}

// The presets are known by what they read.
std::string ReminderToText(const ical::Alarm& reminder, ReminderPreset* preset) {
  *preset = kOwnDesign;
  // Here Timestamp is a moment. For the other types it is a distance in seconds, negative for
  // before.
  if (reminder.TriggerType == ical::kAtTime) {
    const Time time = ToLocalExploded(reminder.Timestamp);
    return FormatDate(time.year, time.month, time.day) + " " + FormatHourMinuteShort(time.hour, time.minute);
  }
  std::string text;
  if (reminder.TriggerType == ical::kFromEnd) text = GetStringById("STRID_CAL_TIME_END");
  // A reminder before the start gets no prefix, only its length and the word for before. At a
  // distance of 0 the prefix is the whole text.
  if (reminder.TriggerType == ical::kFromStart && reminder.Timestamp >= 0) text = GetStringById("STRID_CAL_TIME_BEGIN");
  // A length of 0 has to stay out: no unit would fit it, and the search below would have no result
  // to read.
  if (const int64_t length = std::abs(reminder.Timestamp); length != 0) {
    constexpr std::pair<int64_t, const char*> kUnits[] = {{kWeek, "STRID_CAL_TIME_WEEK"},
                                                          {kDay, "STRID_CAL_TIME_DAY"},
                                                          {kHour, "STRID_CAL_TIME_HOUR"},
                                                          {kMinute, "STRID_CAL_TIME_MINUTE"},
                                                          {1, "STRID_CAL_TIME_SECOND"}};
    // An hour and a half are 90 minutes.
    const auto says_it = [length](int64_t unit) { return length >= unit && (length % unit < kMinute); };
    const auto& [unit, id] = *std::ranges::find_if(kUnits, says_it, &std::pair<int64_t, const char*>::first);
    text += FormatString(GetStringById(id), length / unit) +
            GetStringById(reminder.Timestamp < 0 ? "STRID_CAL_TIME_BEFORE" : "STRID_CAL_TIME_AFTER");
  }
  constexpr std::pair<ReminderPreset, const char*> kPresets[] = {
      {kOnTime, "STRID_CAL_NOTIFY_ONTIME"},   {k10Minutes, "STRID_CAL_NOTIFY_10MIN"},
      {k30Minutes, "STRID_CAL_NOTIFY_30MIN"}, {k1Hour, "STRID_CAL_NOTIFY_1HOUR"},
      {k1Day, "STRID_CAL_NOTIFY_1DAY"},       {k1Week, "STRID_CAL_NOTIFY_1WEEK"},
  };
  // A preset is recognised only if the text composed above equals its own string exactly. The
  // strings for units, before and after therefore have to agree with those of the presets in every
  // language.
  for (const auto& [value, id] : kPresets) {
    if (text != GetStringById(id)) continue;
    *preset = value;
    break;
  }
  return text;
}

bool GetRRuleText(const std::string& rule, const Time& start, std::string* text, std::string* until, RepeatKind* kind) {
  // The rule is searched as plain text, not parsed, so the parts may stand in any order.
  const auto has = [&](const char* part) { return rule.find(part) != std::string::npos; };
  const auto show = [&](RepeatKind found, const char* id, const auto&... arguments) {
    *kind = found;
    *text = GetStringById(id);
    // A text without arguments is not read as a format.
    if constexpr (sizeof...(arguments) > 0) *text = FormatString(*text, arguments...);
    return true;
  };
  // A rule with an interval has no short wording here. It is refused before anything is written to
  // the results.
  if (has("INTERVAL=")) return false;
  if (const size_t at = rule.find("UNTIL="); at != std::string::npos) {
    // The value ends at the next semicolon or with the rule. Without a semicolon the count is
    // larger than the rest, and substr cuts it to that. until may be filled even when the answer
    // is false in the end.
    const size_t value = at + std::string_view("UNTIL=").size();
    *until = rule.substr(value, rule.find(';', value) - value);
  }
  if (has("FREQ=DAILY")) return show(kDaily, "STRID_CAL_RRULE_EVERYDAY");
  if (has("FREQ=YEARLY")) return show(kYearly, "STRID_CAL_RRULE_EVERYYEAR", start.month, start.day);
  if (has("FREQ=WEEKLY")) {
    // Without BYDAY the rule names no weekday, so that of the start is shown.
    if (!has("BYDAY=")) return show(kWeekly, "STRID_CAL_RRULE_EVERYWEEK", GetWeekName(start.weekday));
    if (has("MO,TU,WE,TH,FR")) return show(kWorkdays, "STRID_CAL_RRULE_WEEKDAY");
    return show(kWeekly, "STRID_CAL_RRULE_EVERYWEEK_EX", shared::DescribeRecurrenceRule(rule, false));
  }
  // A monthly rule without BYMONTHDAY, such as one for the second Tuesday, answers false. The day
  // shown is that of the start and is not read from the rule.
  return has("FREQ=MONTHLY") && has("BYMONTHDAY=") && show(kMonthly, "STRID_CAL_RRULE_EVERYMONTH", start.day);
}

// Colours.

uint32_t PackColor(ColorParts parts) {
  // Alpha is the highest byte: 255, 1, 2, 3 give 0xFF010203. The parts are widened first, as 255
  // shifted by 24 would not fit into an int.
  return uint32_t{parts.a} << 24 | uint32_t{parts.r} << 16 | uint32_t{parts.g} << 8 | parts.b;
}

ColorParts UnpackColor(uint32_t argb) {
  // The cast keeps the lowest eight bits after the shift, which makes this the reverse of
  // PackColor.
  const auto part = [argb](int shift) { return static_cast<uint8_t>(argb >> shift); };
  return {part(24), part(16), part(8), part(0)};
}

}  // namespace ui::CalendarUtil
