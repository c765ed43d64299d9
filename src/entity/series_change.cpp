#include "entity/series_change.h"

#include <chrono>
#include <iterator>

#include "entity/event_instances.h"
#include "entity/ical_event_text.h"
#include "entity/ical_recurrence.h"
#include "entity/ical_zone.h"
#include "shared/text.h"

namespace shared {
namespace {

using ical::RecurrenceRule;
using platform::CalendarTime;

constexpr int64_t kDay = 86'400;
constexpr int kLongestMonth = 31;
constexpr const char* kWeekdays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};

int GetMonthLength(const CalendarTime& day) {
  return static_cast<int>(static_cast<unsigned>((std::chrono::year(day.year) / day.month / std::chrono::last).day()));
}

int64_t CountDay(const CalendarTime& day) {
  return platform::FromUtc({.year = day.year, .month = day.month, .day = day.day}) / 1000 / kDay;
}

// By the clock of its zone; of whole days the day.
CalendarTime ReadClock(const ical::Event& series, int64_t time) {
  return series.AllDay ? platform::ToUtc(ical::GetDayNumber(time) * kDay * 1000)
                       : ical::ToWallClock(time, series.TimeZone);
}

CalendarTime AddDays(const CalendarTime& time, int64_t days) {
  return platform::ToUtc(platform::FromUtc(time) + days * kDay * 1000);
}

// By how many days the calendar of its zone is ahead of the one here.
int64_t CountDaysAhead(const ical::Event& series, int64_t time) {
  return series.AllDay ? 0 : CountDay(ReadClock(series, time)) - CountDay(platform::ToLocal(time * 1000));
}

// "2TU" so many days later, in any month.
std::string ShiftWeekday(std::string_view item, int64_t days) {
  const auto* const day = std::ranges::find_if(kWeekdays, [&](const char* one) { return item.ends_with(one); });
  if (day == std::end(kWeekdays)) return std::string(item);
  return std::string(item.substr(0, item.size() - 2)) + kWeekdays[(day - kWeekdays + days + 7) % 7];
}

// "2TU", "-1TU" or "TU" of the day on which it stood, with the same meaning for the other one.
std::string MoveWeekday(std::string_view item, const CalendarTime& from, const CalendarTime& to) {
  if (!item.ends_with(kWeekdays[from.weekday % 7])) return std::string(item);
  const std::string name = kWeekdays[to.weekday % 7];
  if (item.size() == 2) return name;
  if (item.starts_with('-')) return std::to_string(-((GetMonthLength(to) - to.day) / 7 + 1)) + name;
  return std::to_string((to.day - 1) / 7 + 1) + name;
}

std::string MoveNumber(std::string_view item, int from, int to, int from_length, int to_length) {
  if (item == std::to_string(from)) return std::to_string(to);
  if (from_length != 0 && item == std::to_string(from - from_length - 1)) return std::to_string(to - to_length - 1);
  return std::string(item);
}

// With each item of its lists, as "BYDAY" and "2TU", in other words.
template <class Change>
std::string ChangeItems(std::string_view rule, Change change) {
  std::string text;
  for (const std::string_view part : SplitAndTrim(rule, ';')) {
    const size_t equals = std::min(part.find('='), part.size());
    const std::string_view name = part.substr(0, equals);
    std::vector<std::string> items;
    for (const std::string_view item : SplitAndTrim(part.substr(std::min(equals + 1, part.size())), ',')) {
      std::string changed = change(name, item);
      if (std::ranges::find(items, changed) == items.end()) items.push_back(std::move(changed));
    }
    text.append(text.empty() ? "" : ";").append(name).append("=");
    for (const std::string& item : items) text += (&item == &items.front() ? "" : ",") + item;
  }
  return text;
}

std::string MoveDate(std::string_view name, std::string_view item, const CalendarTime& from, const CalendarTime& to) {
  if (name == "BYMONTHDAY") {
    const bool is_before_first = from.day == 1 && CountDay(to) == CountDay(from) - 1;  // in each month
    return MoveNumber(item, from.day, is_before_first ? -1 : to.day, GetMonthLength(from), GetMonthLength(to));
  }
  return name == "BYMONTH" ? MoveNumber(item, from.month, to.month, 0, 0) : std::string(item);
}

// "BYDAY=MO;BYSETPOS=2" is how some programs write "BYDAY=2MO".
std::string NamePlace(const std::string& rule) {
  const std::optional<RecurrenceRule> read = ical::ParseRecurrenceRule(rule);
  if (!read || read->frequency != RecurrenceRule::kMonthly || read->days.size() != 1 || read->days[0].position != 0 ||
      read->set_positions.size() != 1 || !read->month_days.empty()) {
    return rule;
  }
  std::string text;
  for (const std::string_view part : SplitAndTrim(rule, ';')) {
    if (!part.starts_with("BYSETPOS=")) text.append(text.empty() ? "" : ";").append(part);
  }
  const std::string place = std::to_string(read->set_positions[0]);
  return ChangeItems(text, [&](std::string_view name, std::string_view item) {
    return name == "BYDAY" ? place + std::string(item) : std::string(item);
  });
}

// "BYDAY=TH;BYMONTHDAY=1,2,3,4,5,6,7"
bool HasWeekdaysIn(const RecurrenceRule& rule) {
  return rule.frequency == RecurrenceRule::kMonthly && !rule.days.empty() && rule.days[0].position == 0 &&
         rule.month_days.size() > 1;
}

// The day so many days after each that the rule names: the Thursday before the last Friday is not always the last
// Thursday. "BYMONTHDAY" without zero, which is between the months. Where the length of a month decides, no rule says
// it exactly: in 40 years the day after the fourth Friday is missing 5 times, and 27 times there is one before a fifth
// Friday that the month just lacks.
std::string ShiftMonthDays(std::string rule, const RecurrenceRule& read, int64_t days) {
  std::vector<int> month_days = read.month_days;
  if (month_days.empty()) {
    const int position = read.days[0].position;
    const int first = position > 0 ? position * 7 - 6 : position * 7;
    for (int day = first; day < first + 7; ++day) {
      if (std::abs(day) <= kLongestMonth) month_days.push_back(day);
    }
    rule += ";BYMONTHDAY=0";  // takes them below
  }
  std::string numbers;
  for (const int day : month_days) {
    int moved = day + static_cast<int>(days);
    if (day > 0 && moved <= 0) --moved;
    if (day < 0 && moved >= 0) ++moved;
    if (std::abs(moved) > kLongestMonth) moved -= day > 0 ? kLongestMonth : -kLongestMonth;
    numbers += (numbers.empty() ? "" : ",") + std::to_string(moved);
  }
  return ChangeItems(rule, [&](std::string_view name, std::string_view item) {
    if (name == "BYDAY") return ShiftWeekday(item.substr(std::max<size_t>(item.size(), 2) - 2), days);
    return name == "BYMONTHDAY" ? numbers : std::string(item);
  });
}

// `keeps_day`: by the calendar here.
std::string MoveRule(std::string rule, const CalendarTime& from, const CalendarTime& to, bool keeps_day) {
  const std::optional<RecurrenceRule> read = ical::ParseRecurrenceRule(rule);
  const int64_t days = CountDay(to) - CountDay(from);
  if (!read || days == 0 || !read->set_positions.empty()) return rule;
  const bool has_place = read->frequency == RecurrenceRule::kMonthly && read->days.size() == 1 &&
                         read->days[0].position != 0 && read->month_days.empty();
  if (std::abs(days) < 7 && (HasWeekdaysIn(*read) || (keeps_day && has_place))) {
    return ShiftMonthDays(rule, *read, days);
  }
  // Months differ in length: in another one the start alone would not say the day.
  if (read->frequency == RecurrenceRule::kMonthly && read->days.empty() && read->month_days.empty() &&
      from.month != to.month) {
    rule += ";BYMONTHDAY=" + std::to_string(from.day);
  }
  return ChangeItems(rule, [&](std::string_view name, std::string_view item) {
    return name == "BYDAY" ? MoveWeekday(item, from, to) : MoveDate(name, item, from, to);
  });
}

// All days of its weeks, with the one on which these begin.
std::string ShiftWeeks(std::string rule, int64_t days) {
  if (days == 0) return rule;
  if (rule.find("WKST=") == rule.npos) rule += ";WKST=MO";
  return ChangeItems(rule, [&](std::string_view name, std::string_view item) {
    return name == "BYDAY" || name == "WKST" ? ShiftWeekday(item, days) : std::string(item);
  });
}

// By how many days MoveSeries has shifted the weeks of the rule. The clocks here may have changed between the start and
// the occurrence that was moved: then the rules tell.
int64_t FindShift(const ical::Event& before, const ical::Event& after) {
  const int64_t by_start = CountDaysAhead(after, after.DTStart) - CountDaysAhead(before, before.DTStart);
  const auto rule = ical::ParseRecurrenceRule(after.RRule);
  for (const int64_t days : {by_start, int64_t{0}, int64_t{-1}, int64_t{1}}) {
    const auto shifted = ical::ParseRecurrenceRule(ShiftWeeks(before.RRule, days));
    if (rule && shifted && shifted->days == rule->days) return days;
  }
  return by_start;
}

// The starts, in order, without what was taken out of it.
std::vector<int64_t> ListOccurrences(ical::Event series, int64_t until) {
  series.ExDate.clear();
  series.RDate.clear();
  std::vector<int64_t> starts;
  for (const EventInstance& one : GetInstances(series, {series.DTStart, until}, {})) starts.push_back(one.start);
  return starts;
}

int64_t FindNearest(const std::vector<int64_t>& starts, int64_t time) {
  const auto next = std::ranges::lower_bound(starts, time);
  const bool is_before = next == starts.end() || (next != starts.begin() && time - next[-1] < *next - time);
  return is_before ? next[-1] : *next;
}

bool HasWeekday(const RecurrenceRule& rule, int weekday) {
  return std::ranges::find(rule.days, weekday, &RecurrenceRule::Weekday::day) != rule.days.end();
}

// Where a series has several days of the week, one of them may have moved, also onto another one. The others stay what
// they are. `time`: where the occurrence was.
std::optional<int64_t> FindInWeek(const CalendarTime& time, const RecurrenceRule& old_rule, const ical::Event& after,
                                  const RecurrenceRule& rule, const std::vector<int64_t>& now) {
  int64_t day = CountDay(time);
  if (!HasWeekday(rule, time.weekday)) {
    if (rule.days.size() != old_rule.days.size()) return std::nullopt;
    const auto is_new = [&](const RecurrenceRule::Weekday& one) { return !HasWeekday(old_rule, one.day); };
    const auto moved = std::ranges::find_if(rule.days, is_new);
    if (moved == rule.days.end()) return std::nullopt;
    const auto place = [&](int weekday) { return (weekday - rule.week_start + 7) % 7; };
    day += place(moved->day) - place(time.weekday);
  }
  const auto get_day = [&](int64_t one) { return CountDay(ReadClock(after, one)); };
  const auto found = std::ranges::lower_bound(now, day, {}, get_day);
  return found != now.end() && get_day(*found) == day ? std::optional(*found) : std::nullopt;
}

}  // namespace

