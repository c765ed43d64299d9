#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/ical.h"
#include "entity/mail.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/mail/calendar_reply_provider.h"

// What mails say of meetings. QX_DB.
namespace shared {

// `part` is what a mail says of a meeting, text the same in UTF-8. False: nothing, or reading it has ended the client.
bool ReadMeeting(const entity::MailContentPtr& part, ical::Calendar* calendar, std::string* text = nullptr);

// The user's meeting, or one occurrence of it. GetReplies finds all answers to it.
std::string GetReplyKey(const ical::Event& event);
// Under which answers and updates are noted: whoever knows a meeting can send one of that name, name its organiser, or
// answer for the user, too. sender: who speaks of it, "" for the organiser.
std::string GetMeetingKey(const ical::Event& event, const std::string& sender = "");

// Notes updates, cancellations and answers of mails that were just stored. A meeting that its organiser has cancelled
// goes from the calendar; one that he has changed has its new time there, and waits for the user's answer. Whom the
// user's server does not take for the sender changes nothing.
bool SaveCalendarHelper(const std::vector<entity::MailPtr>& mails, int64_t account_id);
// The user says that such a mail is genuine: it does now what it would have done.
bool TrustMeetingMail(const entity::MailKey& mail);

// The user's answer to an invitation of `sender`, whose iCalendar body is `part`; `address` is his own. type and kind
// as in GetMeetingSubjectPrefix.
bool ApplyMeetingAnswerToCalendar(int64_t account_id, const std::string& address, const MeetingSender& sender,
                                  const entity::MailContentPtr& part, int type, int kind, bool only_requests);

// The invitation that `mail` answers for the user, whose addresses are `own`. Null: it is no such answer, or the
// invitation is gone.
std::shared_ptr<entity::Mail> LoadAnsweredInvitation(const entity::Mail& mail, const std::vector<std::string>& own);

// It names a meeting that the calendar has from somebody else, for whom its sender does not speak.
bool IsOfStranger(int64_t account_id, const entity::Mail& invitation);

// Of each person the first answer counts.
void CountMeetingReplies(const std::vector<storage::CalendarReply>& replies, int* accepted, int* declined,
                         int* tentative);

}  // namespace shared
