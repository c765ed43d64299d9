#include "engine/import/unlisted_messages.h"

#include <algorithm>
#include <initializer_list>
#include <string>

#include "platform/base/ascii.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"

namespace migration {
namespace {

// A text may quote the header of another mail, but not these lines of it.
bool BeginsMessage(std::string_view text) {
  constexpr const char* kFirst[] = {"Received", "Return-Path", "Delivered-To", "DKIM-Signature", "From",  "To",
                                    "Date",     "Subject",     "Message-ID",   "MIME-Version",   "Sender"};
  constexpr size_t kLongestName = 20, kLongestHeader = 16 << 10;  // it is asked of each line
  const std::string_view start = text.substr(0, kLongestName);
  const std::string_view name = start.substr(0, start.find(':'));
  const auto is_name = [&](const char* each) { return platform::EqualsIgnoringCase(name, each); };
  if (!name.starts_with("X-") && !text.starts_with("From ") && std::ranges::none_of(kFirst, is_name)) return false;
  mime::MessageHeader header;
  const auto has = [&](const char* field) { return !header.Get(field).empty(); };
  return header.Parse(text.substr(0, kLongestHeader)) && has("From") &&
         (has("Message-ID") || has("Received") || has("MIME-Version"));
}

size_t FindEnd(std::string_view text) {
  mime::MessageHeader header;
  header.Parse(text);
  size_t at = header.size();
  const mime::Part root = mime::ParseStructure(text.substr(0, at));
  // What is attached may be a message, too.
  if (const auto boundary = root.parameters.find("boundary"); boundary != root.parameters.end()) {
    const size_t last = text.find("\n--" + boundary->second + "--", at - 1);
    if (last != text.npos) at = last + 1;
  }
  while ((at = text.find('\n', at)) != text.npos) {
    if (BeginsMessage(text.substr(++at))) return at;
  }
  return text.size();
}

}  // namespace

std::vector<std::string_view> SplitMessages(std::string_view text) {
  std::vector<std::string_view> messages;
  while (BeginsMessage(text)) {
    messages.push_back(text.substr(0, FindEnd(text)));
    text.remove_prefix(messages.back().size());
  }
  return messages;
}

}  // namespace migration
