#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "protocol/dav/caldav.h"

// How the answers of a calendar server enter the store. Each function is one transaction, and false or none means that
// nothing has changed. QX_DB.
namespace qx {

struct ServerCalendar {
  std::string collection;
  caldav::CalendarProperties properties;
  bool is_primary = false;
};
struct ChangedCalendar {
  int64_t id = 0;
  std::string collection, token;
  bool takes_events = true;     // from this user
  bool waits_for_user = false;  // see CompareEvents
};
// Calendars that the server has no more go, new ones come. The answer: those whose events have to be compared.
std::optional<std::vector<ChangedCalendar>> MergeCalendars(int64_t account,
                                                           const std::vector<ServerCalendar>& calendars,
                                                           const std::set<int64_t>& stale);

// Events that the server has no more go. But when it misses nearly all of them, or all of the user's calendars, it may
// have lost them, or somebody has emptied it on purpose: they stay here until the user has decided.
// The answer: those that have to be fetched, by the hrefs of the server.
std::optional<std::vector<std::string>> CompareEvents(const std::map<std::string, std::string>& etags,
                                                      ChangedCalendar* calendar);
bool WaitsForUser(int64_t calendar);
// The account gets another server. What that one lacks stays here until the user has decided, be it ever so little: the
// old server may be gone for good.
bool LeaveServer(int64_t account);
// They go up again with the next run, or from here.
bool DecideLoss(int64_t account, bool restore);
// The user gives up a change that the server refuses: its own version comes with the next run.
bool DropEdits(int64_t event);

// Where the user has changed one, too, both changes are joined (ical::JoinEdits), and it has to go there again.
using EventFiles = std::map<std::string, caldav::EventData>;  // by href
bool StoreEvents(int64_t calendar, const EventFiles& events);
// The same for any number of them, in tasks of its own: others wait for the database, too.
void StoreAnswer(int64_t calendar, EventFiles events, std::function<void(bool stored)> done);
bool StoreToken(int64_t calendar, const std::string& token);  // all of its events are here

}  // namespace qx
