/*
 * Reads the calendar parts of mails and carries what they say into stored replies, updates of
 * meetings and the user's calendars. For received mails, SaveCalendarHelper first gathers the news
 * of a batch, then stores updates and replies in one transaction, and only then passes the changes
 * on to the calendars. For the user's own answers, ApplyMeetingAnswerToCalendar changes the
 * calendar first and notes the answer afterwards. Both ways file their notes under GetMeetingKey,
 * which keeps the words of others apart from those of the organiser.
 */
#include "storage/calendar/meeting_mails.h"

#include <algorithm>

#include "entity/forged_mail.h"
#include "entity/ical_event_text.h"
#include "entity/reading_number.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "platform/system/crash_mark.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_text.h"

namespace shared {
namespace {

// Without a part the text is empty, which callers take for a mail that has no meeting.
std::string GetCalendarText(const entity::MailContentPtr& part) {
  std::string text, charset;
  if (part) storage::ConvertContentToText({part}, &text, &charset);
  return text;
}

// What the mails of one batch say.
struct MeetingNews {
  // The first two go to the database of the account, the changes to the calendars.
  std::vector<storage::MeetingStat> updates;
  std::vector<storage::CalendarReply> replies;
  std::vector<MeetingChange> changes;
};

// What a service says for the organiser counts as his own words once the user has accepted its invitation. Words of
// others are only about what they have sent themselves.
void AddUpdate(const entity::MailMeta& mail, const ical::Event& event, int32_t method, const std::string& text,
               CalendarAppStorage* calendars, MeetingNews* news) {
  // Without both there is nobody to whom the words could be attributed.
  const std::string organizer = event.GetOrganizerEmail(), &sender = mail.Froms.mail;
  if (organizer.empty() || sender.empty()) return;
  // OrigDate is in milliseconds, the times of events are in seconds. A mail without a date counts
  // as sent now.
  const int64_t mail_time = mail.OrigDate != 0 ? mail.OrigDate / 1000 : platform::NowSeconds();
  // An empty speaker gives the key of the organiser himself; with a sender the update gets a key
  // of its own and cannot displace what the organiser said. A series has no single end, so its
  // EndTime is 0.
  news->updates.push_back(
      {.CalUid = GetMeetingKey(event, calendars->HasFrom(event, sender) ? "" : sender),
       .MailTime = event.last_modified != 0 ? event.last_modified : mail_time,
       .MeetingStatus = method == ical::kCancel ? storage::kMeetingCancelled : storage::kMeetingChanged,
       .CorrespondSequence = event.sequence,
       .EndTime = event.IsRecurring() ? 0 : event.GetEndTime()});
  // A cancellation carries no text, as there is nothing to put in place of the meeting.
  news->changes.push_back({.uid = event.Uid,
                           .organizer = organizer,
                           .sender = sender,
                           .sequence = event.sequence,
                           .time = event.TimeStamp != 0 ? event.TimeStamp : mail_time,
                           .recurrence_id = event.RecurrenceID,
                           .invitation = method == ical::kCancel ? "" : text});
}

// Who hears the answer is the one who has asked.
std::string GetAsker(const ical::Event& event, const entity::MailMeta& reply) {
  // The result is the speaker for GetMeetingKey: empty if the organiser is among the recipients or
  // nobody is named, else the first recipient, who must have passed the invitation on.
  const auto is_organizer = [organizer = event.GetOrganizerEmail()](const entity::MailAddress& hearer) {
    return platform::EqualsIgnoringCase(hearer.mail, organizer);
  };
  return reply.Tos.empty() || std::ranges::any_of(reply.Tos, is_organizer) ? "" : reply.Tos.begin()->mail;
}

// An answer names one guest, as he was invited, from whichever address he writes. Some programs name all of them.
std::string GetReplier(const ical::Event& event, const std::string& sender) {
  // With one attendee that one is meant, even if the mail came from another address. With none or
  // several only the sender can tell whose answer it is.
  return event.attendees.size() == 1 ? event.attendees.front().Email : sender;
}

void AddNews(const entity::Mail& mail, CalendarAppStorage* calendars, MeetingNews* news) {
  ical::Calendar calendar;
  std::string text;
  if (!ReadMeeting(mail.GetCalendarContent(), &calendar, &text)) return;
  // ReadMeeting succeeds only with at least one event, so front() is there. An event without Uid
  // has no key and is left out.
  const ical::Event& event = *calendar.events.front();
  if (event.Uid.empty()) return;
  if (calendar.method == ical::kReply) {
    const std::string& sender = mail.meta->Froms.mail;
    const std::string replier = GetReplier(event, sender);
    const bool for_himself = platform::EqualsIgnoringCase(replier, sender);
    // If the named guest is not the sender, the answer is filed under the sender as speaker. So an
    // answer that somebody gives in the name of another stays apart from the guest's own.
    news->replies.push_back(
        {.ReplyTime = mail.meta->OrigDate != 0 ? mail.meta->OrigDate / 1000 : platform::NowSeconds(),
         .Status = event.GetAttendeeStatus(replier),
         .Uid = GetMeetingKey(event, for_himself ? GetAsker(event, *mail.meta) : sender),
         .Sequence = event.sequence,
         .Replyer = replier});
  } else if (calendar.method == ical::kCancel || (calendar.method == ical::kRequest && event.sequence > 0)) {
    // A request with sequence 0 is a first invitation and changes nothing yet; only later ones and
    // cancellations are news.
    AddUpdate(*mail.meta, event, calendar.method, text, calendars, news);
  }
}

// Their servers keep the attendees themselves.
bool ServerKeepsAttendees(const std::string& address) {
  // Without an @, find gives npos, and npos + 1 is 0: the whole text is then taken as the domain.
  const std::string domain = address.substr(address.find('@') + 1);
  return IsGmailDomain(domain) || IsBrellinCorpDomain(domain) || IsBrellinCorpMesgDomain(domain);
}

// Of an answer, whose kind is that of GetMeetingSubjectPrefix.
int32_t GetAttendeeStatus(int type, int kind) {
  constexpr ical::AttendeeStatus kStatus[] = {ical::kAccepted, ical::kDeclined, ical::kTentative};
  // Kind 1 is accepted, 2 declined, 3 tentative. Anything else, and each mail that is not a reply,
  // gives kNotInvited, which callers here read as "no answer".
  return type == ical::kReply && kind >= 1 && kind <= 3 ? kStatus[kind - 1] : ical::kNotInvited;
}

// The invitation's card asks for it: the mail itself never changes. What a mail of the user says later, sent here or
// elsewhere, is noted in the same way.
bool NoteAnswer(int64_t account_id, const std::string& address, const MeetingSender& sender, const std::string& text,
                int type, int32_t status) {
  // An answer is noted as a reply, a cancellation or a change of the user's own meeting as an
  // update; whatever else there is needs no note and counts as done.
  storage::AccountStorage* const storage = storage::GetAccountStorage(account_id);
  ical::Calendar calendar;
  if (!storage || !calendar.Parse(text) || calendar.events.empty()) return false;
  const ical::Event& event = *calendar.events.front();
  storage::CalendarReplyProvider* const provider = storage->calendar_reply_provider();
  const int64_t now = platform::NowSeconds();
  if (status != ical::kNotInvited) {
    std::vector<storage::CalendarReply> replies;
    provider->GetReplies(GetReplyKey(event), event.sequence, &replies);
    const auto last = std::ranges::find(replies, address, &storage::CalendarReply::Replyer);
    // He may change his mind within the same second.
    return provider->AddReplyIfAbsent({.ReplyTime = last == replies.end() ? now : std::max(now, last->ReplyTime + 1),
                                       .Status = status,
                                       .Uid = GetMeetingKey(event, sender.value_or("")),
                                       .Sequence = event.sequence,
                                       .Replyer = address});
  }
  // Only the organiser can change a meeting, so the request must come from the address that the
  // event names as such.
  const bool changes =
      type == ical::kRequest && event.sequence > 0 && platform::EqualsIgnoringCase(event.GetOrganizerEmail(), address);
  bool stored = false;
  // A cancellation is noted one sequence higher than the event it ends, 2 as 3, while a change
  // keeps its own. The key has no speaker, as these are words of the organiser.
  return (type != ical::kCancel && !changes) ||
         provider->SaveUpdateIfNewer({.CalUid = GetMeetingKey(event),
                                      .MailTime = now,
                                      .MeetingStatus = changes ? storage::kMeetingChanged : storage::kMeetingCancelled,
                                      .CorrespondSequence = event.sequence + !changes,
                                      .EndTime = event.IsRecurring() ? 0 : event.GetEndTime()},
                                     &stored);
}

}  // namespace

bool ReadMeeting(const entity::MailContentPtr& part, ical::Calendar* calendar, std::string* text) {
  // A part whose number is already suspect is not read at all. The mark lives until the function
  // returns, so it spans both the conversion and the parsing. `text` may be null and is set only
  // on success.
  const uint64_t number = part ? entity::GetReadingNumber({part}) : 0;
  if (platform::CrashMark::IsSuspect(number)) return false;
  const platform::CrashMark mark(number);
  std::string read = GetCalendarText(part);
  if (!calendar->Parse(read) || calendar->events.empty()) return false;
  if (text) *text = std::move(read);
  return true;
}

std::string GetReplyKey(const ical::Event& event) {
  // One occurrence of a series has answers of its own: its start in UTC follows the Uid behind a
  // tab. The whole event has the Uid alone.
  return event.RecurrenceID == 0 ? event.Uid : event.Uid + "\t" + ical::FormatUtc(event.RecurrenceID);
}

// The key is the reply key and the organiser, with a line break between them, and a third part
// only for a speaker other than the organiser. Addresses are put in lower case, so that different
// spellings meet in one key.
std::string GetMeetingKey(const ical::Event& event, const std::string& sender) {
  const std::string organizer = platform::ToLowerAscii(event.GetOrganizerEmail());
  const std::string speaker = platform::ToLowerAscii(sender), key = GetReplyKey(event) + "\n" + organizer;
  return speaker.empty() || speaker == organizer ? key : key + "\n" + speaker;
}

bool SaveCalendarHelper(const std::vector<entity::MailPtr>& mails, int64_t account_id) {
  storage::AccountStorage* storage = storage::GetAccountStorage(account_id);
  storage::CalendarReplyProvider* provider = storage ? storage->calendar_reply_provider() : nullptr;
  if (!provider) return false;
  CalendarAppStorage calendars(account_id);
  MeetingNews news;
  for (const entity::MailPtr& mail : mails) {
    // Forged mails are passed over here, so nothing they say reaches the database or the
    // calendars.
    if (mail && mail->meta && !entity::IsForged(*mail)) AddNews(*mail, &calendars, &news);
  }
  // Changes need no check: AddUpdate adds one only together with an update.
  if (news.updates.empty() && news.replies.empty()) return true;
  const bool saved = storage->ExecuteInTransaction([&] {
    bool stored = false;
    // all_of stops at the first failure, and the transaction then gets false.
    return std::ranges::all_of(news.updates,
                               [&](const auto& update) { return provider->SaveUpdateIfNewer(update, &stored); }) &&
           std::ranges::all_of(news.replies, [&](const auto& reply) { return provider->AddReplyIfAbsent(reply); });
  });
  if (!saved || news.changes.empty()) return saved;
  int removed = 0;
  // Runs after the transaction. If it fails, the updates and replies are already stored, but the
  // caller still gets false.
  if (!calendars.RemoveMeetings(news.changes, &removed)) return false;
  if (removed > 0) PostTaskToMain(RunCalendarChangedHook);
  return true;
}

bool TrustMeetingMail(const entity::MailKey& key) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
  const std::shared_ptr<entity::Mail> mail = storage ? storage::LoadFullMail(storage, key.mail_id) : nullptr;
  if (!mail) return false;
  // Must come first, because SaveCalendarHelper passes over mails that are marked as forged.
  entity::SetForged(false, mail.get());
  return storage->content_provider()->Insert({mail->GetCalendarContent()}) &&
         SaveCalendarHelper({mail}, key.account_id);
}

