#include "shared/html_safety.h"

#include <algorithm>
#include <charconv>
#include <utility>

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

bool IsControlOrBlank(uint8_t character) {
  return character <= ' ';
}

// How an address begins for a browser, in lower case: it leaves out tabs and line breaks, and all that is odd before
// the first letter. Any other blank is a character like others, and makes "h ttp:" a file in the folder of our pages.
std::string ReadBeginning(std::string_view address) {
  constexpr size_t kEnough = 100;
  std::string result;
  for (const char c : address) {
    if (c == '\t' || c == '\n' || c == '\r' || (result.empty() && IsControlOrBlank(c))) continue;
    result += platform::ToLowerAscii(c);
    if (result.size() == kEnough) break;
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

// With escapes such as \6A as the characters that they mean.
std::string DecodeCss(std::string_view css) {
  constexpr uint32_t kReplacement = 0xFFFD, kLast = 0x10FFFF;
  std::string result;
  size_t i = 0;
  for (size_t escape = css.find('\\'); escape < css.size(); escape = css.find('\\', i)) {
    result.append(css, i, escape - i);
    i = SkipCssCharacter(css, escape);
    const std::string_view written = css.substr(escape + 1, i - escape - 1);
    uint32_t character = 0;
    if (written.empty()) {
      AppendCharacter(kReplacement, &result);  // the text ends here
    } else if (std::from_chars(written.data(), written.data() + written.size(), character, 16).ptr != written.data()) {
      const bool is_one = character != 0 && character <= kLast && (character < 0xD800 || character > 0xDFFF);
      AppendCharacter(is_one ? character : kReplacement, &result);
    } else if (written.find_first_of("\n\r\f") != 0) {
      result += written;  // behind a backslash a line goes on, and nothing is left of its end
    }
  }
  return result.append(css.substr(i));
}

bool IsNameCharacter(char c) {
  c = platform::ToLowerAscii(c);
  return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '\\' ||
         static_cast<uint8_t>(c) >= 0x80;
}

// In lower case and without blanks. Comments stay: in an address or a text "/*" begins none, and would hide what
// follows.
std::string NormalizeCss(std::string_view css) {
  std::string text = platform::ToLowerAscii(DecodeCss(css));
  std::erase_if(text, IsControlOrBlank);
  return text;
}

bool HasScheme(std::string_view address) {
  const std::string_view scheme = address.substr(0, address.find_first_of(":/?#"));
  return scheme.size() < address.size() && address[scheme.size()] == ':' && !scheme.empty() && scheme[0] >= 'a' &&
         scheme[0] <= 'z' && scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") == scheme.npos;
}

// What begins at a place of a style, after "tokenization" in the CSS standard.
struct CssToken {
  enum Kind { kBlank, kText, kName, kFunction, kNumber, kMark } kind;  // a comment is a blank, "url(...)" a text
  size_t end;
  size_t unit = 0;  // of a number, begins there
};

CssToken ReadCssToken(std::string_view css, size_t begin) {
  const auto at = [css](size_t i) { return i < css.size() ? css[i] : '\0'; };
  const auto is_line_end = [at](size_t i) { return at(i) == '\n' || at(i) == '\r' || at(i) == '\f'; };
  const auto is_digit = [at](size_t i) { return at(i) >= '0' && at(i) <= '9'; };
  const auto skip_name = [&](size_t i) {
    while (IsNameCharacter(at(i)) && !(at(i) == '\\' && is_line_end(i + 1))) i = SkipCssCharacter(css, i);
    return i;
  };
  const auto skip_text = [&](size_t i, char mark) {
    while (i < css.size() && at(i) != mark && (mark == ')' || !is_line_end(i))) i = SkipCssCharacter(css, i);
    return std::min(i + 1, css.size());
  };
  const char first = css[begin];
  if (IsCssBlank(first)) return {CssToken::kBlank, begin + 1};
  if (first == '/' && at(begin + 1) == '*') {
    return {CssToken::kBlank, std::min(css.find("*/", begin + 2), css.size() - 2) + 2};
  }
  if (first == '"' || first == '\'') return {CssToken::kText, skip_text(begin + 1, first)};
  if (first == '#' || first == '@') return {CssToken::kText, skip_name(begin + 1)};
  if (const size_t number = begin + (first == '-'); is_digit(number)) {
    double value = 0;
    const char* end = std::from_chars(css.data() + number, css.data() + css.size(), value).ptr;
    if (end[-1] == '.') --end;
    const size_t unit = end - css.data();
    return {CssToken::kNumber, skip_name(unit), unit};
  }
  const size_t end = skip_name(begin);
  if (end == begin) return {CssToken::kMark, css.substr(begin).starts_with("<!--") ? begin + 4 : begin + 1};
  if (at(end) != '(') return {CssToken::kName, end};
  size_t address = end + 1;
  while (IsCssBlank(at(address))) ++address;
  const bool is_text = at(address) != '"' && at(address) != '\'' &&
                       platform::EqualsIgnoringCase(DecodeCss(css.substr(begin, end - begin)), "url");
  return is_text ? CssToken{CssToken::kText, skip_text(address, ')')} : CssToken{CssToken::kFunction, end};
}

// Some make a layer of each element that they are given to, the others are costly between layers.
bool NeedsCompositor(std::string_view property) {
  static constexpr std::string_view kProperties[] = {
      "filter",      "backdrop-filter", "mix-blend-mode", "will-change", "backface-visibility",
      "box-reflect", "translate",       "rotate",         "scale"};
  constexpr std::string_view kOwn = "-webkit-";
  if (property.starts_with(kOwn)) property.remove_prefix(kOwn.size());
  return IsOneOf(property, kProperties);
}

// What lifts an element out of the page makes a layer of it, too.
bool IsSpatial(std::string_view function) {
  static constexpr std::string_view kFunctions[] = {"translate3d", "translatez", "scale3d",  "scalez",     "rotate3d",
                                                    "rotatex",     "rotatey",    "matrix3d", "perspective"};
  return IsOneOf(function, kFunctions);
}

// Such a function as it looks from the front. `css` begins behind its name; what is read of it goes.
std::string Flatten(std::string_view function, std::string_view* css) {
  constexpr size_t kFar = 100;
  std::string_view near = css->substr(0, kFar);
  near = near.substr(0, std::min(near.find_first_of("\"'\\;{}"), near.find("/*")));
  size_t depth = 0, commas = 0, last = 0;
  for (size_t i = 0; i < near.size(); ++i) {
    if (near[i] == '(') ++depth;
    if (near[i] == ',' && depth == 1) {
      ++commas;
      last = i;
    }
    if (near[i] != ')' || --depth > 0) continue;
    css->remove_prefix(i + 1);
    if (commas != 2) return "translate(0)";
    return std::string(function.substr(0, function.find("3d"))).append(near, 0, last) += ')';
  }
  return "x";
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

bool HoldsAddress(std::string_view name) {
  return IsOneOf(name, kPictures) || IsOneOf(name, kLinks);
}

bool IsSafeStyle(std::string_view css) {
  if (css.find_first_of(":\\(") == std::string_view::npos) return true;
  const std::string text = NormalizeCss(css);
  return text.find("quorvane:") == std::string::npos && text.find("javascript:") == std::string::npos;
}

std::string LinkPart(std::string_view address, const PartFinder& find_part) {
  constexpr std::string_view kContentId = "cid:";
  address = TrimAscii(address);
  const bool names_one = platform::EqualsIgnoringCase(address.substr(0, kContentId.size()), kContentId);
  return find_part && names_one ? find_part(address.substr(kContentId.size())) : std::string();
}

// Comments and texts are no exception: where one begins is easily mistaken, and nobody misses what they name.
std::string CompleteStyleAddresses(std::string_view css, const PartFinder& find_part) {
  constexpr size_t kEnough = 1000;
  if (!css.contains('(')) return std::string(css);
  std::string result;
  size_t copied = 0, word = 0;  // the last one begins there
  for (size_t i = 0; i < css.size();) {
    if (css[i] != '(') {
      const bool in_word = IsNameCharacter(css[i]);
      i = SkipCssCharacter(css, i);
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
    const std::string address = DecodeCss(css.substr(begin, end - begin)), read = ReadBeginning(address);
    const bool is_empty = read.empty() && (end == css.size() || css[end] == mark);
    std::string part = LinkPart(address, find_part);
    if (part.empty() && (is_empty || read.starts_with('#') || HasScheme(read))) continue;
    result.append(css, copied, begin - copied);
    copied = begin;
    if (read.starts_with("//")) {
      result += "https:";
    } else {
      go_on(css.size());
      result += part.empty() ? "data:," : part;
      copied = word = i = end;
    }
  }
  return result.append(css, copied);
}

std::string CalmStyle(std::string_view css) {
  std::string result;
  size_t copied = 0;
  bool begins = true;  // a declaration, or a question for one
  for (size_t i = 0; i < css.size();) {
    const CssToken token = ReadCssToken(css, i);
    const size_t begin = std::exchange(i, token.end);
    if (token.kind == CssToken::kBlank) continue;
    const bool is_property =
        std::exchange(begins, std::string_view(";{}(").contains(css[begin])) && token.kind == CssToken::kName;
    if (!is_property && token.kind != CssToken::kFunction && token.kind != CssToken::kNumber) continue;
    const size_t word = token.kind == CssToken::kNumber ? token.unit : begin;
    const std::string name = platform::ToLowerAscii(DecodeCss(css.substr(word, token.end - word)));
    std::string calm;
    if (is_property && NeedsCompositor(name)) calm = "x";
    if (token.kind == CssToken::kNumber && (name == "s" || name == "ms")) calm = "0s";
    if (token.kind == CssToken::kFunction && IsSpatial(name)) {
      std::string_view rest = css.substr(i);
      calm = Flatten(name, &rest);
      i = css.size() - rest.size();
    }
    if (calm.empty()) continue;
    result.append(css, copied, begin - copied) += calm;
    copied = i;
  }
  return result.append(css, copied);
}

bool IsPlainName(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    c = platform::ToLowerAscii(c);
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || std::string_view("-_:.").contains(c);
  });
}

bool IsSafeAttribute(std::string_view name, std::string_view value) {
  if (name.starts_with("on")) return false;
  // "data-held" and "data-own" are marks of our own (MakeBodyDocument): what the first names is loaded. What a
  // "title" shows over a link may be another address.
  static constexpr std::string_view kNever[] = {"srcdoc",    "action", "formaction", "ping",    "manifest",
                                                "data-held", "data",   "codebase",   "classid", "http-equiv",
                                                "archive",   "title",  "data-own"};
  if (IsOneOf(name, kNever)) return false;
  if (IsOneOf(name, kPictures)) return IsSafeAddress(value, true);
  if (IsOneOf(name, kLinks)) return IsSafeAddress(value, false);
  if (name == "style") return IsSafeStyle(value);
  // A list of addresses, each with its size behind a blank. One that holds a comma is given up: the picture has another
  // one for such cases.
  return !name.ends_with("srcset") || std::ranges::all_of(SplitAndTrim(value, ','), [](std::string_view entry) {
    const std::string_view address = entry.substr(0, entry.find_first_of(" \t\n\r\f"));
    return IsSafeAddress(address, true) && !address.starts_with("//");
  });
}

}  // namespace shared
