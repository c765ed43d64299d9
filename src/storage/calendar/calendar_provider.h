#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/ical.h"
#include "storage/row_scope.h"

namespace storage {

class AlertsTable;
class AttendeesTable;
class CalendarsTable;
class Connection2;
class EventBaseTable;
class EventsTable;
class RemindersTable;

constexpr int64_t kNoAccount = -1;                  // owns the calendars that belong to no account
constexpr uint32_t kLocalCalendar = 0x40000000;     // privileges of those that the client made itself
constexpr uint32_t kFestivalCalendar = 0x20000000;  // and of that with the public holidays

struct EventSyncState {
  int64_t event_id = 0;
  std::string etag;
  bool dirty = false, deleted = false;  // by the user
};
// By Uid (new) or HRef (changed, deleted): the master first, then its exceptions. A series is one file on the server,
// so all of it is here when any part has changed.
using EventGroups = std::map<std::string, std::vector<ical::EventPtr>>;
struct DirtyEvents {
  EventGroups created, changed, deleted;
};

// Everything in calendar.db.
class CalendarProvider {
 public:
  explicit CalendarProvider(Connection2* connection);
  ~CalendarProvider();
  bool Initialize();

  // Calendars.
  bool GetCalendars(RowScope scope, std::vector<ical::CalendarMetaPtr>* calendars);
  bool GetCalendars(int64_t account_id, RowScope scope,  // the sync wants the deleted ones, too
                    std::vector<ical::CalendarMetaPtr>* calendars);
  bool AddCalendar(ical::CalendarMeta* calendar);                      // sets Id and, when empty, CollectionName
  bool UpdateCalendar(const ical::CalendarMeta& calendar);             // the server's properties
  bool SetCalendarColor(int64_t calendar_id, uint32_t argb);           // also Dirty
  bool SetCalendarName(int64_t calendar_id, const std::string& name);  // also Dirty
  bool SetCalendarVisible(int64_t calendar_id, bool visible);
  bool SetCalendarDirty(int64_t calendar_id, bool dirty);
  bool SetCalendarSyncId(int64_t calendar_id, const std::string& sync_id);
  // By the user: one that the server knows is only marked, with its events, until it is deleted there.
  bool RemoveCalendar(int64_t calendar_id);
  bool DeleteCalendar(int64_t calendar_id);  // the row, and by triggers all that belongs to it
  bool DeleteAccountCalendars(int64_t account_id);
  bool GiveCalendars(int64_t account_id, int64_t from);  // those of one account belong to the other
  int64_t GetHighestAccountId();                         // that has a calendar; 0: none
  bool HasEvents(int64_t calendar_id, int64_t* count);

  // Events. A loaded event has its attendees, alarms and alerts.
  bool GetEvent(ical::Event* event);  // by its Id; false: there is none
  // Id 0 or unknown: new. Replaces attendees, alarms and alerts. dirty: to be uploaded.
  bool SaveEvent(ical::Event* event, bool dirty);
  bool MoveEvent(const ical::Event& event, int64_t calendar_id);  // the whole series; only the event's ids count
  bool RemoveEvent(int64_t event_id);                             // by the user, as RemoveCalendar; with its exceptions
  bool DeleteEvent(int64_t event_id);                             // the rows, also of its exceptions
  bool MarkEventDirty(int64_t event_id, bool dirty);              // with its exceptions
  bool AddExDate(int64_t event_id, const std::string& date);      // false also when there is no such event
  bool RemoveExDate(int64_t event_id, const std::string& date);   // as it was added
  bool DeleteEventsByUid(int64_t calendar_id, const std::string& uid);  // rows
  bool RemoveEventsByUid(int64_t account_id, const std::string& uid);   // as RemoveEvent
  bool GetEventsByUid(int64_t account_id, const std::string& uid, std::vector<ical::EventPtr>* events);  // not deleted

