/*
 * Writes a zone of the computer's database as a VTIMEZONE. WriteZone starts with a change well
 * before the wanted time and lists single changes until the yearly rules take over; from there one
 * block with an RRULE for each direction is enough. If FormatRule cannot express both rules,
 * single changes are listed for about twenty years instead. WriteObservance makes each block and
 * gives its start by the clock before the change.
 */
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/time_zone.h"

namespace ical {
namespace {

using platform::TimeZone;

constexpr int64_t kDay = 86'400;

std::string FormatOffset(int offset) {
  const int seconds = std::abs(offset);
  char text[8];
  snprintf(text, sizeof text, "%c%02d%02d%02d", offset < 0 ? '-' : '+', seconds / 3600 % 100, seconds / 60 % 60,
           seconds % 60);
  // 19800 makes "+053000", cut to "+0530"; the seconds stay only where they are not zero.
  return seconds % 60 == 0 ? std::string(text, 5) : text;
}

// Midnight at the end of a last Thursday may be in the next month, and no rule names that: it becomes the second
// before.
bool IsSecondBefore(const TimeZone::YearlyRule& rule) {
  return rule.week == 5 && rule.seconds == kDay;
}

// As RRULE; "" for days that none names.
std::string FormatRule(const TimeZone::YearlyRule& rule) {
  constexpr const char* kWeekdays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  const bool is_last = rule.week == 5;
  // A rule's time may lie outside its day. Ten days are added before the division, and taken off
  // after it, so that negative times round down: -1 h is day -1, not 0.
  const int days = IsSecondBefore(rule) ? 0 : static_cast<int>((rule.seconds + 10 * kDay) / kDay) - 10;
  const std::string weekday = kWeekdays[(rule.weekday + days + 70) % 7];
  const std::string text = "FREQ=YEARLY;BYMONTH=" + std::to_string(rule.month) + ";BYDAY=";
  if (days == 0) return text + (is_last ? "-1" : std::to_string(rule.week)) + weekday;
  // Seven days of the month hold the shifted weekday exactly once. The fourth Thursday at 26:00 is
  // a Friday: 7 * 4 - 6 + 1 = 23, so FR with the days 23 to 29. One day before a last Sunday is SA
  // with -8 to -2. A range that could leave the month gives "".
  const int first = is_last ? days - 7 : 7 * rule.week - 6 + days;
  if (is_last ? days > 0 : first < 1 || first + 6 > 28 + 2 * (rule.month != 2)) return "";
  std::string list;
  for (int day = first; day < first + 7; ++day) list += (list.empty() ? "" : ",") + std::to_string(day);
  return text + weekday + ";BYMONTHDAY=" + list;
}

std::string WriteObservance(const TimeZone::Change& change, int before, const TimeZone::YearlyRule* rule) {
  const char* const name = change.is_summer ? "DAYLIGHT" : "STANDARD";
  constexpr int64_t kFirst = -11'644'473'600;  // 1601, from where others count, too
  // DTSTART must agree with the RRULE: where that names the last Thursday instead of the midnight
  // after it, the start is 23:59:59 of that Thursday.
  const int64_t clock = std::max(change.time + before, kFirst) - (rule && IsSecondBefore(*rule));
  const std::string start = FormatDateTime(platform::ToUtc(clock * 1000));
  return std::string("BEGIN:") + name + "\r\nDTSTART:" + start + "\r\nTZOFFSETFROM:" + FormatOffset(before) +
         "\r\nTZOFFSETTO:" + FormatOffset(change.offset) + "\r\n" +
         (rule ? "RRULE:" + FormatRule(*rule) + "\r\n" : "") + "END:" + name + "\r\n";
}

}  // namespace

// Other clients need a change before the first time of which they read.
std::string WriteZone(const std::string& tzid, int64_t from) {
  constexpr int64_t kManyYears = 20 * 366 * kDay;
  const std::string name = FindZone(tzid);
  const TimeZone* const zone = TimeZone::Find(name);
  if (!zone) return {};
  const std::vector<TimeZone::Change>& changes = zone->changes();
  const auto& rules = zone->rules();
  int64_t by_rule = INT64_MAX;  // from then on two rules say it all
  if (rules && !FormatRule(rules->to_summer).empty() && !FormatRule(rules->to_winter).empty()) {
    by_rule = platform::FromUtc({.year = rules->since}) / 1000;
  }
  const int64_t until = std::max(from, platform::NowSeconds()) + kManyYears;
  auto first = std::ranges::upper_bound(changes, from - 366 * kDay, {}, &TimeZone::Change::time) - changes.begin();
  // One step back, to the change that was already in force a year before `from`.
  if (first > 0) --first;
  std::string text;
  // One for each direction: later changes would only repeat these two RRULEs.
  int rules_left = 2;
  for (size_t i = static_cast<size_t>(first); i < changes.size() && rules_left > 0; ++i) {
    const TimeZone::Change& change = changes[i];
    const bool is_ruled = change.time >= by_rule;
    if (!is_ruled && change.time > until) break;
    text += WriteObservance(change, i > 0 ? changes[i - 1].offset : change.offset,
                            !is_ruled          ? nullptr
                            : change.is_summer ? &rules->to_summer
                                               : &rules->to_winter);
    rules_left -= is_ruled;
  }
  // The block bears the TZID as the caller gave it, not the name found in the database, so that
  // the calendar's own references match.
  return "BEGIN:VTIMEZONE\r\n" + ContentLine::FromText("TZID", tzid).text() + "\r\n" + text + "END:VTIMEZONE\r\n";
}

}  // namespace ical
