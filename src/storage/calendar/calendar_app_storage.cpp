/*
 * Brings the calendar store in line with what mails say of meetings: invitations, changes and
 * cancellations. A text is parsed into a series and its occurrences, the stored meeting is looked
 * up and the sender checked against it, and each new event is merged with its stored counterpart
 * before Store writes them together. The lookup may replace the Uid by a derived one, so later
 * steps have to use the Uid that it hands back. Notes such as the sender travel as private X-QX
 * lines in the Raw text of an event.
 */
#include "storage/calendar/calendar_app_storage.h"

#include <tuple>

#include "entity/event_text.h"
#include "entity/ical_component.h"
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"

namespace shared {
namespace {

using ical::Event;
using ical::EventPtr;

constexpr uint32_t kMayCreateEvents = 0x0A;  // either of these privileges
constexpr char kOrganizerLine[] = "X-QX-ORGANIZER";
constexpr char kSenderLine[] = "X-QX-SENDER";  // from whom it came, when that was not the organiser
constexpr char kBeforeLine[] = "X-QX-BEFORE";  // what the user had answered when the organiser changed it

std::function<void()>& CalendarChangedHook() {
  static std::function<void()> hook;
  return hook;
}

// Reads Raw, not the fields, and the first component alone. A Raw that cannot be parsed gives "",
// just as a missing line does.
std::string GetLine(const Event& event, const char* name) {
  const std::optional<std::vector<ical::Component>> components = ical::ParseComponents(event.Raw);
  return components && !components->empty() ? components->front().GetText(name) : "";
}

// A line that only this client knows; "" takes it out.
void SetLine(const char* name, const std::string& text, Event* event) {
  // Starts from ToICalString and not from Raw, so that fields changed just before, as in
  // ClearPeople, are in the text that becomes the new Raw.
  std::optional<std::vector<ical::Component>> components = ical::ParseComponents(event->ToICalString());
  if (!components || components->empty()) return;
  std::vector<ical::ContentLine> lines;
  if (!text.empty()) lines.push_back(ical::ContentLine::FromText(name, text));
  components->front().Replace(name, std::move(lines));
  event->Raw = components->front().Write();
}

// Without its people a meeting still has to know whose later mails may change it.
void ClearPeople(Event* event) {
  // Has to be read before Organizer is cleared. GetOrganizer later falls back on the private line.
  const std::string organizer = event->GetOrganizerEmail();
  event->Organizer.clear();
  event->attendees.clear();
  SetLine(kOrganizerLine, organizer, event);
}

void SetAnswer(const OwnAnswer& answer, Event* event) {
  for (ical::Attendee& attendee : event->attendees) {
    const bool is_own = platform::EqualsIgnoringCase(attendee.Email, answer.address);
    if (is_own && answer.status != ical::kNotInvited) attendee.Status = answer.status;
  }
}

std::string GetAddress(int64_t account) {
  std::string address;
  if (auto* const provider = storage::GetAccountConfigProvider(account)) provider->GetEmail(&address);
  return address;
}

std::string GetOrganizer(const Event& event) {
  const std::string email = event.GetOrganizerEmail();
  return email.empty() ? GetLine(event, kOrganizerLine) : email;
}

std::string GetSentBy(const Event& event) {
  std::string address = ical::ContentLine(event.Organizer).GetParameter("SENT-BY");
  if (platform::EqualsIgnoringCase(std::string_view(address).substr(0, 7), "mailto:")) address.erase(0, 7);
  return address;
}

bool SpeaksFor(const Event& event, const std::string& organizer, const MeetingSender& sender) {
  const std::string known = GetOrganizer(event);
  if (!sender) return known.empty() || organizer.empty() || platform::EqualsIgnoringCase(known, organizer);
  // The mail has to name the stored organiser, and the sender has to be that organiser, the one
  // who passed the invitation on, or the SENT-BY. Where a side names no organiser, its sender
  // stands in: a stored sender line b matches a mail from b without organiser.
  const std::string invited_by = GetLine(event, kSenderLine);
  const auto is_sender = [&](const std::string& address) {
    return !address.empty() && platform::EqualsIgnoringCase(address, *sender);
  };
  return platform::EqualsIgnoringCase(known.empty() ? invited_by : known, organizer.empty() ? *sender : organizer) &&
         (is_sender(known) || is_sender(invited_by) || is_sender(GetSentBy(event)));
}

// What the user chose for events of his own.
ical::Alarm MakeUsualAlarm(bool all_day) {
  // Counted from the midnight at which the day begins: 24 - 15 = 9 o'clock the day before.
  constexpr int64_t kNineOnTheDayBefore = -15 * 3600;
  const storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  int minutes = 10;
  if (config) JsonRead(config->GetCalendarSetting()).Get("EventStartTime", &minutes);
  return {.Timestamp = all_day ? kNineOnTheDayBefore : -int64_t{minutes} * 60};
}

// When, where and what it is, a line for each.
std::string Describe(Event event, int64_t recurrence_id) {
  if (recurrence_id != 0 && event.RecurrenceID == 0) {  // one of a series
    // Taken before DTStart moves, as the length follows from the old times. A series from 9 to 10
    // gives 3600 seconds, so its occurrence at T ends at T + 3600. The event is a copy; the stored
    // one stays as it is.
    const int64_t length = event.GetDurationSeconds();
    event.DTStart = recurrence_id;
    event.DTEnd = recurrence_id + length;
    event.Duration.clear();
    event.RRule.clear();
  }
  std::string text = FormatEventTime(event);
  for (std::string line : {event.Location, event.Summary}) {
    std::ranges::replace(line, '\n', ' ');
    text += "\n" + line;
  }
  return text;
}

// The stored event that a message is about: an occurrence with an event of its own, else the series. Null: neither.
EventPtr FindTarget(const std::vector<EventPtr>& stored, int64_t recurrence_id) {
  // An exact match wins, then a recurring event. For recurrence_id 0 the first stored event is the
  // fallback, so a meeting of which only single occurrences are stored is found, too. The result
  // can thus have another RecurrenceID than asked for, and SaveEvent compares it.
  EventPtr series = recurrence_id == 0 && !stored.empty() ? stored.front() : nullptr;
  for (const EventPtr& event : stored) {
    if (event->RecurrenceID == recurrence_id) return event;
    if (event->IsRecurring()) series = event;
  }
  return series;
}

// Not while the user has switched them off, or they wait for a server: the last one may have refused his login.
bool ShowsCalendars(int64_t account_id) {
  storage::AccountConfigProvider* const config = storage::GetAccountConfigProvider(account_id);
  std::shared_ptr<const entity::CalendarConfig> server;
  bool is_on = true;
  if (config) config->Get("EnableCalendar", &is_on);
  const bool waits = config && config->GetCalendarConfig(&server) && server->host.empty();
  return is_on && !waits;
}

bool RunInTransaction(const std::function<bool()>& work) {
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction(work);
}

}  // namespace

void SetCalendarChangedHook(std::function<void()> hook) {
  CalendarChangedHook() = std::move(hook);
}

void RunCalendarChangedHook() {
  if (CalendarChangedHook()) CalendarChangedHook()();
}

CalendarAppStorage::CalendarAppStorage(int64_t account_id)
    : account_id_(account_id), provider_(storage::GetCalendarProvider()) {}

int64_t CalendarAppStorage::GetDefaultCalendarId(int64_t account_id, storage::CalendarProvider* provider) {
  std::vector<ical::CalendarMetaPtr> calendars;
  provider->GetCalendars(storage::RowScope::kLive, &calendars);
  std::erase_if(calendars, [account_id](const ical::CalendarMetaPtr& each) {
    const bool is_own = each->AccountId == account_id && (each->Privileges & kMayCreateEvents);
    return !is_own && (each->AccountId != storage::kNoAccount || each->Privileges != storage::kLocalCalendar);
  });
  const bool are_own_shown = ShowsCalendars(account_id);
  // Tuples compare from the left, so an entry decides only between calendars equal in all before
  // it. If the account's calendars are not shown, a local one wins, but they still serve when
  // there is no other. The negated Id makes the lowest win: of 3 and 7, -3 is greater than -7.
  const auto best = std::ranges::max_element(calendars, {}, [=](const ical::CalendarMetaPtr& each) {
    const bool is_own = each->AccountId != storage::kNoAccount;
    return std::tuple(are_own_shown || !is_own, is_own, each->Visible, each->IsPrimary, -each->Id);
  });
  return best == calendars.end() ? 0 : (*best)->Id;
}

// The series first, then its changed occurrences, each once; of one meeting only.
std::vector<EventPtr> CalendarAppStorage::ReadMeeting(const std::string& text, bool only_requests) {
  ical::Calendar calendar;
  if (!calendar.Parse(text) || calendar.events.empty() || (only_requests && calendar.method != ical::kRequest))
    return {};
  std::vector<EventPtr> events = std::move(calendar.events);
  const std::string uid = events.front()->Uid;
  std::set<int64_t> occurrences;
  // The Uid is tested first: an event of another meeting must not enter its RecurrenceID into the
  // set, or it would push out an occurrence of this one. Of two with the same RecurrenceID the
  // earlier stays.
  std::erase_if(events, [&](const EventPtr& event) {
    return event->Uid != uid || !occurrences.insert(event->RecurrenceID).second;
  });
  // false sorts before true, so RecurrenceID 0 comes to the front, where Store and ReplaceSeries
  // look for the series.
  std::ranges::stable_sort(events, {}, [](const EventPtr& event) { return event->RecurrenceID != 0; });
  return events;
}

bool CalendarAppStorage::SaveEvent(const std::string& text, const MeetingSender& sender, bool only_requests,
                                   bool clear_attendees, bool remind, const OwnAnswer& answer) {
  std::vector<EventPtr> events = ReadMeeting(text, only_requests);
  if (!provider_ || events.empty()) return false;
  return RunInTransaction([&] {
    std::vector<EventPtr> stored;
    std::string uid = events.front()->Uid;
    const std::string organizer = events.front()->GetOrganizerEmail();
    if (!FindMeetingOf(organizer, sender, &uid, &stored)) return false;
    const bool is_organizer = !sender || platform::EqualsIgnoringCase(*sender, organizer);
    for (EventPtr& event : events) {
      event->Uid = uid;
      const EventPtr old = FindTarget(stored, event->RecurrenceID);
      const bool has_people = old && !old->Organizer.empty();
      // FindTarget may have given the series for an occurrence, hence the comparison. The sender
      // must be the same, too: what came from the organiser himself has no sender line, so a
      // forwarded copy does not count as known.
      const bool is_known =
          old && old->RecurrenceID == event->RecurrenceID &&
          platform::EqualsIgnoringCase(GetLine(*old, kSenderLine), is_organizer ? std::string() : *sender);
      // The stored list comes without attendees and alarms, so the event is read in full. If that
      // fails, nothing is written over it.
      const EventPtr known = is_known ? Copy(old->Id) : nullptr;
      if (is_known && !known) return false;
      // The mail may be older than what the server has told since, and what the user has noted. Some organisers give a
      // change no number.
      const bool says_nothing_new = known && answer.status != ical::kNotInvited && old->sequence >= event->sequence &&
                                    (has_people || old->DTStart == event->DTStart);
      if (says_nothing_new) {
        // ChangeMeeting sets such an event to tentative; the status of the mail replaces that.
        if (!has_people) known->Status = event->Status;
        event = known;
        event->SelfAttendeeStatus = ical::kNotInvited;  // no longer open
      } else if (known && !sender) {
        event->Raw = known->Raw;  // what the invitation does not say stays
        if (event->Description.empty()) event->Description = known->Description;
      }
      if (clear_attendees && !has_people && !says_nothing_new) ClearPeople(event.get());
      SetAnswer(answer, event.get());
      if (!is_organizer) SetLine(kSenderLine, *sender, event.get());
      // FindChanged compares this with the time of a message. Were it 0, a message with the same
      // number would look newer.
      if (event->TimeStamp == 0) event->TimeStamp = platform::NowSeconds();  // the same mail is no change
      // The note belongs to one version of the meeting. It is carried over only while the number
      // stays the same, which GetBefore asks for as well.
      if (old && old->sequence == event->sequence) {
        if (const std::string before = GetLine(*old, kBeforeLine); !before.empty()) {
          SetLine(kBeforeLine, before, event.get());
        }
      }
      if (remind && !old && event->alarms.empty()) event->alarms = {MakeUsualAlarm(event->AllDay)};
      if (remind && old && event->alarms.empty()) KeepAlarms(*old, event.get());
    }
    return Store(events, stored);
  });
}

// To be stored anew. Null: it cannot be read.
EventPtr CalendarAppStorage::Copy(int64_t stored) {
  const auto event = std::make_shared<Event>(Event{.Id = stored});
  if (!provider_->GetEvent(event.get())) return nullptr;
  event->Id = 0;
  event->HRef.clear();
  event->ETag.clear();
  return event;
}

// As the user has set them.
void CalendarAppStorage::KeepAlarms(const Event& stored, Event* event) {
  Event old{.Id = stored.Id};
  if (!provider_->GetEvent(&old)) return;
  event->alarms = std::move(old.alarms);
  for (ical::Alarm& alarm : event->alarms) {
    // Such an alarm has a fixed time and moves with the start: one at 8:00 for a meeting at 9:00
    // rings at 10:00 once the meeting is at 11:00. The others are offsets and need no change.
    if (alarm.TriggerType == ical::kAtTime) alarm.Timestamp += event->DTStart - old.DTStart;
  }
}

// In the place of what is there: a window may show it, the server has it, and the user may have chosen its calendar.
bool CalendarAppStorage::Store(const std::vector<EventPtr>& events, const std::vector<EventPtr>& stored) {
  const auto is_whole = [](const EventPtr& event) { return event->RecurrenceID == 0; };
  const auto old = std::ranges::find_if(stored, is_whole);
  const EventPtr& first = events.front();
  // Writing in place needs a stored event with RecurrenceID 0, and for a single occurrence one
  // that recurs. Otherwise all is removed and written anew; WithAccepted makes its copies first,
  // as ReplaceSeries deletes the rows they come from.
  if (old == stored.end() || (!is_whole(first) && !(*old)->IsRecurring()))
    return ReplaceSeries(WithAccepted(stored, events));
  int64_t series = (*old)->Id;
  if (is_whole(first)) {
    first->Id = series;
    first->CalendarId = (*old)->CalendarId;
    first->HRef = (*old)->HRef;
    first->ETag = (*old)->ETag;
    if (!provider_->SaveEvent(first.get(), true)) return false;
    for (const EventPtr& exception : stored) {
      if (is_whole(exception)) continue;
      // For a series of whole days the provider stores RecurrenceID as a multiple of 86400, which
      // has to become the start of that day before it is compared with an instance.
      const int64_t start = first->AllDay ? ical::GetDayStart(exception->RecurrenceID) : exception->RecurrenceID;
      // A window of one second asks for an instance that begins right at start. If the new series
      // no longer recurs, all its stored exceptions go.
      const bool is_left = first->IsRecurring() && GetInstances(*first, {start, start + 1}, {}).contains({start});
      if (!is_left && !provider_->DeleteEvent(exception->Id)) return false;
    }
  }
  return std::ranges::all_of(events, [&](const EventPtr& event) {
    if (is_whole(event)) return true;
    event->CalendarId = (*old)->CalendarId;
    event->OriginalID = series;
    // A date may be excluded with its time or as the bare day, the first 8 characters:
    // 20240105T090000Z or 20240105. Both forms go, or the series would still exclude an occurrence
    // that now has an event.
    for (const std::string& date :
         {ical::FormatUtc(event->RecurrenceID), ical::FormatUtc(event->RecurrenceID).substr(0, 8)}) {
      if (!provider_->RemoveExDate(series, date)) return false;
    }
    return provider_->SaveEvent(event.get(), true);
  });
}

// The changed occurrences that came, and were accepted, before their series.
std::vector<EventPtr> CalendarAppStorage::WithAccepted(const Events& stored, Events events) {
  const int32_t sequence = events.front()->sequence;
  if (!events.front()->IsRecurring()) return events;
  for (const EventPtr& one : stored) {
    const bool is_known = std::ranges::find(events, one->RecurrenceID, &Event::RecurrenceID) != events.end();
    // What the text itself brings wins over the stored one. With a series of number 2, a stored
    // occurrence of 1 is dropped and one of 2 is kept.
    if (is_known || one->sequence < sequence) continue;
    if (const EventPtr kept = Copy(one->Id)) events.push_back(kept);
  }
  return events;
}

bool CalendarAppStorage::ReplaceSeries(const std::vector<EventPtr>& events) {
  const int64_t calendar_id = GetDefaultCalendarId(account_id_, provider_);
  const auto remove = [this](const EventPtr& event) { return Remove(event->Uid, event->RecurrenceID); };
  // The calendar is looked for before anything is removed, so without one the stored events stay.
  if (calendar_id == 0 || !std::ranges::all_of(events, remove)) return false;
  for (const EventPtr& event : events) {
    event->CalendarId = calendar_id;
    // The series stands in front and has its Id only once SaveEvent has written it, so the order
    // of events matters here.
    if (event != events.front() && events.front()->IsRecurring()) event->OriginalID = events.front()->Id;
    if (!provider_->SaveEvent(event.get(), true)) {
      LOG(ERROR) << "Meeting. Failed insert event to calendar " << calendar_id;
      return false;
    }
  }
  return true;
}

bool CalendarAppStorage::RemoveEvent(const std::string& text, const MeetingSender& sender) {
  ical::Calendar calendar;
  if (!provider_ || !calendar.Parse(text) || calendar.events.empty()) return false;
  const Event& event = *calendar.events.front();
  return RunInTransaction([&] {
    std::vector<EventPtr> stored;
    std::string uid = event.Uid;
    return FindMeetingOf(event.GetOrganizerEmail(), sender, &uid, &stored) && Remove(uid, event.RecurrenceID);
  });
}

// Null: the calendar does not have it, has it newer, or it is somebody else's.
EventPtr CalendarAppStorage::FindChanged(const MeetingChange& change, const std::vector<EventPtr>& stored) {
  const EventPtr event = FindTarget(stored, change.recurrence_id);
  // Pairs compare the number first and the time only when the numbers are equal: stored (2, 500)
  // gives way to (3, 100) and (2, 501), but not to (2, 500), so the same message does not count
  // twice.
  const bool counts = event && !change.organizer.empty() &&
                      platform::EqualsIgnoringCase(GetOrganizer(*event), change.organizer) &&
                      std::pair(event->sequence, event->TimeStamp) < std::pair(change.sequence, change.time);
  return counts ? event : nullptr;
}

bool CalendarAppStorage::RemoveMeetings(const std::vector<MeetingChange>& changes, int* removed) {
  *removed = 0;
  int count = 0;
  // A copy, because FindMeetingOf may write the derived Uid into it. Its sender is a plain string,
  // so the optional is set even when it is empty: the user himself does not speak here.
  const auto apply = [&](MeetingChange change) {
    std::vector<EventPtr> stored;
    if (!FindMeetingOf(change.organizer, change.sender, &change.uid, &stored)) return false;
    // Nothing to do is no failure; false would end the loop before the changes that follow.
    if (!FindChanged(change, stored)) return true;
    ++count;
    return change.invitation.empty() ? Remove(change.uid, change.recurrence_id) : ChangeMeeting(change, stored);
  };
  if (!provider_ || !RunInTransaction([&] { return std::ranges::all_of(changes, apply); })) return false;
  *removed = count;
  return true;
}

// The user answers anew; until then it stands there, marked.
bool CalendarAppStorage::ChangeMeeting(const MeetingChange& change, const std::vector<EventPtr>& stored) {
  const std::vector<EventPtr> events = ReadMeeting(change.invitation, true);
  if (events.empty()) return true;
  for (const EventPtr& event : events) {
    event->Uid = change.uid;
    const EventPtr old = FindTarget(stored, event->RecurrenceID);
    if (!old) continue;
    const bool has_people = !old->Organizer.empty();
    if (!has_people) ClearPeople(event.get());
    // Carried over, or SpeaksFor would turn down the next mail of whoever passed the invitation
    // on.
    SetLine(kSenderLine, GetLine(*old, kSenderLine), event.get());
    // While an earlier change is unanswered, its note stays. If the user accepted 9:00 and the
    // meeting moves to 10:00 and then to 11:00, the note still says 9:00, not the 10:00 that he
    // had not accepted.
    const std::string unread = old->SelfAttendeeStatus == ical::kNeedsAction ? GetLine(*old, kBeforeLine) : "";
    SetLine(kBeforeLine, unread.empty() ? Describe(*old, event->RecurrenceID) : unread, event.get());
    event->SelfAttendeeStatus = ical::kNeedsAction;
    event->TimeStamp = std::max(event->TimeStamp, change.time);
    if (!has_people) event->Status = ical::kTentativeEvent;  // other programs show this
    KeepAlarms(*old, event.get());
  }
  return Store(events, stored);
}

std::string CalendarAppStorage::GetBefore(const Event& invitation, const std::string& sender) {
  std::vector<EventPtr> stored;
  std::string uid = invitation.Uid;
  if (!provider_ || !FindMeetingOf(invitation.GetOrganizerEmail(), sender, &uid, &stored)) return {};
  const EventPtr event = FindTarget(stored, invitation.RecurrenceID);
  return event && event->sequence == invitation.sequence ? GetLine(*event, kBeforeLine) : "";
}

// True when events are stored under the Uid of the invitation and the sender speaks for them. A
// Uid changed by FindMeetingOf means that these did not match, which HasFromAnother reports. With
// nothing stored both are false.
bool CalendarAppStorage::HasFrom(const Event& invitation, const std::string& sender) {
  std::vector<EventPtr> stored;
  std::string uid = invitation.Uid;
  return provider_ && FindMeetingOf(invitation.GetOrganizerEmail(), sender, &uid, &stored) && !stored.empty() &&
         uid == invitation.Uid;
}

bool CalendarAppStorage::HasFromAnother(const Event& invitation, const std::string& sender) {
  std::vector<EventPtr> stored;
  std::string uid = invitation.Uid;
  return provider_ && FindMeetingOf(invitation.GetOrganizerEmail(), sender, &uid, &stored) && uid != invitation.Uid;
}

std::string CalendarAppStorage::MakePresent(const std::string& invitation) {
  ical::Calendar calendar;
  if (!provider_ || !calendar.Parse(invitation) || calendar.events.empty()) return {};
  Event& sent = *calendar.events.front();
  std::vector<EventPtr> stored;
  std::string uid = sent.Uid;
  if (!FindMeetingOf(sent.GetOrganizerEmail(), std::nullopt, &uid, &stored)) return {};
  const auto now = std::ranges::find(stored, sent.RecurrenceID, &Event::RecurrenceID);
  if (now == stored.end()) return {};
  const Event& event = **now;
  std::tie(sent.Summary, sent.DTStart, sent.DTEnd, sent.Duration, sent.AllDay, sent.TimeZone, sent.Location) =
      std::tie(event.Summary, event.DTStart, event.DTEnd, event.Duration, event.AllDay, event.TimeZone, event.Location);
  // Has to follow the line that sets DTStart: the starts are then equal, and alarms with a fixed
  // time do not move.
  KeepAlarms(event, &sent);
  std::tie(sent.RRule, sent.ExRule, sent.RDate, sent.ExDate) =
      std::tie(event.RRule, event.ExRule, event.RDate, event.ExDate);
  sent.sequence = std::max(sent.sequence, event.sequence);
  return calendar.ToICalString();
}

std::string CalendarAppStorage::GetCalendarName(const Event& invitation, const std::string& sender) {
  std::vector<EventPtr> stored;
  std::string uid = invitation.Uid;
  if (!provider_ || !FindMeetingOf(invitation.GetOrganizerEmail(), sender, &uid, &stored) || stored.empty()) return {};
  std::vector<ical::CalendarMetaPtr> calendars;
  provider_->GetCalendars(storage::RowScope::kLive, &calendars);
  const auto found = std::ranges::find(calendars, stored.front()->CalendarId, &ical::CalendarMeta::Id);
  return found == calendars.end() ? "" : (*found)->DisplayName;
}

// Meetings of an account without a calendar of its own are in those that belong to no account. But phones have one
// calendar for the invitations of all accounts.
std::vector<int64_t> CalendarAppStorage::FindAccounts(const std::string& uid) {
  const std::vector<int64_t> usual = {account_id_, storage::kNoAccount};
  std::vector<ical::CalendarMetaPtr> calendars;
  const auto has_meeting = [&](int64_t account) {
    Events found;
    return provider_->GetEventsByUid(account, uid, &found) && !found.empty();
  };
  if (std::ranges::any_of(usual, has_meeting)) return usual;
  provider_->GetCalendars(storage::RowScope::kLive, &calendars);
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    if (HasForThisAccount(calendar->AccountId, uid)) return {calendar->AccountId};
  }
  return usual;
}