std::string GetRuleHere(const ical::Event& series) {
  if (series.RRule.empty()) return {};
  const CalendarTime there = ReadClock(series, series.DTStart);
  const CalendarTime here = series.AllDay ? there : platform::ToLocal(series.DTStart * 1000);
  const int64_t days = CountDay(here) - CountDay(there);
  if (days == 0) return series.RRule;
  const std::optional<RecurrenceRule> read = ical::ParseRecurrenceRule(series.RRule);
  if (read && HasWeekdaysIn(*read)) return ShiftMonthDays(series.RRule, *read, days);
  return ChangeItems(series.RRule, [&](std::string_view name, std::string_view item) {
    return name == "BYDAY" ? ShiftWeekday(item, days) : MoveDate(name, item, there, here);
  });
}

void MoveSeries(int64_t from, int64_t to, ical::Event* series) {
  series->RRule = NamePlace(series->RRule);
  const std::string zone = series->AllDay ? "" : series->TimeZone;
  const int64_t length = series->GetDurationSeconds();
  CalendarTime old_time = ReadClock(*series, from), first = ReadClock(*series, series->DTStart);
  const CalendarTime new_time = ReadClock(*series, to);
  const std::optional<RecurrenceRule> rule = ical::ParseRecurrenceRule(series->RRule);
  const bool has_several_days = rule && rule->days.size() > 1 && rule->frequency == RecurrenceRule::kWeekly;
  if (has_several_days) {
    // By another hour of the same day here, all may come to another day there.
    const int64_t days = CountDaysAhead(*series, to) - CountDaysAhead(*series, from);
    series->RRule = ShiftWeeks(series->RRule, days);
    old_time = AddDays(old_time, days);
    first = AddDays(first, days);
  }
  int days = static_cast<int>(CountDay(new_time) - CountDay(old_time));
  // No rule names the days beside "the last workday": they stay those of its zone, at the new hour. From another week
  // on it may begin.
  if (rule && !rule->set_positions.empty() && std::abs(days) < 7) days = 0;
  const bool others_stay = has_several_days && days % 7 != 0;
  if (!others_stay || (first.weekday == old_time.weekday && days < 0)) first.day += days;
  first.hour = new_time.hour;
  first.minute = new_time.minute;
  first.second = new_time.second;
  const bool keeps_day = CountDay(platform::ToLocal(from * 1000)) == CountDay(platform::ToLocal(to * 1000));
  series->RRule = MoveRule(series->RRule, old_time, new_time, keeps_day);
  // The start counts as an occurrence, whatever the rule says: so it has to be one.
  int64_t clock = platform::FromUtc(first) / 1000;
  if (const auto moved = ical::ParseRecurrenceRule(series->RRule)) {
    constexpr int64_t kManyDays = 1500;
    const auto found = ical::ExpandRecurrenceRule(*moved, clock, clock, clock + kManyDays * kDay);
    if (!found.empty()) clock = found.front();
  }
  series->DTStart = ical::FromWallClock(platform::ToUtc(clock * 1000), zone);
  if (series->AllDay) {
    series->DTEnd = ical::GetDayStart(series->DTStart, static_cast<int>((length + kDay / 2) / kDay));
  } else {
    series->DTEnd = series->DTStart + length;
  }
  series->Duration.clear();
}

