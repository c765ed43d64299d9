/*
 * Brings the lines of a card of version 2.1 or 4.0 into the form of 3.0, so that the code behind
 * it has to know one version. ReadCardLines splits the text, finds the version once and sends each
 * line through ConvertLine. There the parameters are translated first, since they say how the
 * value is encoded; then the value is decoded, turned into UTF-8 and, for 4.0, freed of its URI
 * form. Lines of 3.0 that need none of this come back unchanged.
 */
#include <algorithm>
#include <iterator>

#include "entity/vcard_lines.h"
#include "platform/base/ascii.h"
#include "shared/charset.h"

namespace vcard {
namespace {

using entity::ContactDetailItem;

enum Version { kOld, kOurs, kNew };  // 2.1, 3.0, 4.0

// The first version line decides for the whole text, even if several cards follow. Without one the
// text counts as 3.0. Longer lines are passed over before they are copied into small letters, as a
// picture may be one line.
Version FindVersion(const std::vector<std::string>& lines) {
  for (const std::string& line : lines) {
    if (line.size() > 32 || !platform::ToLowerAscii(line).starts_with("version:")) continue;
    return line.contains("2.") ? kOld : line.contains("4.") ? kNew : kOurs;
  }
  return kOurs;
}

// What older versions say about a value beside the line's name.
struct Parameters {
  std::string kept;  // in the words of version 3.0
  std::string charset;
  bool quoted_printable = false;
};

// Quotes stay in the parts, and a semicolon between them does not separate. An empty text gives
// one empty part.
std::vector<std::string> SplitParameters(std::string_view text) {
  std::vector<std::string> parameters(1);
  bool quoted = false;
  for (const char c : text) {
    quoted ^= c == '"';
    if (c == ';' && !quoted) {
      parameters.emplace_back();
    } else {
      parameters.back() += c;
    }
  }
  return parameters;
}

// An empty result means that the parameter is dropped.
std::string ConvertParameter(std::string parameter, Version version) {
  const std::string lower = platform::ToLowerAscii(parameter);
  if (lower.ends_with("=base64")) return "ENCODING=b";
  if (lower == "8bit" || lower == "7bit" || lower.ends_with("=8bit") || lower.ends_with("=7bit")) return "";
  if (parameter.empty()) return "";
  // Version 2.1 may leave out the parameter's name: "HOME" becomes "TYPE=HOME", and "BASE64"
  // becomes "ENCODING=b".
  if (version == kOld && !parameter.contains('=')) return lower == "base64" ? "ENCODING=b" : "TYPE=" + parameter;
  if (version == kNew && lower == "pref=1") return "TYPE=pref";
  if (version == kNew && lower.starts_with("type=\"")) std::erase(parameter, '"');  // a list
  return parameter;
}

Parameters ReadParameters(std::string_view text, Version version) {
  Parameters result;
  for (const std::string& parameter : SplitParameters(text)) {
    const std::string lower = platform::ToLowerAscii(parameter);
    // Charset and quoted-printable are taken out of the kept parameters, because they no longer
    // hold once ConvertLine has decoded the value.
    if (lower.starts_with("charset=")) {
      result.charset = lower.substr(lower.find('=') + 1);
    } else if (lower == "quoted-printable" || lower == "encoding=quoted-printable") {
      result.quoted_printable = true;
    } else if (const std::string kept = ConvertParameter(parameter, version); !kept.empty()) {
      result.kept += (result.kept.empty() ? "" : ";") + kept;
    }
  }
  return result;
}

// Setting bit 0x20 makes a capital small: 'C' is 0x43, becomes 0x63 and gives 12. Anything but a
// hex digit gives -1.
int HexValue(char c) {
  return c >= '0' && c <= '9' ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
}

// Line breaks become those of a card; a semicolon that was encoded separates nothing.
std::string DecodeQuotedPrintable(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    // An equals sign without two hex digits behind it is kept as it stands.
    const int high = text[i] == '=' && i + 2 < text.size() ? HexValue(text[i + 1]) : -1;
    const int low = high < 0 ? -1 : HexValue(text[i + 2]);
    const char c = low < 0 ? text[i] : static_cast<char>(high * 16 + low);
    if (low >= 0) i += 2;
    if (c == '\n') {
      // "=0D=0A" ends up as one escaped line break, since the carriage return is dropped below.
      decoded += "\\n";
    } else if (c == ';' && low >= 0) {
      // In "A=3BB;C" the first semicolon gets a backslash, and the second still separates two
      // components.
      decoded += "\\;";
    } else if (c != '\r') {
      decoded += c;
    }
  }
  return decoded;
}

bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
}

