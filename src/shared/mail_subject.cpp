#include "shared/mail_subject.h"

#include <algorithm>
#include <span>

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

// They are shown, but belong to what they answer.
constexpr std::string_view kAutomaticPrefixes[] = {"Automatic reply", "自动回复",      "自動回覆",
                                                   "自動回復",        "Out of Office", "Undeliverable"};

bool RemovePrefix(std::span<const std::string_view> prefixes, std::string_view* subject) {
  for (const std::string_view colon : {":", "："}) {
    const size_t end = subject->find(colon);
    if (end == subject->npos) continue;
    const std::string_view prefix = TrimAscii(subject->substr(0, end));
    if (std::ranges::none_of(prefixes, [&](auto known) { return platform::EqualsIgnoringCase(known, prefix); })) {
      continue;
    }
    *subject = TrimAscii(subject->substr(end + colon.size()));
    return true;
  }
  return false;
}

// "[list]", "AW:", "Re[2]:"
bool RemoveMark(std::string_view* subject) {
  constexpr size_t kLongest = 4;
  const auto is_letter = [](char c) { return platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'z'; };
  const size_t word = std::ranges::find_if_not(*subject, is_letter) - subject->begin();
  std::string_view rest = subject->substr(word);
  if (word > kLongest) return false;
  const bool has_brackets = rest.starts_with('[') && rest.contains(']');
  if (has_brackets) rest.remove_prefix(rest.find(']') + 1);
  const bool has_colon = rest.starts_with(':') && (word > 0 || has_brackets);
  if (has_colon) rest.remove_prefix(1);
  if (!has_brackets && !has_colon) return false;
  *subject = TrimAscii(rest);
  return true;
}

}  // namespace

std::string StripSubject(std::string_view subject) {
  const std::string visible = KeepVisibleLine(subject);
  std::string_view rest = visible;
  while (RemovePrefix(kPrefixes, &rest)) {
  }
  return std::string(rest);
}

std::string GetTopic(std::string_view subject) {
  constexpr int kMostMarks = 30;  // each has the rest looked through
  const std::string visible = KeepVisibleLine(subject);
  std::string_view rest = visible;
  for (int marks = 0; marks < kMostMarks &&
                      (RemovePrefix(kPrefixes, &rest) || RemovePrefix(kAutomaticPrefixes, &rest) || RemoveMark(&rest));)
    ++marks;
  for (const std::string_view none : {"(No subject)", "（无主题）"}) {  // as answers name it
    if (rest == none) return {};
  }
  std::string topic = platform::ToLowerAscii(rest);
  std::erase(topic, ' ');  // where a long line was broken
  return topic;
}

}  // namespace shared