std::map<int64_t, int64_t> FindOccurrences(const ical::Event& before, const ical::Event& after,
                                           const std::vector<int64_t>& starts) {
  std::map<int64_t, int64_t> found;
  const int64_t shift = FindShift(before, after);
  const auto old_rule = ical::ParseRecurrenceRule(ShiftWeeks(before.RRule, shift));
  const auto rule = ical::ParseRecurrenceRule(after.RRule);
  if (!rule || starts.empty()) return found;
  const bool has_same_pace = old_rule && old_rule->frequency == rule->frequency && old_rule->interval == rule->interval;
  const bool is_alike = has_same_pace && old_rule->days.size() == rule->days.size();
  const bool has_several_days = has_same_pace && rule->frequency == RecurrenceRule::kWeekly && !rule->days.empty() &&
                                std::max(old_rule->days.size(), rule->days.size()) > 1;
  const int64_t reach = std::max<int64_t>(after.DTStart - before.DTStart, 0) + 400 * kDay;
  // Listed once: thousands of starts may be asked for.
  const int64_t last = std::ranges::max(starts) + kDay;
  const std::vector<int64_t> old = ListOccurrences(before, last + reach), now = ListOccurrences(after, last + reach);
  const auto find = [&](int64_t start) -> std::optional<int64_t> {
    if (has_several_days) return FindInWeek(AddDays(ReadClock(before, start), shift), *old_rule, after, *rule, now);
    if (!is_alike) {  // another repetition: what falls on it stays
      return std::ranges::binary_search(now, start) ? std::optional(start) : std::nullopt;
    }
    if (now.empty() || !std::ranges::binary_search(old, start)) return std::nullopt;
    // Both may leave out months: the 31st is not in each.
    const int64_t moved = after.DTStart - before.DTStart, place = FindNearest(now, start + moved);
    return FindNearest(old, place - moved) == start ? std::optional(place) : std::nullopt;
  };
  for (const int64_t start : starts) {
    if (const auto place = find(before.AllDay ? ical::GetDayStart(start) : start)) found.emplace(start, *place);
  }
  return found;
}

std::vector<std::string> FindExcludedDates(const ical::Event& before, const ical::Event& after) {
  std::vector<int64_t> starts;
  for (const std::string& date : before.ExDate) {
    if (const auto time = ical::ParseTimeText(date, before.AllDay ? "" : before.TimeZone)) starts.push_back(*time);
  }
  std::vector<std::string> dates;
  for (const auto& [old, now] : FindOccurrences(before, after, starts)) {
    dates.push_back(after.AllDay ? ical::FormatDate(platform::ToUtc(ical::GetDayNumber(now) * kDay * 1000))
                                 : ical::FormatUtc(now));
  }
  return dates;
}

}  // namespace shared
