#pragma once

#include <set>
#include <string>
#include <vector>

#include "entity/event_instances.h"
#include "shared/json.h"

namespace shared {

struct EventInstances {
  ical::EventPtr event;
  std::set<EventInstance> instances;
};

// 0 repeats, 1 touches more than one day, 2 one whole day, 3 within a day; by local time.
int GetEventSpanKind(const ical::Event& event);

// What the clock here shows: "2027-01-12T09:00:00", of whole days "2027-01-12".
std::string FormatPageTime(int64_t time, bool all_day);

// For the calendar page, which knows no zones: of each occurrence start and end in UTC, and as FormatPageTime writes
// them. `untitled` stands for an empty title.
Json CalendarEventToJson(const ical::Event& event, const std::string& untitled);
Json CalendarInstancesToJson(const std::vector<EventInstances>& events, const std::string& untitled);

}  // namespace shared
