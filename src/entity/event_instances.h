#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <vector>

#include "entity/ical.h"

namespace shared {

// What an event may do in a day: strangers invite to something that happens, and rings, every minute.
constexpr int kMostOfDay = 50;

// Seconds since 1970.
struct TimeWindow {
  int64_t start = 0, end = 0;
};

// One occurrence of an event. Two with the same start are one.
struct EventInstance {
  int64_t start = 0, end = 0;
  bool operator<(const EventInstance& other) const { return start < other.start; }
};

// When an alarm fires.
struct AlarmTrigger {
  int64_t offset = 0;
  int relation = ical::kFromStart;  // of an occurrence
};

// The occurrences that touch the window, and all that the event names one by one (RDATE). `replaced`: starts of
// occurrences that have an event of their own.
std::set<EventInstance> GetInstances(const ical::Event& event, const TimeWindow& window,
                                     const std::vector<int64_t>& replaced);

// One changed occurrence may stand for all behind it (RANGE=THISANDFUTURE): those that touch the window are named by it
// one by one (RDate), and are replaced in the series. `changes`: all such ones of the series, the latest first.
void GiveFollowing(const ical::Event& series, const TimeWindow& window, std::vector<int64_t>* replaced,
                   std::span<ical::Event> changes);

// When the alarm fires within the window, both ends included, and for which occurrence.
std::map<int64_t, EventInstance> GetAlarmTimes(const ical::Event& event, const TimeWindow& window,
                                               const AlarmTrigger& trigger, const std::vector<int64_t>& replaced);

}  // namespace shared