// The parameter has to be given in small letters.
void RemoveParameter(std::string_view parameter, std::string* parameters) {
  std::string kept;
  for (const std::string& one : SplitParameters(*parameters)) {
    if (platform::ToLowerAscii(one) != parameter) kept += (kept.empty() ? "" : ";") + one;
  }
  *parameters = std::move(kept);
}

// Version 4.0 has addresses where 3.0 has the thing itself.
void ReplaceAddress(std::string_view name, std::string* parameters, std::string* value) {
  if (name == "TEL" && value->starts_with("tel:")) {
    value->erase(0, 4);
    RemoveParameter("value=uri", parameters);
  }
  constexpr std::string_view kData = "data:", kBase64 = ";base64,";
  // The value may be a whole picture, so the search ends after 128 bytes.
  const size_t end = value->starts_with(kData) ? value->substr(0, 128).find(kBase64) : value->npos;
  if (end == value->npos) return;
  const std::string type = value->substr(kData.size(), end - kData.size());  // "image/png"
  value->erase(0, end + kBase64.size());
  RemoveParameter("value=uri", parameters);
  *parameters += (parameters->empty() ? "" : ";") + std::string("ENCODING=b");
  // "data:image/png;base64,AAAA" leaves "AAAA" with ENCODING=b;TYPE=png. A type with separators or
  // quotes of its own would break up the parameters, so it is left out.
  if (const size_t slash = type.find('/'); slash != type.npos && type.find_first_of(";:,\"") == type.npos) {
    *parameters += ";TYPE=" + type.substr(slash + 1);
  }
}

// What the client reads; it leaves the rest of a card of its own version alone.
bool IsShown(std::string_view name) {
  constexpr std::string_view kShown[] = {"FN", "N", "ORG", "TITLE", "ROLE", "EMAIL", "TEL", "ADR", "NOTE", "UID"};
  return std::ranges::find(kShown, name) != std::end(kShown);
}

bool IsDecoded(std::string_view line) {
  const std::string head = platform::ToLowerAscii(line.substr(0, std::min<size_t>(line.find(':'), 256)));
  return !head.contains("quoted-printable") && !head.contains("charset=");
}

std::string ConvertLine(std::string line, Version version, const std::string& charset) {
  // Most lines of a 3.0 card can leave here, before they are parsed.
  if (version == kOurs && IsDecoded(line) && (charset.empty() || IsAscii(line))) return line;
  const ContactDetailItem item = ParseLine(line);
  if (item.name.empty() || (version == kOurs && charset.empty() && !IsShown(item.name))) return line;
  if (item.name == "VERSION") return "VERSION:3.0";
  Parameters parameters = ReadParameters(item.params, version);
  // Decoding comes before the charset, because the bytes to be converted appear only now.
  std::string value = parameters.quoted_printable ? DecodeQuotedPrintable(item.value) : item.value;
  if (!IsAscii(value)) {
    if (parameters.quoted_printable) {
      value = shared::ConvertCharsetToUtf8(value, parameters.charset);
    } else if (!charset.empty()) {
      // A charset named in the line goes before that of the file.
      value = shared::ConvertCharsetToUtf8(value, parameters.charset.empty() ? charset : parameters.charset);
    }
  }
  if (version == kNew) ReplaceAddress(item.name, &parameters.kept, &value);
  return (item.group.empty() ? "" : item.group + ".") + item.name +
         (parameters.kept.empty() ? "" : ";" + parameters.kept) + ":" + value;
}

}  // namespace

std::vector<std::string> ReadCardLines(std::string_view text, const std::string& charset) {
  std::vector<std::string> lines = SplitLines(text);
  const Version version = FindVersion(lines);
  for (std::string& line : lines) line = ConvertLine(std::move(line), version, charset);
  return lines;
}

}  // namespace vcard
