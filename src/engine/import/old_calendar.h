#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/ical.h"

// The calendars of the earlier product: schd.sdb in its data folder. Meetings and shared calendars are left out.
namespace migration {

struct OldCalendar {
  struct Catalog {
    int64_t id = 0;
    ical::CalendarMeta calendar;
    std::vector<ical::EventPtr> events;
  };
  std::vector<Catalog> catalogs;
  std::vector<std::string> lost;  // titles of events that cannot be taken over
};

bool ReadOldCalendar(const std::string& file, OldCalendar* result);  // false: it cannot be opened

}  // namespace migration
