#include "engine/imap/imap_search_key.h"

#include <algorithm>

#include "shared/text.h"
#include "shared/utf8.h"
#include "storage/search/match_expression.h"

namespace qx {
namespace {

using Key = mail::IMAPSearchExpression;

// As many words as the index takes. Each may stand six times in the command, and servers refuse long lines.
constexpr size_t kMostWords = 32, kMostBytes = 1024;

// Control characters part words as blanks do: not even a literal may hold a zero.
std::vector<std::string> SplitWords(const std::vector<std::string>& keywords) {
  std::vector<std::string> words;
  for (const std::string& keyword : keywords) {
    std::string text = shared::ToValidUtf8(keyword);
    std::ranges::replace_if(
        text, [](unsigned char c) { return c < ' '; }, ' ');
    for (const std::string_view word : shared::SplitAndTrim(text, ' ')) {
      if (!word.empty()) words.emplace_back(word);
    }
  }
  return words;
}

Key MatchAny(std::vector<Key> keys) {
  Key any = std::move(keys.front());
  for (size_t i = 1; i < keys.size(); ++i) any = Key{.kind = Key::Or, .parts = {std::move(any), std::move(keys[i])}};
  return any;
}

std::vector<Key::Kind> GetFields(const cache::SearchMailCondition& condition) {
  if (condition.purpose == cache::kCorrespondence) return {Key::From, Key::Recipients};
  switch (condition.scope) {
    case storage::kInSenders:
      return {Key::From};
    case storage::kInRecipients:
      return {Key::Recipients};
    case storage::kInSubject:
      return {Key::Subject};
    default:
      return {Key::From, Key::Recipients, Key::Subject, Key::Text};
  }
}

}  // namespace

std::optional<Key> MakeIMAPSearchKey(const cache::SearchMailCondition& condition, shared::ErrorPtr* error) {
  if (condition.scope == storage::kInBody || condition.scope == storage::kInAttachmentNames) return std::nullopt;
  const std::vector<std::string> words = SplitWords(condition.keywords);
  size_t bytes = 0;
  for (const std::string& word : words) bytes += word.size();
  if (words.empty()) return std::nullopt;
  if (words.size() > kMostWords || bytes > kMostBytes) {
    *error = shared::MakeLogicError(0, "qx::MakeIMAPSearchKey", "The text is too long for a search on the server.");
    return std::nullopt;
  }
  std::vector<Key> keys;
  for (const std::string& word : words) {
    std::vector<Key> fields;
    for (const Key::Kind field : GetFields(condition)) fields.push_back({.kind = field, .word = word});
    keys.push_back(MatchAny(std::move(fields)));
  }
  // The words of a correspondence are the addresses of one person, of which a mail has one.
  if (condition.purpose == cache::kCorrespondence) return MatchAny(std::move(keys));
  return Key{.kind = Key::And, .parts = std::move(keys)};
}

}  // namespace qx
