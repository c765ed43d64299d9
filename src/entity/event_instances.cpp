#include "entity/event_instances.h"

#include "entity/ical_event_text.h"
#include "entity/ical_recurrence.h"
#include "entity/ical_zone.h"
#include "platform/base/log.h"

namespace shared {
namespace {

constexpr int64_t kDay = 86400;

// Finds the occurrences of one event. A series repeats by the clock of its own zone, so that a meeting at nine in
// Berlin stays at nine there when the clocks change; an event of whole days by the local calendar.
class InstanceFinder {
 public:
  explicit InstanceFinder(const ical::Event& event)
      : event_(event),
        zone_(event.AllDay ? "" : event.TimeZone),
        first_{Place(event.DTStart), Place(event.GetEndTime())} {}

  std::set<EventInstance> Find(const TimeWindow& window, const std::vector<int64_t>& replaced) {
    if (Touches(first_, window)) instances_.insert(first_);
    AddByRule(window);
    AddByDates();
    for (const std::string& text : event_.ExDate) {
      if (const std::optional<int64_t> start = ical::ParseTimeText(text, "")) Remove(*start);
    }
    for (const int64_t start : replaced) Remove(start);
    return std::move(instances_);
  }

 private:
  static bool Touches(const EventInstance& instance, const TimeWindow& window) {
    return instance.start < window.end &&
           (instance.end > window.start || (instance.start == instance.end && instance.end == window.start));
  }

  int64_t Place(int64_t time) const { return event_.AllDay ? ical::GetDayStart(time) : time; }

  int64_t ToClock(int64_t time) const { return platform::FromUtc(ical::ToWallClock(time, zone_)) / 1000; }
  int64_t FromClock(int64_t time) const { return ical::FromWallClock(platform::ToUtc(time * 1000), zone_); }
  // Whole days are counted: some begin at one.
  int64_t StartToClock(int64_t start) const {
    return event_.AllDay ? ical::GetDayNumber(start) * kDay : ToClock(start);
  }

  EventInstance MakeInstance(int64_t start) const {
    const int64_t length = first_.end - first_.start;
    if (!event_.AllDay) return {start, start + length};
    const int64_t days = ical::GetDayNumber(first_.end) - ical::GetDayNumber(first_.start);
    return {start, ical::GetDayStart(start, static_cast<int>(days))};
  }

  void AddByRule(const TimeWindow& window) {
    if (!event_.ExRule.empty()) LOG(WARNING) << "Exrule has been abandoned. Use exdate instead.";
    if (event_.RRule.empty()) return;
    std::optional<ical::RecurrenceRule> rule = ical::ParseRecurrenceRule(event_.RRule);
    if (!rule) return;
    if (rule->until && rule->until_is_utc) rule->until = ToClock(*rule->until);
    // Wide enough for any change of the clock; the exact test follows.
    const int64_t from = window.start - (first_.end - first_.start) - kDay;
    for (const int64_t time :
         ical::ExpandRecurrenceRule(*rule, StartToClock(first_.start), ToClock(from), ToClock(window.end + kDay))) {
      const EventInstance instance = MakeInstance(FromClock(time));
      if (Touches(instance, window)) instances_.insert(instance);
    }
  }

  void AddByDates() {
    for (const std::string& text : event_.RDate) {
      const size_t slash = std::min(text.find('/'), text.size());
      const std::optional<int64_t> start = ical::ParseTimeText(text.substr(0, slash), "");
      if (!start) continue;
      EventInstance instance = MakeInstance(Place(*start));
      if (slash < text.size()) {
        const std::string end = text.substr(slash + 1);
        instance.end = end.starts_with('P') ? *start + ical::ParseDuration(end).value_or(0)
                                            : ical::ParseTimeText(end, "").value_or(*start);
      }
      if (instance.end >= instance.start) instances_.insert(instance);
    }
  }

  void Remove(int64_t start) { instances_.erase({.start = Place(start)}); }

  const ical::Event& event_;
  const std::string zone_;
  const EventInstance first_;
  std::set<EventInstance> instances_;
};

}  // namespace

std::set<EventInstance> GetInstances(const ical::Event& event, const TimeWindow& window,
                                     const std::vector<int64_t>& replaced) {
  return InstanceFinder(event).Find(window, replaced);
}

void GiveFollowing(const ical::Event& series, const TimeWindow& window, std::vector<int64_t>* replaced,
                   std::span<ical::Event> changes) {
  const auto get_first = [&](const ical::Event& change) {
    return series.AllDay ? ical::GetDayStart(change.RecurrenceID) : change.RecurrenceID;
  };
  int64_t reach = 0;
  for (const ical::Event& change : changes) {
    reach = std::max(reach, std::abs(change.DTStart - get_first(change)) + change.GetDurationSeconds() + kDay);
  }
  std::set<EventInstance> left = GetInstances(series, {window.start - reach, window.end + reach}, *replaced);
  for (ical::Event& change : changes) {
    const int64_t first = get_first(change);
    const auto begin = left.upper_bound({.start = first});
    for (auto one = begin; one != left.end(); ++one) {
      replaced->push_back(one->start);
      change.RDate.push_back(ical::FormatUtc(one->start + change.DTStart - first));
    }
    left.erase(begin, left.end());
  }
}

std::map<int64_t, EventInstance> GetAlarmTimes(const ical::Event& event, const TimeWindow& window,
                                               const AlarmTrigger& trigger, const std::vector<int64_t>& replaced) {
  std::map<int64_t, EventInstance> times;
  const auto add = [&](int64_t time, const EventInstance& instance) {
    if (time >= window.start && time <= window.end) times.emplace(time, instance);
  };
  if (trigger.relation == ical::kAtTime) {
    add(trigger.offset, {event.DTStart, event.GetEndTime()});
    return times;
  }
  const TimeWindow occurring = {window.start - trigger.offset - 1, window.end - trigger.offset + 1};
  for (const EventInstance& instance : GetInstances(event, occurring, replaced)) {
    add((trigger.relation == ical::kFromEnd ? instance.end : instance.start) + trigger.offset, instance);
  }
  return times;
}

}  // namespace shared
