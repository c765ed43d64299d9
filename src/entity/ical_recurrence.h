#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// Rules by which events repeat (RRULE).
namespace ical {

struct RecurrenceRule {
  // Each is the length of the period in which the lists below choose occurrences.
  enum Frequency { kSecondly, kMinutely, kHourly, kDaily, kWeekly, kMonthly, kYearly };
  struct Weekday {
    int day = 0;       // 0 Sunday
    int position = 0;  // 2: the second one of the month or year, -1: the last one, 0: every one
    bool operator==(const Weekday&) const = default;
  };

  Frequency frequency = kDaily;
  int interval = 1;
  int64_t count = 0;  // 0: no limit
  // By the event's wall clock, or in UTC.
  std::optional<int64_t> until;
  bool until_is_utc = false;
  int week_start = 1;
  std::vector<Weekday> days;
  std::vector<int> seconds, minutes, hours, month_days, year_days, weeks, months, set_positions;
};

// Has room for all that a rule can name.
constexpr size_t kLongestRule = 4 << 10;

// None: no frequency, or too long. Other parts that cannot be read are left out.
std::optional<RecurrenceRule> ParseRecurrenceRule(std::string_view text);

// The occurrences between two times, both included, in ascending order. All times are by the event's wall clock:
// seconds since 1970 as if the clock showed UTC. What a stranger's rule may cost is limited: of each day the first ones
// count, and it may end early.
std::vector<int64_t> ExpandRecurrenceRule(const RecurrenceRule& rule, int64_t start, int64_t from, int64_t to);

}  // namespace ical
