/*
 * Writes a response as one line for the log. In a FETCH response names and numbers are shown, but
 * a length takes the place of other texts; flags and dates are let through because the item before
 * them names them. Other responses are written with their texts.
 */
#include "protocol/imap/response_text.h"

#include <algorithm>

#include "platform/base/ascii.h"

namespace mail {
namespace {

constexpr size_t kMost = 4000;  // the log shortens it further

// Strangers may have written everything else, also where a name is expected: some servers count wrongly.
bool IsItemName(const IMAPValue& value) {
  constexpr std::string_view kNames[] = {"UID", "FLAGS", "INTERNALDATE", "RFC822", "BODY", "BODYSTRUCTURE", "MODSEQ"};
  // RFC822.SIZE and BODY[1] are recognised by what stands before the dot or bracket.
  const std::string_view name = std::string_view(value.text).substr(0, value.text.find_first_of("[."));
  return value.kind == IMAPValue::Atom &&
         std::ranges::any_of(kNames, [&](std::string_view each) { return platform::EqualsIgnoringCase(each, name); });
}

bool IsNumber(const IMAPValue& value) {
  return value.kind == IMAPValue::Atom && value.text.find_first_not_of("0123456789") == std::string::npos;
}

void Add(const IMAPValue& value, bool with_texts, std::string* line) {
  // Checked before each value, not after, so the line can pass kMost by the last one and its
  // closing brackets.
  if (line->size() > kMost) return;
  if (!line->empty() && !line->ends_with('(')) *line += ' ';
  if (value.kind == IMAPValue::List) {
    *line += '(';
    for (const IMAPValue& each : value.list) Add(each, with_texts, line);
    *line += ')';
  } else if (value.kind == IMAPValue::Nil) {
    *line += "NIL";
  } else if (!with_texts && !IsNumber(value)) {
    *line += "…" + std::to_string(value.text.size());
  } else {
    *line += value.kind == IMAPValue::String ? "\"" + value.text + "\"" : value.text;
  }
}

}  // namespace

std::string FormatForLog(const std::vector<IMAPValue>& response, uint64_t body_size) {
  std::string line;
  if (response.size() > 3 && response[2].Is("FETCH")) {
    line = "* " + std::to_string(response[1].Number()) + " FETCH (";
    bool with_texts = false;
    for (const IMAPValue& item : response[3].list) {
      // An empty string marks the place of the text that went to the sink, so body_size stands in
      // for its length.
      if (item.kind == IMAPValue::String && item.text.empty() && body_size > 0) {
        line += " …" + std::to_string(body_size);
      } else if (const size_t fields = item.text.find(" ("); fields != std::string::npos && IsItemName(item)) {
        line += " " + item.text.substr(0, fields) + "]";  // the command has their names
      } else {
        Add(item, with_texts || IsItemName(item), &line);
      }
      // Holds for the next item only: in "FLAGS (\Seen) X" the list is shown, while X becomes …1.
      with_texts = item.Is("FLAGS") || item.Is("INTERNALDATE");
    }
    return line + ")";
  }
  const bool is_status = response.size() == 3 && response[2].kind == IMAPValue::String;
  for (const IMAPValue& value : response) {
    if (is_status && &value == &response.back()) return line + " " + value.text;
    Add(value, true, &line);
  }
  return line;
}

}  // namespace mail
