#pragma once

#include <cstdint>
#include <functional>

#include "entity/ical.h"

// What the user does to events. Each change is one transaction on QX_DB; once it is stored, the calendar page and the
// reminders follow at once, and the server in a while. UI thread.
namespace ui {

using StoredCallback = std::function<void(bool stored)>;

// A new event (Id 0) or the whole of a stored one. `event` names the calendar in which it is stored; with another
// `calendar` it moves there. One that ends before it begins is refused.
void SaveEvent(const ical::Event& event, int64_t calendar, StoredCallback done);
// The occurrence of a series that began at `start` becomes what `event` says; the others stay.
void SaveOccurrence(const ical::Event& event, int64_t start, int64_t calendar, StoredCallback done);

void DeleteWholeEvent(int64_t event);
void DeleteOccurrence(int64_t event, int64_t start);

}  // namespace ui
