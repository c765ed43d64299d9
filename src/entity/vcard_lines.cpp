/*
 * Takes the text of a card apart into unfolded lines and a line into group, name, parameters and
 * value, and folds lines again for writing. SplitLines has to come first, since ParseLine expects
 * a whole line. ParseLine leaves the value escaped, so whoever wants its text calls Unescape, or
 * ReadUid for a UID. Nothing is kept between calls.
 */
#include "entity/vcard_lines.h"

#include "platform/base/ascii.h"
#include "shared/utf8.h"

namespace vcard {
namespace {

bool IsQuotedPrintable(std::string_view line) {
  line = line.substr(0, 256);  // it is asked again for each piece of a line that may be endless
  return platform::ToLowerAscii(line.substr(0, line.find(':'))).contains("quoted-printable");
}

}  // namespace

std::vector<std::string> SplitLines(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  std::vector<std::string> lines;
  // A text that ends in a line break gives an empty last line: "A\n" becomes "A" and "".
  for (size_t begin = 0; !text.empty() && begin <= text.size();) {
    const size_t end = std::min(text.find('\n', begin), text.size());
    std::string line(text.substr(begin, end - begin));
    std::erase(line, '\r');
    begin = end + 1;
    // Asked before the test for a fold, because a blank at the start of such a continuation
    // belongs to the value.
    if (!lines.empty() && lines.back().ends_with('=') && IsQuotedPrintable(lines.back())) {
      lines.back().pop_back();  // how version 2.1 continues a line
      lines.back() += line;
    } else if (!lines.empty() && (line.starts_with(' ') || line.starts_with('\t'))) {
      lines.back().append(line, 1);  // as bytes: a fold may lie within a character
    } else {
      lines.push_back(std::move(line));
    }
  }
  return lines;
}

// The blank that begins a continued line is the one that SplitLines takes off again.
void AppendLine(std::string_view line, std::string* text) {
  constexpr int kMostUnitsInLine = 75;
  std::string_view piece = shared::Utf16Prefix(line, kMostUnitsInLine);
  while (piece.size() < line.size()) {
    text->append(piece).append("\r\n ");
    line.remove_prefix(piece.size());
    piece = shared::Utf16Prefix(line, kMostUnitsInLine);
  }
  text->append(piece).append("\r\n");
}

entity::ContactDetailItem ParseLine(std::string_view line) {
  entity::ContactDetailItem item;
  const size_t name_end = line.find_first_of(":;");
  if (name_end == line.npos) return item;

  std::string_view name = line.substr(0, name_end);
  // Of nested groups the innermost stays: "a.b.TEL" gives group "b" and name "TEL".
  if (const size_t dot = name.rfind('.'); dot != name.npos) {
    const std::string_view groups = name.substr(0, dot);
    item.group = groups.substr(groups.rfind('.') + 1);
    name.remove_prefix(dot + 1);
  }
  for (const char c : name) item.name += c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;

  size_t colon = name_end;
  bool quoted = false;
  // A colon within quotes belongs to a parameter: in TEL;X="a:b":5 the value is 5.
  for (; colon < line.size() && (quoted || line[colon] != ':'); ++colon) quoted ^= line[colon] == '"';
  if (colon == line.size()) colon = std::min(line.find(':', name_end), line.size());  // a quote that is never closed
  if (colon > name_end) item.params = line.substr(name_end + 1, colon - name_end - 1);
  if (colon < line.size()) item.value = line.substr(colon + 1);
  return item;
}

bool IsBlank(std::string_view value) {
  return value.find_first_not_of("; ") == value.npos;
}

std::string Unescape(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // A backslash at the very end, or before a character that is not in kEscaped, stays in the
    // text.
    const char next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
    constexpr std::string_view kEscaped = ",:;\\nNrR", kPlain = ",:;\\\n\n\r\r";
    const size_t known = next ? kEscaped.find(next) : kEscaped.npos;
    if (known == kEscaped.npos) {
      result += text[i];
    } else {
      result += kPlain[known];
      ++i;
    }
  }
  return result;
}

std::string Escape(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (c == ',' || c == ';' || c == '\\') result += '\\';
    if (c == '\n') {
      result += "\\n";
    } else if (c == '\r') {
      result += "\\r";
    } else {
      result += c;
    }
  }
  return result;
}

// Of two backslashes before a colon Unescape leaves one, which is dropped here when the colon
// arrives.
std::string ReadUid(std::string_view text) {
  std::string uid;
  for (const char c : Unescape(text)) {
    while (c == ':' && uid.ends_with('\\')) uid.pop_back();
    uid += c;
  }
  return uid;
}

}  // namespace vcard
