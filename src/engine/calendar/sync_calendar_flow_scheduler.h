#pragma once

// What the user does to calendars and events is stored at once, with a mark; SyncCalendarFlowScheduler brings the marks
// to the CalDAV server and its news here, for each account when it comes, after a change, and as often as the windows
// ask. One run finds the server and the user's calendars on it (caldav_discovery.h), sends (calendar_uplink.h), then
// receives (calendar_downlink.h). What is sent is written down before it leaves (CalendarProvider::WillUpload): so
// after a lost answer, as where both sides have changed an event, the next run knows what others have done and joins it
// with the user's changes (entity/ical_merge.h). What the server never had is never deleted. Paths of the server are
// sent back as they came and compared decoded. protocol/dav/caldav.h has the bodies and readers. A calendar or an event
// that the server cannot take now stops no other; it keeps its mark, and the run ends with its error.
//
// A reminder is a row of alerts, made for some weeks ahead, and for a new event by SaveEvent. ReminderFlow tells
// notify::CalendarNotification of those that ring; after a change of events call its Start. Public holidays come as a
// whole file (festival_calendar_flow.h). MeetingReplyFlowScheduler gives the user's answer to an invitation, or cancels
// a meeting: first in the calendar, then by mail. Updates and answers are noted for one occurrence and whoever has sent
// it (GetMeetingKey in storage/calendar/meeting_mails.h). A meeting that its organiser has changed has its new time in
// the calendar at once, marked as unanswered.

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "engine/calendar/calendar_run.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"

namespace qx {

// Brings the calendars of an account and its server into step. Account -1 has those that belong to none: the festivals.
// UI thread.
class SyncCalendarFlowScheduler final : public FlowScheduler {
 public:
  // At once. Who asks while a run is under way hears how that one ended.
  void Sync(int64_t account, SyncCalendarCallback callback);
  // After a change here: when nobody has called for five seconds, because more may follow.
  void DelaySync(int64_t account, SyncCalendarCallback callback);
  // From now on the calendars of each account are looked for and brought when it comes, or can log in again.
  void FollowAccounts();
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  struct Delayed {
    platform::Timer timer;
    std::vector<SyncCalendarCallback> callbacks;
  };
  void OnDelayEnded(int64_t account);

  FlowTable<int64_t, CalendarRun> flows_;
  std::map<int64_t, Delayed> delayed_;
  std::unique_ptr<notify::AccountNotificationDelegate> accounts_;
};

}  // namespace qx
