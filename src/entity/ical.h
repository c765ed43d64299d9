#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace ical {

// As stored, and in what mails and servers say: the place of each in the lists of ical.cpp and ical_event_text.cpp.

// What a meeting's mail is for: Calendar::method, and the calendar_kind of the mail's content.
enum Method : int32_t { kNoMethod = 0, kRequest = 1, kReply = 2, kCancel = 3 };
enum EventStatus : int32_t { kNoStatus = 0, kTentativeEvent = 1, kConfirmedEvent = 2, kCancelledEvent = 3 };
enum AttendeeStatus : int32_t {
  kNotInvited = 0,
  kNeedsAction = 1,
  kAccepted = 2,
  kDeclined = 3,
  kTentative = 4,
  kDelegated = 5,
  kCompleted = 6,
  kInProcess = 7,
};
// From what an alarm counts.
enum TriggerBase : int32_t { kFromStart = 0, kFromEnd = 1, kAtTime = 2 };

// One row of Calendars.
struct CalendarMeta {
  int64_t Id = 0;
  std::string CollectionName;  // the provider gives a new GUID to a calendar without one
  int64_t AccountId = -1;      // -1: belongs to no account
  int32_t AccountType = 0;
  std::string SyncId, DisplayName;
  int32_t CalendarOrder = -1;
  std::string Description, TimeZone, OwnerAccount;
  uint32_t Privileges = 0;  // 0x40000000 local, 0x20000000 festival, else CalDAV privilege bits
  uint32_t Color = 0;       // ARGB
  bool CanPartiallyUpdate = true, Visible = true, IsPrimary = false, Dirty = false, Deleted = false;
  std::string Raw;
};
using CalendarMetaPtr = std::shared_ptr<CalendarMeta>;

// One row of Attendees.
struct Attendee {
  int64_t Id = 0, EventId = 0;
  std::string Name, Email;
  int32_t Status = 0;  // AttendeeStatus
  int32_t Role = 0;    // 1 NON-PARTICIPANT, 2 CHAIR, 3 REQ-PARTICIPANT, 4 OPT-PARTICIPANT
  bool rsvp = false;   // lives in the event's Raw only
};

// One row of Reminders.
struct Alarm {
  int64_t Id = 0, EventId = 0;
  int64_t Timestamp = 0;    // offset in seconds, or the time itself
  int32_t TriggerType = 0;  // TriggerBase
  int32_t Method = 1;       // 1 DISPLAY, 2 AUDIO, 3 EMAIL, 0 other
  std::string Uid;
  int64_t AlarmTime = 0;  // single events: when it fires; repeating ones: 0
};

// One row of Alerts: one alarm of one occurrence.
struct Alert {
  int64_t Id = 0, EventId = 0, ReminderId = 0;
  int64_t Begin = 0, End = 0, AlarmTime = 0;
  int32_t State = 0;  // 0 pending, 1 put off by the user
};

// One VEVENT, one row of Events. Seconds since 1970 UTC, 0 for unset. An event has DTEnd or Duration, never both.
struct Event {
  int64_t GetEndTime() const;  // by the one it has, else the start; whole days are one at least
  int64_t GetDurationSeconds() const;
  bool IsRecurring() const { return !RRule.empty() || !RDate.empty(); }
  void ClearRecurrence();                                   // RRule, ExRule, RDate, ExDate
  void AddAlarm(int64_t seconds_from_start);                // negative: before it
  int32_t GetAttendeeStatus(std::string_view email) const;  // 0: not invited
  std::string GetOrganizerEmail() const;
  // BEGIN:VEVENT to END:VEVENT; "" when it cannot be built. Edits the one in Raw, if it is this event's: properties
  // that the record does not hold stay as they are.
  std::string ToICalString() const;

  int64_t Id = 0, CalendarId = 0;
  std::string Uid, HRef, ETag, Summary, Location, Description;
  int32_t Status = 0;              // EventStatus
  int32_t SelfAttendeeStatus = 0;  // kNeedsAction: the organiser has changed it since the user's answer
  int64_t DTStart = 0, DTEnd = 0, TimeStamp = 0;
  // Of a changed occurrence: its old start, of whole days midnight in Greenwich, and its master.
  int64_t RecurrenceID = 0, OriginalID = 0;
  bool and_following = false;   // column D2: those behind it are changed in the same way
  bool AllDay = false;          // from the first moment of a day here to that of another
  int32_t TransparentType = 0;  // 0 busy, 1 free
  bool Dirty = false, Deleted = false, HasAlarm = false, HasAttendee = false;
  std::string TimeZone, Duration, RRule, ExRule;
  std::vector<std::string> RDate, ExDate;
  std::string Organizer;                   // the ORGANIZER line
  std::string Raw;                         // the VEVENT as it came, or as ToICalString wrote it last
  int32_t sequence = 0;                    // column D1
  int64_t created = 0, last_modified = 0;  // live in Raw only
  std::vector<Attendee> attendees;
  std::vector<Alarm> alarms;
  std::vector<Alert> alerts;
};
using EventPtr = std::shared_ptr<Event>;

Method ParseMethod(std::string_view text);  // kNoMethod: another
const char* FormatMethod(int32_t method);   // "" for none

struct Calendar {
  bool Parse(std::string_view text);  // replaces the content; false: no calendar, no events
  std::string ToICalString() const;

  int32_t method = kNoMethod;  // or another
  std::vector<EventPtr> events;
};

}  // namespace ical
