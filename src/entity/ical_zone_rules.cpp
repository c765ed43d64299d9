/*
 * Turns the text of a VTIMEZONE into a list of clock changes and converts times by it.
 * ReadZoneRules parses a text, keeps the result per thread and returns null when no change came of
 * it. The constructor gathers the changes of each STANDARD and DAYLIGHT block through AddChanges
 * and sorts them. FromWallClock and GetOffset then search that list and read an entry even before
 * the first change, so they need rules that are ok().
 */
#include "entity/ical_zone_rules.h"

#include <charconv>

#include "entity/ical_event_text.h"
#include "entity/ical_recurrence.h"
#include "platform/base/ascii.h"

namespace ical {
namespace {

constexpr size_t kMostChanges = 2000;
constexpr int64_t kFirst = 0, kLast = 4'102'444'800;  // 1970 to 2100: before and after that the nearest change counts

// "+0200", "-033015"
std::optional<int64_t> ParseOffset(const std::string& text) {
  // "+0200" gives 200, then 20000, then 2 * 3600 = 7200; "-033015" gives 33015, which is 3 h, 30
  // min and 15 s, so -12615. Text left over after the digits makes it no offset.
  int number = 0;
  const char* const end = text.data() + text.size();
  if ((text.size() != 5 && text.size() != 7) || (text[0] != '+' && text[0] != '-') ||
      std::from_chars(text.data() + 1, end, number).ptr != end || number < 0) {
    return std::nullopt;
  }
  if (text.size() == 5) number *= 100;
  const int64_t seconds = number / 10000 * 3600 + number / 100 % 100 * 60 + number % 100;
  return text[0] == '-' ? -seconds : seconds;
}

}  // namespace

ZoneRules::ZoneRules(const Component& vtimezone) : tzid_(vtimezone.GetText("TZID")) {
  constexpr size_t kLongestKept = 8000;  // each event of a series carries it
  if (vtimezone.source.size() <= kLongestKept) source_ = vtimezone.Write();
  for (const Component& observance : vtimezone.components) {
    if (observance.name == "STANDARD" || observance.name == "DAYLIGHT") AddChanges(observance);
  }
  // The blocks come one after the other, but their changes alternate in time, and the binary
  // searches need one ascending order.
  std::ranges::stable_sort(changes_, {}, &Change::time);
}

void ZoneRules::AddChanges(const Component& observance) {
  const std::optional<int64_t> from = ParseOffset(observance.GetText("TZOFFSETFROM"));
  const std::optional<int64_t> to = ParseOffset(observance.GetText("TZOFFSETTO"));
  // These are local times, read as UTC only to get a number: Change::time counts by the clock
  // before the change, not by real moments.
  const std::optional<int64_t> start = ParseTimeText(observance.GetText("DTSTART"), "UTC");
  if (!from || !to || !start || changes_.size() == kMostChanges) return;
  std::vector<int64_t> times = {*start};
  for (const ContentLine& line : observance.lines) {
    if (!line.Is("RDATE")) continue;
    if (const std::optional<int64_t> time = ParseTimeText(line.value(), "UTC")) times.push_back(*time);
  }
  if (std::optional<RecurrenceRule> rule = ParseRecurrenceRule(observance.GetText("RRULE"));
      rule && rule->frequency == RecurrenceRule::kYearly) {
    has_rule_without_end_ |= !rule->until;
    rule->count = 0;  // nobody counts them, and counting from 1601 on takes long
    // An end in UTC moves to the clock by which the repeated times are counted.
    if (rule->until && rule->until_is_utc) *rule->until += *from;
    const std::vector<int64_t> repeated = ExpandRecurrenceRule(*rule, *start, kFirst, kLast);
    times.insert(times.end(), repeated.begin(), repeated.end());
  }
  for (const int64_t time : times) {
    if (changes_.size() < kMostChanges) changes_.push_back({time, *from, *to});
  }
}

// Finds the last change at or before this clock time. With 02:00 going from +1 h to +2 h, 02:30
// lies before 03:00 and is skipped: the old offset gives 01:30 UTC, shown as 03:30. With 03:00
// going back from +2 h to +1 h, 02:30 still precedes the change, so the first of the two counts.
int64_t ZoneRules::FromWallClock(const platform::CalendarTime& time) const {
  const int64_t clock = platform::FromUtc(time) / 1000;
  const auto next = std::ranges::upper_bound(changes_, clock, {}, &Change::time);
  if (next == changes_.begin()) return clock - next->from;
  const Change& last = next[-1];
  const bool is_skipped = clock < last.time + last.to - last.from;
  return clock - (is_skipped ? last.from : last.to);
}

// Taking the offset before from a change's clock time gives its real moment, which can be compared
// with `seconds`.
int64_t ZoneRules::GetOffset(int64_t seconds) const {
  const auto next =
      std::ranges::upper_bound(changes_, seconds, {}, [](const Change& change) { return change.time - change.from; });
  return next == changes_.begin() ? next->from : next[-1].to;
}

platform::CalendarTime ZoneRules::ToWallClock(int64_t seconds) const {
  return platform::ToUtc((seconds + GetOffset(seconds)) * 1000);
}

bool ZoneRules::DiffersFrom(const platform::TimeZone& zone, const platform::CalendarTime& start, bool repeats) const {
  constexpr int64_t kWeek = 7 * 86'400, kYear = 366 * 86'400;
  const int64_t first = FromWallClock(start);
  // Many makers write only what holds on the day of writing.
  const auto is_known = [&](const Change& only) {
    for (int64_t time = first - kYear / 2; time < first + kYear / 2; time += kWeek) {
      if (zone.GetOffset(time) == only.to) return true;
    }
    return false;
  };
  if (changes_.size() == 1 && is_known(changes_.front())) return false;
  const bool says_all = has_rule_without_end_ || changes_.size() == 1;
  // Rules that list single changes are trusted for one year after the last of them. An event that
  // starts later has nothing to be compared with and does not differ.
  const int64_t end = says_all ? first + kYear : std::min(first, changes_.back().time) + kYear;
  if (first >= end) return false;
  if (first != zone.FromClock(platform::FromUtc(start) / 1000)) return true;
  // Only a series needs the offsets of later weeks; for a single event its start has settled it.
  for (int64_t time = first; repeats && time < end; time += kWeek) {
    if (GetOffset(time) != zone.GetOffset(time)) return true;
  }
  return false;
}

ZoneRulesPtr ReadZoneRules(std::string_view text) {
  constexpr std::string_view kBegin = "BEGIN:";
  constexpr size_t kLongest = 64 << 10, kMostKnown = 300;  // three times as many as a file may have
  if (!platform::EqualsIgnoringCase(text.substr(0, kBegin.size()), kBegin) || text.size() > kLongest) return nullptr;
  // A server sends the same ones in thousands of files, and a series asks for each of its occurrences.
  using Known = std::map<std::string, ZoneRulesPtr, std::less<>>;
  // One map per thread needs no lock. `last` answers repeated questions for the same text without
  // a search, and stays valid as other entries are added.
  thread_local Known known;
  thread_local Known::const_iterator last = known.end();
  if (last != known.end() && last->first == text) return last->second;
  last = known.find(text);
  if (last == known.end()) {
    if (known.size() == kMostKnown) known.clear();
    const std::optional<std::vector<Component>> components = ParseComponents(text);
    const auto rules =
        std::make_shared<ZoneRules>(components && !components->empty() ? components->front() : Component());
    // Null is kept as well, so a useless text is not parsed again at each question.
    last = known.emplace(text, rules->ok() ? rules : nullptr).first;
  }
  return last->second;
}

}  // namespace ical
