#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <vector>

#include "engine/calendar/caldav_server.h"
#include "engine/calendar/merge_calendars.h"
#include "platform/base/weak.h"

namespace qx {

// Brings what the server has of an account's calendars. Only those are compared event by event that have changed there,
// or that are `stale`. What the user has changed here and not yet sent stays as it is. One that fails stops no other:
// it is tried again with the next run, and `error` is the first of them. UI thread; who drops it hears nothing more.
class CalendarDownlink {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error)>;

  CalendarDownlink(int64_t account, const CalDavServer& server, std::set<int64_t> stale, Callback callback);
  void Start() { DoGetCalendars(false); }
  bool found_calendars() const { return found_calendars_; }

 private:
  using Calendars = std::map<std::string, caldav::CalendarProperties>;

  // The steps, in the order in which they run; the last four for each calendar, side by side. The calendar's token is
  // stored when its events are here, so a run that breaks off is repeated.
  void DoGetCalendars(bool with_sync_token);
  void DidGetCalendars(const Calendars& calendars);
  void DidMergeCalendars(const std::optional<std::vector<ChangedCalendar>>& changed);
  void DoGetEventStates(const ChangedCalendar& calendar);
  void DidGetEventStates(const ChangedCalendar& calendar, std::string answer);
  void DoGetEvents(const ChangedCalendar& calendar, const std::vector<std::string>& hrefs);
  void DidGetEvents(const ChangedCalendar& calendar, std::string answer);

  void EndCalendar(const ChangedCalendar& calendar);
  void FailCalendar(const shared::ErrorPtr& error);
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;
  const CalDavServer server_;
  const std::set<int64_t> stale_;
  const Callback callback_;
  bool found_calendars_ = false;
  size_t remaining_ = 0;  // calendars
  shared::ErrorPtr error_;
  DavRequests requests_;
  platform::WeakBinder weak_;
};

}  // namespace qx
