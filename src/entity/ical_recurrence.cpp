/*
 * Reads the text of a repeat rule and works out the times it names. ParseRecurrenceRule fills a
 * RecurrenceRule and leaves out what it cannot use. Expander copies the rule, fills its gaps from
 * the start and goes through its periods in turn: ExpandPeriod chooses the days and times of one,
 * AddChosen puts them in order, Add decides what counts and Keep what is returned. next_ lets Run
 * skip stretches without occurrences, and done_ ends the work. Days looked at and times tried add
 * to steps_, so that a rule that matches nothing still ends.
 */
#include "entity/ical_recurrence.h"

#include <charconv>
#include <chrono>

#include "entity/ical_event_text.h"
#include "platform/base/ascii.h"

namespace ical {
namespace {

using std::chrono::days;
using std::chrono::sys_days;
using std::chrono::year;
using std::chrono::year_month_day;
using Rule = RecurrenceRule;

constexpr int64_t kSecondsOfDay = 86400;
constexpr int kMostSteps = 30'000;  // days looked at and occurrences counted: less than a millisecond
constexpr int64_t kMostOccurrences = 10'000;
constexpr int64_t kMostOfDay = 50;            // in a long time; in a short one as many as there is room for
// Weekdays have the most: 7 days with positions from -53 to 53 make 749.
constexpr size_t kMostItems = 800;            // of a list: more than there are different ones
constexpr int64_t kLatest = 253'402'300'799;  // the end of the year 9999

// The index is the value of Rule::Frequency, so both must keep the same order.
constexpr const char* kFrequencies[] = {"SECONDLY", "MINUTELY", "HOURLY", "DAILY", "WEEKLY", "MONTHLY", "YEARLY"};
constexpr const char* kWeekdays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};

struct NumberList {
  const char* name;
  std::vector<int> Rule::*list;
  int least, most;
};
constexpr NumberList kNumberLists[] = {
    {"BYSECOND", &Rule::seconds, 0, 59},
    {"BYMINUTE", &Rule::minutes, 0, 59},
    {"BYHOUR", &Rule::hours, 0, 23},
    {"BYMONTHDAY", &Rule::month_days, -31, 31},
    {"BYYEARDAY", &Rule::year_days, -366, 366},
    {"BYWEEKNO", &Rule::weeks, -53, 53},
    {"BYMONTH", &Rule::months, 1, 12},
    {"BYSETPOS", &Rule::set_positions, -366, 366},
};

// The whole text has to be a number that fits an int. The plus is taken off because from_chars
// accepts only a minus.
std::optional<int> ParseNumber(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

template <size_t N>
std::optional<int> FindName(const char* const (&names)[N], std::string_view text) {
  const auto* found =
      std::ranges::find_if(names, [&](const char* name) { return platform::EqualsIgnoringCase(name, text); });
  return found == std::end(names) ? std::nullopt : std::optional(static_cast<int>(found - names));
}

// "-1SU" gives day 0 and position -1, the last Sunday; "MO" gives day 1 and position 0, every
// Monday.
std::optional<Rule::Weekday> ParseWeekday(std::string_view text) {
  if (text.size() < 2) return std::nullopt;
  const std::optional<int> day = FindName(kWeekdays, text.substr(text.size() - 2));
  text.remove_suffix(2);
  const std::optional<int> position = text.empty() ? 0 : ParseNumber(text);
  if (!day || !position || std::abs(*position) > 53) return std::nullopt;
  return Rule::Weekday{.day = *day, .position = *position};
}

// Calls `read` with the pieces between the separators.
template <class Read>
void Split(std::string_view text, char separator, Read read) {
  while (!text.empty()) {
    const size_t end = std::min(text.find(separator), text.size());
    read(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

// Adds to what the list holds, so a part that comes twice is joined. An hour named twice would
// otherwise give its occurrences twice and use up the count.
template <class T, class Parse>
void ReadList(std::string_view text, std::vector<T>* list, Parse parse) {
  Split(text, ',', [&](std::string_view item) {
    if (list->size() == kMostItems) return;
    const std::optional<T> value = parse(item);
    if (value && std::ranges::find(*list, *value) == list->end()) list->push_back(*value);
  });
}

// An end that cannot be read leaves the rule without one. Expander compares `until` with wall
// clock times and does not look at until_is_utc, so an end in UTC has to be converted before the
// rule is expanded.
void ReadUntil(std::string_view text, Rule* rule) {
  rule->until = ParseTimeText(text, "UTC");
  rule->until_is_utc = text.ends_with('Z') || text.ends_with('z');
  if (rule->until && text.size() == 8) *rule->until += kSecondsOfDay - 1;  // that day still counts
}

bool Has(const std::vector<int>& list, int value) {
  return std::ranges::find(list, value) != list.end();
}
// `length`: how many there are, from whose end negative numbers count.
bool HasPosition(const std::vector<int>& list, int position, int length) {
  // Day 31 of 31 is also 31 - 31 - 1 = -1, so the list may name it from either end.
  return Has(list, position) || Has(list, position - length - 1);
}

// Week 1 is the first one with at least four days in its year.
struct WeekOfYear {
  int number = 0, count = 0;
};
// Friday, 1 January 2021, with weeks from Monday: week 1 of 2021 begins on the 4th, so the day
// belongs to 2020, whose weeks begin on 30 December 2019. 368 / 7 + 1 = 53 is its number, and 371
// / 7 = 53 their count.
WeekOfYear GetWeek(sys_days day, int week_start) {
  const auto first_week = [week_start](year y) {
    // A week with four days in the year always holds 4 January, so week 1 begins on the last
    // week_start up to that day.
    const sys_days fourth = year_month_day(y, std::chrono::January, std::chrono::day(4));
    const int weekday = static_cast<int>(std::chrono::weekday(fourth).c_encoding());
    return fourth - days((weekday - week_start + 7) % 7);
  };
  year y = year_month_day(day).year();
  if (day >= first_week(y + std::chrono::years(1))) ++y;
  if (day < first_week(y)) --y;
  const sys_days begin = first_week(y);
  return {static_cast<int>((day - begin).count() / 7) + 1,
          static_cast<int>((first_week(y + std::chrono::years(1)) - begin).count() / 7)};
}

// Towards the past, also before 1970.
int64_t Divide(int64_t time, int64_t unit) {
  return time / unit - (time % unit < 0 ? 1 : 0);
}

sys_days ToDay(int64_t time) {
  return sys_days(days(Divide(time, kSecondsOfDay)));
}

class Expander {
 public:
  // `from` must not lie before `start`. Members are set in the order of their declaration, so to_
  // has to stay before most_of_day_. A range of one day keeps up to 10000 / (1 + 2) = 3333
  // occurrences a day; for a year 10000 / 367 = 27 is raised to 50.
  Expander(const Rule& rule, int64_t start, int64_t from, int64_t to)
      : rule_(rule),
        start_(start),
        from_(from),
        to_(std::min(to, rule.until.value_or(kLatest))),
        most_of_day_(std::max(kMostOccurrences / (std::max<int64_t>(to_ - from_, 0) / kSecondsOfDay + 2), kMostOfDay)) {
    const int second_of_day = static_cast<int>(start - ToSeconds(ToDay(start)));
    hour_ = second_of_day / 3600;
    minute_ = second_of_day / 60 % 60;
    second_ = second_of_day % 60;
    AddDefaults();
  }

  std::vector<int64_t> Run() {
    // Without a count the periods do not depend on each other.
    int64_t period = rule_.count == 0 && from_ > start_ ? CountPeriods(from_) / rule_.interval : 0;
    constexpr int64_t kShortest[] = {
        1, 60, 3600, kSecondsOfDay, 7 * kSecondsOfDay, 28 * kSecondsOfDay, 365 * kSecondsOfDay};
    // Dividing by the shortest length a period can have gives too many periods rather than too
    // few. One more is added because the start may lie in the middle of its period.
    const int64_t last = (to_ - start_) / kShortest[rule_.frequency] + 1;
    for (; !done_ && period * rule_.interval <= last; ++period) {
      next_ = start_;
      ExpandPeriod(period * rule_.interval);
      // Goes on with the first period of the rule that is not before next_. With an interval of 4
      // and next_ in period 10, (10 - 1) / 4 = 2, the loop makes it 3, and period 12 follows.
      if (next_ > start_) period = (CountPeriods(next_) - 1) / rule_.interval;
    }
    return std::move(found_);
  }

 private:
  static int64_t ToSeconds(sys_days day) { return day.time_since_epoch().count() * kSecondsOfDay; }

  // What the rule does not say is taken from the start.
  void AddDefaults() {
    const year_month_day date = ToDay(start_);
    const bool chooses_days =
        !rule_.weeks.empty() || !rule_.year_days.empty() || !rule_.month_days.empty() || !rule_.days.empty();
    // A weekly rule repeats on the start's weekday, a longer one on its day of the month. A month
    // that lacks this day, as February does the 31st, gets no occurrence.
    if (!chooses_days && rule_.frequency == Rule::kWeekly) {
      rule_.days.push_back({.day = static_cast<int>(std::chrono::weekday(ToDay(start_)).c_encoding())});
    } else if (!chooses_days && rule_.frequency > Rule::kWeekly) {
      rule_.month_days.push_back(static_cast<int>(static_cast<unsigned>(date.day())));
      if (rule_.frequency == Rule::kYearly && rule_.months.empty()) {
        rule_.months.push_back(static_cast<int>(static_cast<unsigned>(date.month())));
      }
    }
    if (rule_.hours.empty() && rule_.frequency > Rule::kHourly) rule_.hours = {hour_};
    if (rule_.minutes.empty() && rule_.frequency > Rule::kMinutely) rule_.minutes = {minute_};
    if (rule_.seconds.empty() && rule_.frequency > Rule::kSecondly) rule_.seconds = {second_};
    // GetTime gives ascending times only from ascending lists, and SetTime searches them with
    // upper_bound.
    for (std::vector<int>* list : {&rule_.hours, &rule_.minutes, &rule_.seconds}) std::ranges::sort(*list);
    constexpr size_t kItemsInStep = 16;
    // IsChosen searches these lists for each day, so long ones make a day cost more: 40 items add
    // 40 / 16 = 2 steps.
    steps_of_day_ += static_cast<int>(
        (rule_.days.size() + rule_.month_days.size() + rule_.year_days.size() + rule_.weeks.size()) / kItemsInStep);
  }

  // Between the one that holds the start and the one that holds `time`.
  int64_t CountPeriods(int64_t time) const {
    const year_month_day first = ToDay(start_), last = ToDay(time);
    switch (rule_.frequency) {
      case Rule::kYearly:
        return (last.year() - first.year()).count();
      case Rule::kMonthly:
        return (last.year() / last.month() - first.year() / first.month()).count();
      case Rule::kWeekly:
        return (ToDay(time) - GetFirstWeek()).count() / 7;
      default:
        return Divide(time, GetUnit()) - Divide(start_, GetUnit());
    }
  }
  int64_t GetUnit() const {
    constexpr int64_t kUnits[] = {1, 60, 3600, kSecondsOfDay};
    return kUnits[rule_.frequency];
  }
  // With weeks from Monday, a start on Sunday goes back (0 - 1 + 7) % 7 = 6 days. This decides
  // which weeks an interval of 2 leaves out.
  sys_days GetFirstWeek() const {
    const sys_days day = ToDay(start_);
    const int weekday = static_cast<int>(std::chrono::weekday(day).c_encoding());
    return day - days((weekday - rule_.week_start + 7) % 7);
  }

  void ExpandPeriod(int64_t number) {
    const year_month_day first = ToDay(start_);
    if (rule_.frequency == Rule::kYearly) {
      const year y = first.year() + std::chrono::years(number);
      ExpandDays(y / 1 / 1, (y + std::chrono::years(1)) / 1 / 1);
    } else if (rule_.frequency == Rule::kMonthly) {
      const std::chrono::year_month month = first.year() / first.month() + std::chrono::months(number);
      ExpandDays(month / 1, (month + std::chrono::months(1)) / 1);
    } else if (rule_.frequency == Rule::kWeekly) {
      const sys_days begin = GetFirstWeek() + days(7 * number);
      ExpandDays(begin, begin + days(7));
    } else {
      const int64_t time = (Divide(start_, GetUnit()) + number) * GetUnit();
      const sys_days day = ToDay(time);
      if (rule_.frequency == Rule::kDaily) return ExpandDays(day, day + days(1));
      steps_ += steps_of_day_;
      chosen_.assign(SetTime(time), day);
      AddChosen();
    }
  }

  // For periods shorter than a day. False: the rule leaves this one out, and all before next_.
  bool SetTime(int64_t time) {
    const auto wait = [&](int64_t unit, int count) {
      next_ = (Divide(time, unit) + count) * unit;
      return false;
    };
    if (!IsChosen(ToDay(time))) return wait(kSecondsOfDay, 1);
    const std::vector<int>* const lists[] = {&rule_.hours, &rule_.minutes, &rule_.seconds};
    std::vector<int>* const times[] = {&hours_, &minutes_, &seconds_};
    constexpr int kUnits[] = {3600, 60, 1}, kCounts[] = {24, 60, 60};
    const int fixed = Rule::kDaily - rule_.frequency;  // the hour, also the minute, also the second
    for (int i = 0; i < 3; ++i) {
      const int value = static_cast<int>((time - ToSeconds(ToDay(time))) / kUnits[i] % kCounts[i]);
      // Parts smaller than the period come from the rule as a whole, the others only have to be
      // allowed: an hourly rule has one hour here, but all listed minutes.
      if (i >= fixed) {
        *times[i] = *lists[i];
      } else if (lists[i]->empty() || Has(*lists[i], value)) {
        times[i]->assign(1, value);
      } else {
        // At hour 20 with 9 and 17 listed none is later, so it waits 9 + 24 - 20 = 13 hours, until
        // 9:00 of the next day.
        const auto later = std::ranges::upper_bound(*lists[i], value);
        return wait(kUnits[i], (later == lists[i]->end() ? lists[i]->front() + kCounts[i] : *later) - value);
      }
    }
    return true;
  }

  void ExpandDays(sys_days begin, sys_days end) {
    if (rule_.frequency >= Rule::kDaily) {
      hours_ = rule_.hours;
      minutes_ = rule_.minutes;
      seconds_ = rule_.seconds;
    }
    chosen_.clear();
    for (sys_days day = begin; day < end; day += days(1)) {
      steps_ += steps_of_day_;
      if (const year_month_day date = day; !HasMonth(date)) {
        // The loop then steps to the first of the next month, so a month left out costs no more
        // than one day.
        day = date.year() / date.month() / std::chrono::last;
      } else if (IsChosen(day)) {
        chosen_.push_back(day);
      }
    }
    AddChosen();
  }

  void AddChosen() {
    const int64_t times = static_cast<int64_t>(hours_.size() * minutes_.size() * seconds_.size());
    const int64_t count = static_cast<int64_t>(chosen_.size()) * times;
    // With the hours 9 and 17, the minutes 0 and 30 and one second a day has 4 times. Index 6 is
    // then time 6 % 4 = 2 of the second chosen day, 17:00.
    const auto get = [&](int64_t index) { return ToSeconds(chosen_[index / times]) + GetTime(index % times); };
    if (rule_.set_positions.empty()) {
      for (int64_t i = 0; i < count && !done_; ++i) Add(get(i));
    } else {
      steps_ += steps_of_day_ * static_cast<int>(rule_.set_positions.size());
      std::set<int64_t> positions;
      // Of 5 occurrences, position 2 is index 1 and -1 is index 4. The set sorts them and joins 5
      // with -1, which are the same here. Occurrences before the start have positions too; Add
      // drops them afterwards.
      for (const int position : rule_.set_positions) positions.insert(position > 0 ? position - 1 : count + position);
      for (const int64_t i : positions) {
        if (i >= 0 && i < count && !done_) Add(get(i));
      }
    }
    // A period without occurrences never gets to Add, so the limit has to be looked at here too.
    done_ |= steps_ > kMostSteps;
  }

  int64_t GetTime(int64_t index) const {
    const int64_t seconds = static_cast<int64_t>(seconds_.size()), minutes = static_cast<int64_t>(minutes_.size());
    return hours_[index / seconds / minutes] * 3600 + minutes_[index / seconds % minutes] * 60 +
           seconds_[index % seconds];
  }

  void Add(int64_t time) {
    // Sets done_ anew, so Add must not be called once it is true. A time equal to to_ is still
    // taken, as the last one.
    done_ = ++steps_ > kMostSteps || time >= to_;
    if (time < start_ || time > to_) return;
    // Earlier occurrences are not returned but use up the count. That is why Run begins at the
    // first period when the rule has one.
    if (time >= from_) Keep(time);
    done_ |= ++counted_ == rule_.count || std::ssize(found_) == kMostOccurrences;
  }

  void Keep(int64_t time) {
    const int64_t day = Divide(time, kSecondsOfDay);
    if (day != std::exchange(day_, day)) of_day_ = 0;
    if (++of_day_ <= most_of_day_) return found_.push_back(time);
    // The rest of this day would be dropped, so Run may skip it. With a count it must not, since
    // dropped occurrences are counted too.
    if (rule_.count == 0 && rule_.frequency < Rule::kDaily) next_ = (day + 1) * kSecondsOfDay;
  }

  bool HasMonth(const year_month_day& date) const {
    return rule_.months.empty() || Has(rule_.months, static_cast<int>(static_cast<unsigned>(date.month())));
  }

  bool IsChosen(sys_days day) const {
    const year_month_day date = day;
    const year y = date.year();
    if (!HasMonth(date)) return false;
    const int month_day = static_cast<int>(static_cast<unsigned>(date.day()));
    const int month_length = static_cast<int>(static_cast<unsigned>((y / date.month() / std::chrono::last).day()));
    if (!rule_.month_days.empty() && !HasPosition(rule_.month_days, month_day, month_length)) return false;
    const int year_day = static_cast<int>((day - sys_days(y / 1 / 1)).count()) + 1;
    const int year_length = y.is_leap() ? 366 : 365;
    if (!rule_.year_days.empty() && !HasPosition(rule_.year_days, year_day, year_length)) return false;
    if (!rule_.weeks.empty()) {
      const WeekOfYear week = GetWeek(day, rule_.week_start);
      if (!HasPosition(rule_.weeks, week.number, week.count)) return false;
    }
    if (rule_.days.empty()) return true;
    const int weekday = static_cast<int>(std::chrono::weekday(day).c_encoding());
    // Positions count within the month if the rule is monthly or names months, otherwise within
    // the year.
    const bool in_month = rule_.frequency == Rule::kMonthly || !rule_.months.empty();
    const int place = in_month ? month_day : year_day, length = in_month ? month_length : year_length;
    return std::ranges::any_of(rule_.days, [&](const Rule::Weekday& wanted) {
      if (wanted.day != weekday) return false;
      if (wanted.position == 0 || rule_.frequency < Rule::kMonthly || !rule_.weeks.empty()) return true;
      // In a month of 31 days, day 8 is (8 - 1) / 7 + 1 = 2, the second of its weekday, and day 25
      // is -((31 - 25) / 7 + 1) = -1, the last.
      return wanted.position == (place - 1) / 7 + 1 || wanted.position == -((length - place) / 7 + 1);
    });
  }

  Rule rule_;
  const int64_t start_, from_, to_, most_of_day_;
  int hour_ = 0, minute_ = 0, second_ = 0;      // of the start
  std::vector<sys_days> chosen_;                // of the present period
  std::vector<int> hours_, minutes_, seconds_;  // likewise
  std::vector<int64_t> found_;
  int64_t next_ = 0;                      // before that there is nothing to be found
  int64_t day_ = INT64_MIN, of_day_ = 0;  // of the last one that was found
  int64_t counted_ = 0;
  int steps_of_day_ = 1, steps_ = 0;
  bool done_ = false;
};

}  // namespace

// The parts may come in any order. If one comes twice, the later value holds, except that lists
// are joined.
std::optional<RecurrenceRule> ParseRecurrenceRule(std::string_view text) {
  if (text.size() > kLongestRule) return std::nullopt;
  Rule rule;
  bool has_frequency = false;
  Split(text, ';', [&](std::string_view part) {
    const size_t equals = std::min(part.find('='), part.size());
    const std::string_view name = part.substr(0, equals), value = part.substr(std::min(equals + 1, part.size()));
    const auto is = [name](const char* wanted) { return platform::EqualsIgnoringCase(name, wanted); };
    if (is("FREQ")) {
      const std::optional<int> frequency = FindName(kFrequencies, value);
      has_frequency = frequency.has_value();
      rule.frequency = static_cast<Rule::Frequency>(frequency.value_or(Rule::kDaily));
    } else if (is("INTERVAL")) {
      // Never below 1, as Run divides by it.
      rule.interval = std::max(ParseNumber(value).value_or(1), 1);
    } else if (is("COUNT")) {
      rule.count = std::max(ParseNumber(value).value_or(0), 0);
    } else if (is("UNTIL")) {
      ReadUntil(value, &rule);
    } else if (is("WKST")) {
      rule.week_start = FindName(kWeekdays, value).value_or(1);
    } else if (is("BYDAY")) {
      ReadList(value, &rule.days, ParseWeekday);
    }
    const auto* list = std::ranges::find_if(kNumberLists, [&](const NumberList& list) { return is(list.name); });
    if (list == std::end(kNumberLists)) return;
    ReadList(value, &(rule.*list->list), [list](std::string_view item) {
      const std::optional<int> number = ParseNumber(item);
      // Zero is allowed for hours, minutes and seconds only; days, weeks and positions count from
      // 1 or from -1.
      const bool valid =
          number && *number >= list->least && *number <= list->most && (*number != 0 || list->least == 0);
      return valid ? number : std::nullopt;
    });
  });
  return has_frequency ? std::optional(std::move(rule)) : std::nullopt;
}

std::vector<int64_t> ExpandRecurrenceRule(const RecurrenceRule& rule, int64_t start, int64_t from, int64_t to) {
  if (start > kLatest || start < -kLatest || to < start) return {};
  // Nothing occurs before the start, and CountPeriods is made for times from there on, so `from`
  // is moved up to it.
  return Expander(rule, start, std::max(from, start), to).Run();
}

}  // namespace ical
