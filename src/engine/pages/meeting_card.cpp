/*
 * Builds the JSON card for the meeting in a mail from three sources: the calendar part of the
 * mail, the replies stored for it, and the updates and earlier values on record. LoadMeetingCard
 * reads the mail first and gives "" when it finds no meeting; the helpers then work out single
 * values. Meetings are looked up by keys, made of the event alone or of the event with a sender,
 * and the set of keys let in decides whose answers count.
 */
#include "engine/pages/meeting_card.h"

#include "entity/event_text.h"
#include "entity/forged_mail.h"
#include "entity/ical_event_text.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "shared/text.h"
#include "shared/visible_text.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"

namespace qx {
namespace {

using shared::Json;

enum Status { kNotInvited = 0, kOpen = 1, kAccepted = 2, kDeclined = 3, kTentative = 4 };  // as the page knows them

// 0 to 4 stay as they are; a higher number, unknown to the page, counts as not yet answered: 7
// gives min(7, 1) = 1.
int GetStatus(int32_t attendee_status) {
  return attendee_status == 0 || attendee_status > kTentative ? std::min<int>(attendee_status, kOpen) : attendee_status;
}

const char* GetMethodName(int32_t method) {
  constexpr const char* kNames[] = {"other", "request", "reply", "cancel"};
  return kNames[method >= 0 && method < 4 ? method : 0];
}

Json MakePerson(const ical::Attendee& person) {
  Json json = Json::MakeObject();
  const std::string name = shared::KeepVisibleLine(person.Name);
  // A name that is itself some other address would mislead about who this is, so the real address
  // stands in for it.
  json.Set("name", shared::NamesOtherAddress(name, person.Email) ? person.Email : name);
  json.Set("email", person.Email);
  return json;
}

// An empty address matches nobody, so a meeting without an organiser does not pass as the user's
// own.
bool Contains(const std::vector<std::string>& addresses, const std::string& address) {
  return !address.empty() &&
         std::ranges::any_of(addresses, [&](const auto& one) { return platform::EqualsIgnoringCase(one, address); });
}

// What the user has answered since; before that, what the invitation says of him. keys: of answers to this meeting.
int GetOwnStatus(const std::vector<storage::CalendarReply>& replies, const std::set<std::string>& keys,
                 const ical::Event& event, const std::vector<std::string>& addresses) {
  // The first match wins, so the order in which the provider lists the replies matters.
  const auto answer = std::ranges::find_if(replies, [&](const storage::CalendarReply& reply) {
    return Contains(addresses, reply.Replyer) && keys.contains(reply.Uid);
  });
  if (answer != replies.end()) return GetStatus(answer->Status);
  int32_t status = 0;
  // The strongest status among the user's addresses counts: 1 for one and 3 for another gives 3.
  // If none is a guest, 0 stays.
  for (const std::string& address : addresses) status = std::max(status, event.GetAttendeeStatus(address));
  return GetStatus(status);
}

// A guest's own word counts before what others say for him, and those can speak for no one else.
Json MakeReplies(std::vector<storage::CalendarReply> replies, const std::set<std::string>& keys,
                 const ical::Event& event) {
  // Replies under our keys move to the front in their old order; for_others is the rest, of which
  // only those by a listed guest are kept.
  const auto for_others = std::ranges::stable_partition(
      replies, [&](const storage::CalendarReply& reply) { return keys.contains(reply.Uid); });
  const auto strange = std::ranges::remove_if(for_others, [&](const storage::CalendarReply& reply) {
    return std::ranges::none_of(event.attendees, [&](const ical::Attendee& guest) {
      return platform::EqualsIgnoringCase(guest.Email, reply.Replyer);
    });
  });
  // remove_if has moved the strangers to the very end, so one erase drops them.
  replies.erase(strange.begin(), replies.end());
  int accepted = 0, declined = 0, tentative = 0;
  shared::CountMeetingReplies(replies, &accepted, &declined, &tentative);
  Json json = Json::MakeObject();
  json.Set("accepted", accepted);
  json.Set("declined", declined);
  json.Set("tentative", tentative);
  return json;
}

// storage::MeetingUpdate or 0, by the organiser or whoever has sent this. One occurrence also goes with its
// series.
int GetUpdate(storage::CalendarReplyProvider* provider, ical::Event event, const std::string& sender,
              bool is_invitation) {
  // First the occurrence, then once more with RecurrenceID 0 for the series. event is a copy, so
  // the caller's stays whole.
  for (;; event.RecurrenceID = 0) {
    for (const std::string& key : {shared::GetMeetingKey(event), shared::GetMeetingKey(event, sender)}) {
      storage::MeetingStat update;
      if (!provider->GetUpdate(key, &update)) continue;
      // Many services do not count their cancellations.
      const bool is_over = is_invitation && update.MeetingStatus == storage::kMeetingCancelled &&
                           update.CorrespondSequence == event.sequence && update.MailTime > event.TimeStamp;
      // Otherwise the stored update needs a higher sequence: 2 on record against 1 here counts, 2
      // against 2 only as a cancellation later than this invitation.
      if (is_over || update.CorrespondSequence > event.sequence) return update.MeetingStatus;
    }
    if (event.RecurrenceID == 0) return 0;
  }
}

// What the organiser has changed since the user's answer: the values of before.
Json MakeBefore(int64_t account, const ical::Event& event, const std::string& sender) {
  Json json = Json::MakeObject();
  const std::string text = shared::CalendarAppStorage(account).GetBefore(event, sender);
  if (text.empty()) return json;
  const std::vector<std::string_view> lines = shared::SplitAndTrim(text, '\n');
  std::pair<const char*, std::string> now[] = {
      {"time", shared::FormatEventTime(event)}, {"location", event.Location}, {"subject", event.Summary}};
  // Lines are matched by position, so this table must keep the order of the saved text: time,
  // location, subject.
  for (size_t i = 0; i < std::size(now) && i < lines.size(); ++i) {
    auto& [name, value] = now[i];
    // A saved value takes one line, so "Room 1\nFloor 2" must become "Room 1 Floor 2" or it would
    // look changed.
    std::ranges::replace(value, '\n', ' ');
    if (lines[i] != shared::TrimAscii(value)) json.Set(name, std::string(lines[i]));
  }
  return json;
}

}  // namespace

std::string LoadMeetingCard(int64_t account, int64_t mail_id, const std::vector<std::string>& own_addresses,
                            bool half_days) {
  storage::AccountStorage* storage = storage::GetAccountStorage(account);
  const std::shared_ptr<entity::Mail> mail = storage ? storage::LoadFullMail(storage, mail_id) : nullptr;
  ical::Calendar calendar;
  // A mail implies that storage was found, so it is not checked again below. front() needs an
  // event and may run only after ReadMeeting has succeeded.
  if (!mail || !shared::ReadMeeting(mail->GetCalendarContent(), &calendar)) return {};
  const ical::Event& event = *calendar.events.front();
  const ical::Attendee organizer = ical::ReadAttendee(ical::ContentLine(event.Organizer));
  Json attendees = Json::MakeArray();
  for (const ical::Attendee& attendee : event.attendees) {
    Json person = MakePerson(attendee);
    person.Set("status", GetStatus(attendee.Status));
    attendees.Add(std::move(person));
  }
  std::vector<storage::CalendarReply> replies;
  const std::string& sender = mail->meta->Froms.mail;
  storage::CalendarReplyProvider* const provider = storage->calendar_reply_provider();
  provider->GetReplies(shared::GetReplyKey(event), event.sequence, &replies);
  Json json = Json::MakeObject();
  json.Set("method", GetMethodName(calendar.method));
  json.Set("uid", event.Uid);
  json.Set("subject", shared::KeepVisibleLine(event.Summary));
  json.Set("time", shared::FormatEventTime(event));
  if (half_days) json.Set("halfDays", true);
  json.Set("startDate", event.DTStart);
  json.Set("endDate", event.GetEndTime());
  json.Set("allDay", event.AllDay);
  json.Set("repeats", event.IsRecurring());
  json.Set("location", shared::KeepVisibleLine(event.Location));
  json.Set("description", event.Description);
  json.Set("organizer", MakePerson(organizer));
  json.Set("isOrganizer", Contains(own_addresses, organizer.Email));
  // With no organiser named, the sender counts as him.
  const bool by_organizer = organizer.Email.empty() || platform::EqualsIgnoringCase(organizer.Email, sender);
  storage::MeetingStat cancelled;
  const bool is_cancelled = provider->GetUpdate(shared::GetMeetingKey(event), &cancelled) &&
                            cancelled.MeetingStatus == storage::kMeetingCancelled &&
                            cancelled.CorrespondSequence >= event.sequence;
  // A reply or cancellation from somebody else counts as the organiser's once his meeting is on
  // record as cancelled with at least this sequence.
  json.Set("byOrganizer", by_organizer || (calendar.method != ical::kRequest && is_cancelled));  // or for him
  const bool is_own = Contains(own_addresses, sender);
  // Looked up only for requests from someone who is neither the organiser nor the user.
  const bool is_another = calendar.method == ical::kRequest && !by_organizer && !is_own &&
                          shared::CalendarAppStorage(account).HasFromAnother(event, sender);
  if (is_another) json.Set("another", true);
  // A request with sequence 0 brings a new meeting. The others change or answer one that the user
  // may know already, so there a forged sender is worth a warning.
  const bool speaks_of_known = calendar.method == ical::kReply || calendar.method == ical::kCancel ||
                               (calendar.method == ical::kRequest && event.sequence > 0);
  if (speaks_of_known && entity::IsForged(*mail)) json.Set("forged", true);
  // These keys decide which answers are to this meeting. Beside another's invitation the plain key
  // is left out, or answers to the organiser's own meeting would count here.
  std::set<std::string> keys = {shared::GetReplyKey(event), shared::GetMeetingKey(event, sender)};
  if (!is_another) keys.insert(shared::GetMeetingKey(event));  // by which other programs answer
  for (const std::string& address : own_addresses) keys.insert(shared::GetMeetingKey(event, address));
  json.Set("attendees", std::move(attendees));
  json.Set("status", GetOwnStatus(replies, keys, event, own_addresses));
  // MakeReplies reorders and drops replies in a copy of its own.
  json.Set("replies", MakeReplies(replies, keys, event));
  json.Set("update", GetUpdate(provider, event, sender, calendar.method == ical::kRequest));
  json.Set("before", MakeBefore(account, event, sender));
  json.Set("calendar", shared::CalendarAppStorage(account).GetCalendarName(event, sender));
  // A series never counts as expired, even when its first occurrence is over.
  json.Set("expired", !event.IsRecurring() && event.GetEndTime() < platform::NowSeconds());
  return shared::JsonWrite(json);
}

}  // namespace qx
