/*
 * Cuts off what programs and mailing lists put before a subject, in two strengths. StripSubject
 * removes known words before a colon, one after the other, and keeps the rest as written. GetTopic
 * cuts behind the last colon whatever stands before it, then drops bracketed marks, letter case
 * and blanks, which leaves a key for comparing. Both move views over a cleaned copy of the
 * subject, so that copy must outlive them.
 */
#include "shared/mail_subject.h"

#include <algorithm>
#include <utility>

#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/visible_text.h"

namespace shared {
namespace {

// What mail programs put before the subject of an answer, a forwarded mail and their automatic mails.
constexpr std::string_view kPrefixes[] = {"回复",
                                          "回覆",
                                          "回復",
                                          "答复",
                                          "答復",
                                          "Re",
                                          "转发",
                                          "轉發",
                                          "Fw",
                                          "Fwd",
                                          "Accepted",
                                          "接受",
                                          "Declined",
                                          "谢绝",
                                          "Tentatively accepted",
                                          "暂时接受",
                                          "Meeting cancelled",
                                          "会议取消",
                                          "Meeting updated",
                                          "会议更新",
                                          "已读回执",
                                          "Read Receipt"};

// Takes off one prefix, and the caller repeats it: "Re: Fwd: Plan" becomes "Fwd: Plan", then
// "Plan", where no colon is left.
bool RemovePrefix(std::string_view* subject) {
  for (const std::string_view colon : {":", "："}) {
    const size_t end = subject->find(colon);
    if (end == subject->npos) continue;
    const std::string_view prefix = TrimAscii(subject->substr(0, end));
    if (std::ranges::none_of(kPrefixes, [&](auto known) { return platform::EqualsIgnoringCase(known, prefix); })) {
      // In "回复：Re: Plan" the text before the first ":" is no known prefix, so the wide colon gets
      // its turn.
      continue;
    }
    *subject = TrimAscii(subject->substr(end + colon.size()));
    return true;
  }
  return false;
}

// Answers, forwarded and automatic mails of each language and program end what they add with a colon.
size_t FindTitle(std::string_view subject) {
  constexpr std::string_view kWideColon = "：";
  const auto is_digit = [&](size_t at) { return at < subject.size() && subject[at] >= '0' && subject[at] <= '9'; };
  size_t colon = subject.rfind(':');
  // At 0 `colon - 1` wraps round to a huge number, which is_digit rejects as out of range.
  while (colon != subject.npos && is_digit(colon - 1) && is_digit(colon + 1)) {  // 19:30
    colon = subject.rfind(':', colon - 1);
  }
  const size_t wide = subject.rfind(kWideColon);
  // The later of the two colons counts; without any, 0 keeps the whole subject.
  return std::max(colon == subject.npos ? 0 : colon + 1, wide == subject.npos ? 0 : wide + kWideColon.size());
}

// "[list]", "【外部邮件】"
bool RemoveMark(std::string_view* subject) {
  for (const auto& [open, close] : {std::pair<std::string_view, std::string_view>{"[", "]"}, {"【", "】"}}) {
    const size_t end = subject->starts_with(open) ? subject->find(close) : subject->npos;
    // A mark with nothing behind it stays, or a subject that is only "[Plan]" would have no topic.
    if (end == subject->npos || end + close.size() == subject->size()) continue;
    *subject = TrimAscii(subject->substr(end + close.size()));
    return true;
  }
  return false;
}

}  // namespace

std::string StripSubject(std::string_view subject) {
  const std::string visible = KeepVisibleLine(subject);
  std::string_view rest = visible;
  // Each round shortens the rest, so the loop ends.
  while (RemovePrefix(&rest)) {
  }
  return std::string(rest);
}

std::string GetTopic(std::string_view subject) {
  const std::string visible = KeepVisibleLine(subject);
  // "[dev] Re: [dev] Plan B" is cut to "[dev] Plan B", then to "Plan B", and ends as "planb".
  std::string_view rest = TrimAscii(std::string_view(visible).substr(FindTitle(visible)));
  while (RemoveMark(&rest)) {
  }
  // Compared before letters are lowered and blanks erased, since the first of these has capitals
  // and a blank.
  for (const std::string_view none : {"(No subject)", "（无主题）"}) {  // as answers name it
    if (rest == none) return {};
  }
  std::string topic = platform::ToLowerAscii(rest);
  std::erase(topic, ' ');  // where a long line was broken
  return topic;
}

}  // namespace shared