bool ApplyMeetingAnswerToCalendar(int64_t account_id, const std::string& address, const MeetingSender& sender,
                                  const entity::MailContentPtr& part, int type, int kind, bool only_requests) {
  const std::string text = GetCalendarText(part);
  if (text.empty()) return false;
  CalendarAppStorage calendars(account_id);
  const int32_t status = GetAttendeeStatus(type, kind);
  // A request, a yes or a maybe keeps the event in the calendar; a refusal or a cancellation takes
  // it out.
  const bool takes_part = type == ical::kRequest || status == ical::kAccepted || status == ical::kTentative;
  const bool applied = takes_part ? calendars.SaveEvent(text, sender, only_requests, !ServerKeepsAttendees(address),
                                                        type == ical::kReply, {address, status})
                                  : calendars.RemoveEvent(text, sender);
  // The note is made only when the calendar has changed, so the card does not show an answer that
  // was not carried out.
  return applied && NoteAnswer(account_id, address, sender, text, type, status);
}

std::shared_ptr<entity::Mail> LoadAnsweredInvitation(const entity::Mail& mail, const std::vector<std::string>& own) {
  const int64_t account = mail.meta->account_id;
  const auto is_sender = [&](const std::string& address) {
    return platform::EqualsIgnoringCase(address, mail.meta->Froms.mail);
  };
  ical::Calendar calendar;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  // The checks that need no parsing come first. Only a reply sent from one of the user's own
  // addresses goes on; `mail.meta` must be there.
  if (!provider || std::ranges::none_of(own, is_sender) || !ReadMeeting(mail.GetCalendarContent(), &calendar) ||
      calendar.method != ical::kReply) {
    return nullptr;
  }
  // Several mails may have the same message id, and some may no longer load. The first that does
  // is taken, in the order of InReplyTos.
  for (const std::string& message_id : mail.meta->InReplyTos) {
    std::vector<int64_t> ids;
    provider->GetMailIdsByMessageId(message_id, &ids);
    for (const int64_t id : ids) {
      if (auto invitation = storage::LoadFullMail(account, id)) return invitation;
    }
  }
  return nullptr;
}

bool IsOfStranger(int64_t account_id, const entity::Mail& invitation) {
  ical::Calendar calendar;
  // The order matters: meta is tested before its sender is used, and front() needs the event that
  // ReadMeeting has found. What cannot be read gives false.
  return invitation.meta && ReadMeeting(invitation.GetCalendarContent(), &calendar) &&
         CalendarAppStorage(account_id).HasFromAnother(*calendar.events.front(), invitation.meta->Froms.mail);
}

void CountMeetingReplies(const std::vector<storage::CalendarReply>& replies, int* accepted, int* declined,
                         int* tentative) {
  *accepted = *declined = *tentative = 0;
  // Of each person only the first reply in the list counts, whatever the case of the address, so
  // the caller's order decides. If one person's refusal stands before his acceptance, he is one
  // declined and no accepted. A reply with another status uses up the person's turn without being
  // counted.
  std::set<std::string> people;
  for (const storage::CalendarReply& reply : replies) {
    if (!people.insert(platform::ToLowerAscii(reply.Replyer)).second) continue;
    *accepted += reply.Status == ical::kAccepted;
    *declined += reply.Status == ical::kDeclined;
    *tentative += reply.Status == ical::kTentative;
  }
}

}  // namespace shared
