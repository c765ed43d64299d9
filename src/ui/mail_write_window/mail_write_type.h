#pragma once

namespace ui {

// Why a mail is written. The numbers travel to the page and in window ids.
enum class MailWriteType : int {
  New = 0,
  Reply,
  ReplyAll,
  Forward,
  Edit,          // a stored mail that was not sent: a draft, or what stands in the outbox
  ReEdit,        // a sent mail, written again as a new one
  MeetingChange  // of an invitation; the read page hears whether it was sent
};

}  // namespace ui
