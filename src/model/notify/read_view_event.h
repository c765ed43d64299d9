#pragma once

namespace notify {

// What MailReadViewNotification tells of a mail.
enum ReadViewEvent : int { kMeetingEvent = 1, kReadReceiptEvent = 2, kRecallEvent = 3 };

}  // namespace notify
