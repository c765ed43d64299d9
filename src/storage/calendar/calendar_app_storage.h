#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "entity/ical.h"

namespace storage {
class CalendarProvider;
}

namespace shared {

// That a meeting was changed or cancelled.
struct MeetingChange {
  std::string uid, organizer, sender;  // addresses: whom the mail names, and from whom it came
  int32_t sequence = 0;
  int64_t time = 0;           // of the message, seconds
  int64_t recurrence_id = 0;  // the occurrence it is about; 0: the whole series
  std::string invitation;     // what it is now; "": cancelled
};

// The address from which a mail about a meeting came; none: the user himself speaks of his own meeting. Whoever knows
// the Uid of a meeting can name its organiser, too: what he says is about another one, unless he is the organiser,
// writes for him by what the calendar says, or has sent the invitation that the user accepted.
using MeetingSender = std::optional<std::string>;

// What the user says of himself. kNotInvited: nothing.
struct OwnAnswer {
  std::string address;
  int32_t status = 0;  // AttendeeStatus
};

// Brings the calendars in line with what mails of one account say of meetings. Each call is one transaction. QX_DB.
class CalendarAppStorage {
 public:
  explicit CalendarAppStorage(int64_t account_id);

  // The meeting of an iCalendar text, in place of what the calendar has of it. clear_attendees: for servers that would
  // write to the attendees; those of a meeting that another program has stored stay. `answer` changes nothing else of a
  // meeting that is there, and a mail about the user's own one none of his notes. remind: as the user likes it, if the
  // text does not say when. False also when there is no meeting or no calendar to write to.
  bool SaveEvent(const std::string& text, const MeetingSender& sender, bool only_requests, bool clear_attendees,
                 bool remind = false, const OwnAnswer& answer = {});
  bool RemoveEvent(const std::string& text, const MeetingSender& sender);
  // Takes out the meetings that were cancelled, and marks those that are changed as unanswered: only those for which
  // the sender speaks, and that are older than the change. `removed`: how many of both.
  bool RemoveMeetings(const std::vector<MeetingChange>& changes, int* removed);
  // When, where and what the meeting was before the organiser changed it to what the invitation says, each in a line.
  // "": the user had not accepted it.
  std::string GetBefore(const ical::Event& invitation, const std::string& sender);
  // Whether the meeting that the invitation names is there, and its sender speaks for it; or only one from others is.
  bool HasFrom(const ical::Event& invitation, const std::string& sender);
  bool HasFromAnother(const ical::Event& invitation, const std::string& sender);
  std::string GetCalendarName(const ical::Event& invitation, const std::string& sender);  // in which it is; ""

  // The user's own invitation with the title, the time, the place and the reminder that his calendar has for it now.
  // "": it has none.
  std::string MakePresent(const std::string& invitation);

  // Where accepted meetings of the account go: into a calendar of the account, whose server tells the user's other
  // devices, unless these are off. Of those into one that is shown, its server's choice, or the oldest. 0: nowhere.
  static int64_t GetDefaultCalendarId(int64_t account_id, storage::CalendarProvider* provider);

 private:
  using Events = std::vector<ical::EventPtr>;
  static Events ReadMeeting(const std::string& text, bool only_requests);
  static ical::EventPtr FindChanged(const MeetingChange& change, const Events& stored);
  bool Store(const Events& events, const Events& stored);
  bool ChangeMeeting(const MeetingChange& change, const Events& stored);
  ical::EventPtr Copy(int64_t stored);
  void KeepAlarms(const ical::Event& stored, ical::Event* event);
  std::vector<int64_t> FindAccounts(const std::string& uid);  // in whose calendars it is, or would be
  bool HasForThisAccount(int64_t other, const std::string& uid);
  bool FindMeeting(const std::string& uid, Events* events);
  bool FindMeetingOf(const std::string& organizer, const MeetingSender& sender, std::string* uid, Events* events);
  bool Remove(const std::string& uid, int64_t recurrence_id);
  Events WithAccepted(const Events& stored, Events events);
  bool ReplaceSeries(const std::vector<ical::EventPtr>& events);

  const int64_t account_id_;
  storage::CalendarProvider* const provider_;  // null: the database is not open
};

// Mails have changed events: the windows load them again, and the servers get them. Installed once; both on the UI
// thread.
void SetCalendarChangedHook(std::function<void()> hook);
void RunCalendarChangedHook();

}  // namespace shared
