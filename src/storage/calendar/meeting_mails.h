#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "storage/mail/calendar_reply_provider.h"

// What mails say of meetings. QX_DB.
namespace shared {

// Notes updates, cancellations and answers of mails that were just stored. A meeting that its organiser has changed or
// cancelled goes from the calendar: the user answers anew.
bool SaveCalendarHelper(const std::vector<entity::MailPtr>& mails, int64_t account_id);

// The user's answer to an invitation, whose iCalendar body is `part`; `address` is his own. type and kind as in
// GetMeetingSubjectPrefix.
bool ApplyMeetingAnswerToCalendar(int64_t account_id, const std::string& address, const entity::MailContentPtr& part,
                                  int type, int kind, bool only_requests);

// Of each person the first answer counts.
void CountMeetingReplies(const std::vector<storage::CalendarReply>& replies, int* accepted, int* declined,
                         int* tentative);

}  // namespace shared
