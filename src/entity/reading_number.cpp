/*
 * Derives a number from a mail's text, preferring HTML, and a second one beside it.
 */
#include "entity/reading_number.h"

#include <functional>

#include "entity/part_kinds.h"

namespace entity {

uint64_t GetReadingNumber(std::string_view text) {
  constexpr size_t kEnough = 64 << 10;
  // Only the first 64 KiB are hashed; adding the full size tells apart longer texts that begin
  // alike.
  return text.empty() ? 0 : std::hash<std::string_view>()(text.substr(0, kEnough)) + text.size();
}

uint64_t GetReadingNumber(const std::vector<MailContentPtr>& contents) {
  const std::string* text = nullptr;
  for (const MailContentPtr& content : contents) {
    if (!content->OrigBody || content->OrigBody->empty()) continue;
    // Stands unless a later body with text is HTML.
    if (!text) text = content->OrigBody.get();
    if (content->ContentType != kHtmlBody) continue;
    text = content->OrigBody.get();
    break;
  }
  return text ? GetReadingNumber(*text) : 0;
}

uint64_t GetNumberOfWords(const std::vector<MailContentPtr>& contents) {
  const uint64_t number = GetReadingNumber(contents);
  // 0 stays 0, so "no text" is kept.
  return number == 0 ? 0 : number + 1;
}

}  // namespace entity
