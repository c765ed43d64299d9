#include "shared/html_safety.h"

#include <algorithm>
#include <charconv>

#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

template <size_t count>
bool IsOneOf(std::string_view name, const std::string_view (&names)[count]) {
  return std::ranges::find(names, name) != std::end(names);
}

constexpr std::string_view kPictures[] = {"src", "background", "poster", "lowsrc", "dynsrc"};
constexpr std::string_view kLinks[] = {"href", "xlink:href", "cite", "longdesc", "usemap", "profile"};

// Browsers ignore these in an address.
bool IsIgnored(uint32_t character) {
  return character <= ' ' || character == 0x7F;
}

// The beginning of an address in lower case, as a browser reads it, however much of what it ignores stands before.
std::string ReadBeginning(std::string_view address) {
  constexpr size_t kEnough = 100;
  std::string result;
  for (size_t i = 0; i < address.size() && result.size() < kEnough; ++i) {
    if (!IsIgnored(static_cast<uint8_t>(address[i]))) result += platform::ToLowerAscii(address[i]);
  }
  return result;
}

// In lower case, without blanks, with escapes such as \6A decoded. Comments stay: in an address or a text "/*" begins
// none, and would hide what follows.
std::string NormalizeCss(std::string_view css) {
  std::string result;
  for (size_t i = 0; i < css.size();) {
    if (css[i] != '\\') {
      if (static_cast<uint8_t>(css[i]) > ' ') result += platform::ToLowerAscii(css[i]);
      ++i;
    } else {
      const char* begin = css.data() + i + 1;
      const char* end = css.data() + std::min(i + 7, css.size());
      uint32_t character = 0;
      const char* stop = std::from_chars(begin, end, character, 16).ptr;
      if (stop != begin && !IsIgnored(character)) {
        AppendCharacter(character < 0x80 ? platform::ToLowerAscii(character) : character, &result);
      }
      i = stop - css.data();
      if (stop != begin && i < css.size() && css[i] == ' ') ++i;
    }
  }
  return result;
}

bool IsHex(char c) {
  return (c >= '0' && c <= '9') || (platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'f');
}

bool IsCssBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == '\f';
}

// An escape is one character.
size_t SkipCssCharacter(std::string_view css, size_t i) {
  if (css[i] != '\\') return i + 1;
  constexpr size_t kMostDigits = 6;
  const size_t begin = ++i;
  while (i < css.size() && i < begin + kMostDigits && IsHex(css[i])) ++i;
  if (css.substr(i, 2) == "\r\n") return i + 2;
  return i == begin || (i < css.size() && IsCssBlank(css[i])) ? std::min(i + 1, css.size()) : i;
}

bool HasScheme(std::string_view address) {
  const std::string_view scheme = address.substr(0, address.find_first_of(":/?#"));
  return scheme.size() < address.size() && address[scheme.size()] == ':' && !scheme.empty() && scheme[0] >= 'a' &&
         scheme[0] <= 'z' && scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") == scheme.npos;
}

}  // namespace

bool IsSafeAddress(std::string_view address, bool picture) {
  const std::string text = ReadBeginning(address);
  const size_t colon = text.find_first_of(":/?#");
  if (colon == std::string::npos || text[colon] != ':') {
    // Without a scheme it would lead into the folder of our own pages.
    return text.empty() || text.starts_with('#') || TrimAscii(address).starts_with("//");
  }
  static constexpr std::string_view kSchemes[] = {"http", "https", "ftp", "mailto", "tel", "sms", "cid", "mid"};
  return IsOneOf(std::string_view(text).substr(0, colon), kSchemes) || (picture && text.starts_with("data:image/"));
}

bool LacksScheme(std::string_view name, std::string_view value) {
  return TrimAscii(value).starts_with("//") && (IsOneOf(name, kPictures) || IsOneOf(name, kLinks));
}

bool IsSafeStyle(std::string_view css) {
  if (css.find_first_of(":\\(") == std::string_view::npos) return true;
  const std::string text = NormalizeCss(css);
  return text.find("quorvane:") == std::string::npos && text.find("javascript:") == std::string::npos;
}

// Comments and texts are no exception: where one begins is easily mistaken, and nobody misses what they name.
std::string CompleteStyleAddresses(std::string_view css) {
  constexpr size_t kEnough = 1000;
  std::string result;
  size_t copied = 0, word = 0;  // the last one begins there
  for (size_t i = 0; i < css.size();) {
    if (css[i] != '(') {
      const char c = platform::ToLowerAscii(css[i]);
      i = SkipCssCharacter(css, i);
      const bool in_word = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '\\' ||
                           static_cast<uint8_t>(c) >= 0x80;
      if (!in_word) word = i;
      continue;
    }
    const bool is_address = NormalizeCss(css.substr(word, i - word)).ends_with("url");
    word = ++i;
    if (!is_address) continue;
    size_t begin = i;
    while (begin < css.size() && IsCssBlank(css[begin])) ++begin;
    const char mark = begin < css.size() && (css[begin] == '"' || css[begin] == '\'') ? css[begin++] : ')';
    size_t end = begin;
    const auto go_on = [&](size_t most) {
      while (end < css.size() && end - begin < most && css[end] != mark) end = SkipCssCharacter(css, end);
    };
    go_on(kEnough);
    const std::string address = NormalizeCss(css.substr(begin, end - begin));
    if (address.empty() || address[0] == '#' || HasScheme(address)) continue;
    result.append(css, copied, begin - copied);
    copied = begin;
    if (address.starts_with("//")) {
      result += "https:";
    } else {
      go_on(css.size());
      result += "data:,";
      copied = word = i = end;
    }
  }
  return result.append(css, copied);
}

bool IsSafeAttribute(std::string_view name, std::string_view value) {
  if (name.starts_with("on")) return false;
  // Another reader of the text might cut a name with odd characters elsewhere.
  if (name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-_:.") != std::string_view::npos) return false;
  // The last two are marks of our own (MakeBodyDocument): what one names is loaded.
  static constexpr std::string_view kNever[] = {"srcdoc",   "action",     "formaction", "ping",
                                                "manifest", "data-held",  "data",       "codebase",
                                                "classid",  "http-equiv", "archive",    "data-own"};
  if (IsOneOf(name, kNever)) return false;
  if (IsOneOf(name, kPictures)) return IsSafeAddress(value, true);
  if (IsOneOf(name, kLinks)) return IsSafeAddress(value, false);
  if (name == "style") return IsSafeStyle(value);
  // A list of addresses. One that holds a comma is given up: the picture has another one for such cases.
  return !name.ends_with("srcset") || std::ranges::all_of(SplitAndTrim(value, ','), [](std::string_view address) {
    return IsSafeAddress(address, true) && !address.starts_with("//");
  });
}

}  // namespace shared
