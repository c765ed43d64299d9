#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "entity/calendar_json.h"

// Occurrences of stored events. QX_DB.
namespace shared {

// What touches the window, with an occurrence that was changed at its new time only. Empty also when the database is
// not open. Strangers may invite to something that happens every minute: of one event and day kMostOfDay count, and all
// together are no more than a page can show.
std::vector<EventInstances> GetEventInstances(const TimeWindow& window);

// Where a change is for all days behind it, too: makes of `event`, which is that change, one for the occurrence that
// began at `start` alone. It is not stored yet; the others stay as they are.
bool TakeFromFollowing(int64_t start, ical::Event* event);

// Moves one occurrence; of a series it becomes an event of its own. False also when nothing would change, or the new
// end lies before the start. An event that is gone counts as done. all_day: the user may drag it between whole days and
// hours; none: as it is.
bool ModifyEventInstance(int64_t event_id, const EventInstance& old_instance, const EventInstance& new_instance,
                         std::optional<bool> all_day = {});

// mode: 0 the whole event, 1 the occurrence that begins at `start`. An event that is gone counts as done.
bool DeleteEventInstance(int64_t event_id, int mode, int64_t start);

}  // namespace shared