// Not its own meeting, nor one to which that account was invited, too: then each has its own answer.
bool CalendarAppStorage::HasForThisAccount(int64_t other, const std::string& uid) {
  Events found;
  if (!provider_->GetEventsByUid(other, uid, &found) || found.empty()) return false;
  Event event{.Id = found.front()->Id};
  const std::string address = GetAddress(other);
  // Attendees come with the full event only, so it is read first. This account must be invited,
  // the other neither invited nor the organiser. Without an address for the other that cannot be
  // told, and the answer is no.
  return provider_->GetEvent(&event) && event.GetAttendeeStatus(GetAddress(account_id_)) != ical::kNotInvited &&
         !address.empty() && event.GetAttendeeStatus(address) == ical::kNotInvited &&
         !platform::EqualsIgnoringCase(event.GetOrganizerEmail(), address);
}

bool CalendarAppStorage::FindMeeting(const std::string& uid, Events* events) {
  events->clear();
  return std::ranges::all_of(FindAccounts(uid), [&](int64_t account) {
    Events found;
    if (!provider_->GetEventsByUid(account, uid, &found)) return false;
    events->insert(events->end(), found.begin(), found.end());
    return true;
  });
}

// The meeting of a stranger gets a Uid of its own here.
bool CalendarAppStorage::FindMeetingOf(const std::string& organizer, const MeetingSender& sender, std::string* uid,
                                       Events* events) {
  if (!FindMeeting(*uid, events)) return false;
  if (!events->empty() && SpeaksFor(*events->front(), organizer, sender)) return true;
  // Uid m1 with organiser A and sender B gives m1-a-b; from A himself it gives m1-a. Small
  // letters, so that another spelling of an address in a later mail leads to the same Uid.
  std::string own = *uid + "-" + platform::ToLowerAscii(organizer);
  if (sender && !platform::EqualsIgnoringCase(*sender, organizer)) own += "-" + platform::ToLowerAscii(*sender);
  Events others;
  if (!FindMeeting(own, &others)) return false;
  // Nothing is stored under either Uid, so a new meeting takes the plain one.
  if (events->empty() && others.empty()) return true;
  *uid = std::move(own);
  *events = std::move(others);
  return true;
}

bool CalendarAppStorage::Remove(const std::string& uid, int64_t recurrence_id) {
  if (recurrence_id == 0) {
    return std::ranges::all_of(FindAccounts(uid),
                               [&](int64_t account) { return provider_->RemoveEventsByUid(account, uid); });
  }
  std::vector<EventPtr> stored;
  if (!FindMeeting(uid, &stored)) return false;
  const EventPtr event = FindTarget(stored, recurrence_id);
  // No target means that it is gone already, which is success. If the occurrence has no event of
  // its own, the Id is that of the series.
  return !event || DeleteEventInstance(event->Id, 1, recurrence_id);
}

}  // namespace shared
