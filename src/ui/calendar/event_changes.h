#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "entity/ical.h"

// What the user does to events. Each change is one transaction on QX_DB; once it is stored, the calendar page and the
// reminders follow at once, and the server in a while. UI thread.
namespace ui {

using StoredCallback = std::function<void(bool stored)>;

// A new event (Id 0) or the whole of a stored one. `event` names the calendar in which it is stored; with another
// `calendar` it moves there. One that ends before it begins is refused. read: as it was when the user began to change
// it; what others have done to it since stays. changed: the occurrences of `read` that differ, for a new series.
void SaveEvent(const ical::Event& event, int64_t calendar, StoredCallback done, std::optional<ical::Event> read = {},
               const std::vector<ical::Event>& changed = {});
// The occurrence of a series that began at `start` becomes what `event` says; the others stay.
void SaveOccurrence(const ical::Event& event, int64_t start, int64_t calendar, StoredCallback done);

void DeleteWholeEvent(int64_t event);  // of a series also what was changed in it
void DeleteOccurrence(int64_t event, int64_t start);
// The same, but for a while the user can take it back. The start: 0 of an event that is no series.
void RemoveWithWayBack(int64_t event, int64_t start, bool whole_series);

}  // namespace ui
