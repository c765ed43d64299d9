#pragma once

#include <memory>
#include <optional>
#include <set>

#include "engine/calendar/caldav_discovery.h"
#include "engine/calendar/calendar_downlink.h"
#include "engine/calendar/calendar_run.h"
#include "engine/calendar/calendar_uplink.h"

namespace qx {

// Brings the calendars of an account and of its CalDAV server into step: finds the server, tells it what the user has
// changed, and brings what others have. Where both have changed the same event, what comes of it goes up again.
class SyncCalendarFlow final : public CalendarRun {
 public:
  explicit SyncCalendarFlow(int64_t account) : CalendarRun(account) {}

 private:
  // The steps, in the order in which they run.
  void Start() override;
  void DoDiscover(bool anew);
  void DidDiscover(const CalDavServer* server, const shared::ErrorPtr& error);
  void DoUplink();
  void DoDownlink(const std::set<int64_t>& stale);
  void DidDownlink(const shared::ErrorPtr& error);

  bool discovered_anew_ = false;
  bool joins_edits_ = false;  // of both sides, in this downlink
  bool uplinked_again_ = false;
  CalDavServer server_;
  shared::ErrorPtr uplink_error_;  // of what the server could not take; the rest goes on
  std::optional<CalDavDiscovery> discovery_;
  std::optional<CalendarUplink> uplink_;
  std::optional<CalendarDownlink> downlink_;
};

}  // namespace qx