  // Begin before `to`, end not before `from`, not deleted; the earliest first. Without attendees, alarms and alerts.
  bool GetEventsInRange(int64_t from, int64_t to, std::vector<ical::EventPtr>* events);
  // RecurrenceID of the exceptions, by master.
  bool GetExceptionMap(int64_t before, std::map<int64_t, std::vector<int64_t>>* starts);  // 0: all
  bool GetRecurrenceIds(int64_t event_id, std::vector<int64_t>* starts);
  // Where one change is for all behind it (GiveFollowing): adds to the map, and gives the dates of each such exception.
  bool GetFollowing(int64_t from, int64_t to, std::map<int64_t, std::vector<int64_t>>* starts,
                    std::map<int64_t, std::vector<std::string>>* dates);
  // For the usage statistics; 0 when the database cannot be read.
  int64_t CountEvents();
  int64_t CountEventsWithAlarm();
  int64_t CountRecurringEvents();

  // Synchronisation.
  bool GetEventSyncStates(int64_t calendar_id, std::map<std::string, EventSyncState>* by_href);
  bool GetDirtyEvents(const std::vector<int64_t>& calendar_ids, std::map<int64_t, DirtyEvents>* by_calendar);
  // The event of that Uid with its exceptions, each whole, the series first: one file on the server.
  bool GetEventFile(int64_t calendar_id, const std::string& uid, std::vector<ical::EventPtr>* events);
  // What the server has had from here of an event that was changed, or may have had: its text when both sides were in
  // step, and each that was sent since, one behind the other (ical::JoinEdits). "": in step, or not known.
  std::string GetBase(int64_t calendar_id, const std::string& uid);
  bool SetBase(int64_t calendar_id, const std::string& uid, const std::string& text);
  // Before an upload, so that a lost answer leaves no doubt: where it goes, and what. False: the user has just deleted
  // it.
  bool WillUpload(const std::vector<ical::EventPtr>& events, const std::string& href);
  // After it, `uploaded` as it was sent.
  bool SetUploaded(const std::vector<ical::EventPtr>& uploaded, const std::string& href, const std::string& etag);
  bool ForgetUpload(int64_t event_id);  // it goes up again as a new one, with its exceptions

  // Alerts.
  bool GenerateAlerts(int64_t from, int64_t to);  // of all events that ring then; one that was put off stays
  bool GetDueAlerts(int64_t now, std::vector<ical::Alert>* alerts, int64_t* seconds_to_next);  // 0: there is no next
  bool DeletePendingAlerts(int64_t from);
  bool UpdateAlert(const ical::Alert& alert);  // AlarmTime, State
  bool DeleteAlerts(const std::set<int64_t>& alert_ids);

 private:
  bool WriteEvent(ical::Event* event);
  bool KeepBase(int64_t event_id);  // before its first change since both sides were in step
  bool ForgetBase(int64_t event_id);
  bool KeepServerState(ical::Event* edited);
  bool SetEventUploaded(const ical::Event& uploaded, const std::string& href, const std::string& etag);
  bool WriteParts(ical::Event* event, bool has_arrived);
  void CountChange(ical::Event* event);
  std::string GetAddress(int64_t calendar_id);  // of its account; "": it has none
  bool WriteAlerts(const ical::Event& event, int64_t from, int64_t to, const std::vector<int64_t>& replaced);
  bool FollowSeries(ical::Event* exception);
  bool TakeOccurrence(const ical::Event& exception);
  int64_t Count(std::string_view condition);

  Connection2* const connection_;
  const std::unique_ptr<AlertsTable> alerts_;
  const std::unique_ptr<AttendeesTable> attendees_;
  const std::unique_ptr<EventsTable> events_;
  const std::unique_ptr<EventBaseTable> bases_;
  const std::unique_ptr<RemindersTable> reminders_;
  const std::unique_ptr<CalendarsTable> calendars_;
};

CalendarProvider* GetCalendarProvider();  // null: the database is not open

}  // namespace storage
