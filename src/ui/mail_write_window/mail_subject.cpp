/*
 * Builds the subject of an answer, a forwarded mail or a changed meeting, and tells whether a
 * subject calls for an English prefix. Old prefixes are first stripped in a loop, so that they do
 * not pile up. The stripping functions return views into the caller's text, which must outlive
 * them.
 */
#include "ui/mail_write_window/mail_subject.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"

namespace ui {
namespace {

constexpr std::string_view kPrefixes[] = {"回复：", "回覆：", "回復：", "答复：", "答復：", "转发：",
                                          "轉發：", "回复:",  "回覆:",  "回復:",  "答复:",  "答復:",
                                          "转发:",  "轉發:",  "re:",    "fw:",    "fwd:"};

constexpr std::string_view kUpdatePrefixes[] = {"Meeting updated:", "会议更新："};

std::string_view SkipBlanks(std::string_view text) {
  constexpr std::string_view kWideBlank = "\u3000";
  while (!text.empty()) {
    if (text.starts_with(kWideBlank)) {
      text.remove_prefix(kWideBlank.size());
    } else if (static_cast<unsigned char>(text.front()) <= ' ') {
      // Takes spaces and control characters. Without the cast, bytes of UTF-8 letters could be
      // negative and would be skipped as blanks.
      text.remove_prefix(1);
    } else {
      break;
    }
  }
  return text;
}

}  // namespace

std::string_view StripSubjectPrefixes(std::string_view subject) {
  for (;;) {
    subject = SkipBlanks(subject);
    const auto prefix = std::ranges::find_if(kPrefixes, [&](std::string_view one) {
      // substr cuts at the end of a short subject, which then simply does not match.
      return platform::EqualsIgnoringCase(subject.substr(0, one.size()), one);
    });
    if (prefix == std::end(kPrefixes)) return subject;
    // Each round removes at least one prefix, so this ends: "Re: 转发：Plan" becomes "转发：Plan", then
    // "Plan".
    subject.remove_prefix(prefix->size());
  }
}

std::string_view GetMeetingTitle(std::string_view subject) {
  for (;;) {
    // Both kinds may alternate, as in "Re: Meeting updated: Re: Lunch", so the reply prefixes are
    // stripped again after each update prefix.
    subject = StripSubjectPrefixes(subject);
    const auto prefix = std::ranges::find_if(kUpdatePrefixes, [&](std::string_view one) {
      return platform::EqualsIgnoringCase(subject.substr(0, one.size()), one);
    });
    if (prefix == std::end(kUpdatePrefixes)) return subject;
    subject.remove_prefix(prefix->size());
  }
}

std::string MakeSubject(MailWriteType type, std::string_view source, bool english) {
  std::string subject(source);
  // A line break within a subject would end its header line.
  std::erase_if(subject, [](char c) { return c == '\r' || c == '\n'; });
  subject = shared::KeepVisibleLine(subject);
  std::string_view prefix;
  switch (type) {
    case MailWriteType::Reply:
    case MailWriteType::ReplyAll:
      prefix = english ? "Re: " : "回复：";
      break;
    case MailWriteType::Forward:
      prefix = english ? "Fw: " : "转发：";
      break;
    case MailWriteType::MeetingChange:
      prefix = english ? "Meeting updated: " : "会议更新：";
      break;
    default:
      // Other types keep their subject with its prefixes, and an empty one stays empty.
      return subject;
  }
  // A view into `subject`, which is why the result is put together before that goes.
  std::string_view rest =
      type == MailWriteType::MeetingChange ? GetMeetingTitle(subject) : StripSubjectPrefixes(subject);
  if (rest.empty()) rest = english ? "(No subject)" : "（无主题）";
  return std::string(prefix).append(rest);
}

bool IsLatinSubject(std::string_view subject) {
  subject = StripSubjectPrefixes(subject);
  bool has_more_than_digits = false;
  for (size_t at = 0; at < subject.size();) {
    const char32_t c = shared::NextCharacter(subject, &at);
    // One such character decides, wide punctuation included. Other scripts, such as Cyrillic, pass
    // as Latin here.
    if ((c >= 0x2E80 && c <= 0xD7FF) || (c >= 0xF900 && c <= 0xFAFF) || (c >= 0xFF00 && c <= 0xFFEF) || c >= 0x20000) {
      return false;
    }
    // "Re: 2024" is digits alone and gives false, as an empty subject does; "Plan 7" gives true.
    has_more_than_digits |= c < '0' || c > '9';
  }
  return has_more_than_digits;
}

}  // namespace ui
