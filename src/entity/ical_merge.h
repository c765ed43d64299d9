#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "entity/ical.h"

namespace ical {

// One event with its changed occurrences: what a server keeps in one file. The series comes first.
struct JoinedEvents {
  std::vector<EventPtr> events;
  bool is_edited = false;  // it says something else than the server's, which still has to get it
};

// The server's version with what the user has done to his, thing by thing: title, place, time, each guest, each changed
// occurrence. `known` has the versions, one behind the other, that the server had from here, or may have had: only what
// it says otherwise is the work of others. Where both have changed the same, the user's holds, and the text of the
// event notes the other.
JoinedEvents JoinEdits(std::string_view known, const std::vector<EventPtr>& there, const std::vector<EventPtr>& edited);

// The same for one event that was read, and edited while `stored` became another.
void JoinEdit(const Event& read, const Event& edited, Event* stored);

// What an occurrence of the series is like that nobody has changed.
Event MakeOccurrence(const Event& series, int64_t recurrence_id);

// As one version of `known`.
std::string WriteVersion(const std::vector<EventPtr>& events);

}  // namespace ical
