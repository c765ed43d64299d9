#include "shared/html_text.h"

#include <gumbo.h>

#include <algorithm>
#include <map>

#include "platform/base/ascii.h"
#include "shared/charset.h"
#include "shared/html_parser.h"
#include "shared/html_tokens.h"
#include "shared/regex.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

enum class Effect { kNone, kLine, kCell, kText, kHidden };

Effect EffectOf(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_TD:
    case GUMBO_TAG_TH:
      return Effect::kCell;
    case GUMBO_TAG_TEXTAREA:
    case GUMBO_TAG_XMP:
    case GUMBO_TAG_PLAINTEXT:
      return Effect::kText;
    case GUMBO_TAG_TITLE:
    case GUMBO_TAG_STYLE:
    case GUMBO_TAG_SCRIPT:
    case GUMBO_TAG_NOSCRIPT:
    case GUMBO_TAG_IFRAME:
    case GUMBO_TAG_NOEMBED:
    case GUMBO_TAG_NOFRAMES:
      return Effect::kHidden;
    case GUMBO_TAG_ADDRESS:
    case GUMBO_TAG_ARTICLE:
    case GUMBO_TAG_BLOCKQUOTE:
    case GUMBO_TAG_BR:
    case GUMBO_TAG_CENTER:
    case GUMBO_TAG_DD:
    case GUMBO_TAG_DIR:
    case GUMBO_TAG_DIV:
    case GUMBO_TAG_DL:
    case GUMBO_TAG_DT:
    case GUMBO_TAG_FIELDSET:
    case GUMBO_TAG_FOOTER:
    case GUMBO_TAG_FORM:
    case GUMBO_TAG_H1:
    case GUMBO_TAG_H2:
    case GUMBO_TAG_H3:
    case GUMBO_TAG_H4:
    case GUMBO_TAG_H5:
    case GUMBO_TAG_H6:
    case GUMBO_TAG_HEADER:
    case GUMBO_TAG_HR:
    case GUMBO_TAG_LI:
    case GUMBO_TAG_OL:
    case GUMBO_TAG_P:
    case GUMBO_TAG_PRE:
    case GUMBO_TAG_SECTION:
    case GUMBO_TAG_TABLE:
    case GUMBO_TAG_TR:
    case GUMBO_TAG_UL:
      return Effect::kLine;
    default:
      return Effect::kNone;
  }
}

// "&eacute" and what follows it, read by the parser itself: it knows 2,000 names, which of them need no ";", and what
// "&#146;" was meant to be. A mail repeats the same few.
const std::string& ReadReference(std::string_view written) {
  constexpr size_t kMostKept = 500;
  thread_local std::map<std::string, std::string, std::less<>> known;
  if (const auto found = known.find(written); found != known.end()) return found->second;
  if (known.size() >= kMostKept) known.clear();
  std::string& text = known[std::string(written)];
  const std::string source = "<p>|" + std::string(written);  // "|" keeps a blank from being dropped
  const GumboParser parser(source);
  for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
    const GumboNodeType type = walk.node()->type;
    if (type == GUMBO_NODE_TEXT || type == GUMBO_NODE_WHITESPACE) text += walk.node()->v.text.text;
  }
  if (!text.empty()) text.erase(0, 1);
  return text;
}

bool IsOfReference(char c) {
  return (c >= '0' && c <= '9') || (platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'z') || c == '#';
}

void AppendWithReferences(std::string_view piece, std::string* text) {
  constexpr size_t kLongest = 40;
  for (size_t start; (start = piece.find('&')) != std::string_view::npos;) {
    text->append(piece, 0, start);
    size_t end = start + 1;
    const size_t limit = std::min(piece.size(), start + kLongest);
    while (end < limit && IsOfReference(piece[end])) ++end;
    if (end < limit && piece[end] == ';') ++end;
    const std::string_view written = piece.substr(start, end - start);
    written.size() > 1 ? text->append(ReadReference(written)) : text->append(written);
    piece.remove_prefix(end);
  }
  text->append(piece);
}

void AppendText(std::string_view piece, std::string* text) {
  if (!std::ranges::all_of(piece, IsAsciiSpace)) {
    AppendWithReferences(piece, text);
  } else if (!text->empty() && !IsAsciiSpace(text->back())) {
    *text += ' ';  // it may be all that parts two words: <b>a</b> <i>b</i>
  }
}

}  // namespace

std::string_view ConvertHtmlToUtf8(std::string_view html, std::string_view charset, std::string* converted) {
  // Escapes and zeros are those of other charsets, whatever the label says.
  const bool is_plain = html.find_first_of(std::string_view("\0\x1B", 2)) == html.npos;
  if (is_plain && platform::EqualsIgnoringCase(TrimAscii(charset), "utf-8") && IsUtf8(html)) return html;
  *converted = ConvertCharsetToUtf8(html, charset);
  return *converted;
}

void StripHtmlTags(std::string_view html, std::string* text) {
  text->clear();
  if (html.starts_with("\xEF\xBB\xBF")) html.remove_prefix(3);
  HtmlTokenReader reader(html);
  for (HtmlToken token; reader.Next(&token);) {
    if (token.kind == HtmlToken::kText) {
      AppendText(html.substr(token.begin, token.end - token.begin), text);
      continue;
    }
    const bool starts = token.kind == HtmlToken::kStartTag;
    switch (EffectOf(gumbo_tagn_enum(token.name.data(), static_cast<unsigned>(token.name.size())))) {
      case Effect::kNone:
        break;
      case Effect::kHidden:
        if (starts) reader.SkipText(token.name);
        break;
      case Effect::kText:
        if (starts) AppendText(reader.SkipText(token.name), text);
        break;
      case Effect::kCell:
        if (!starts || (!text->empty() && !IsAsciiSpace(text->back()))) *text += '\t';
        break;
      case Effect::kLine:
        if (!text->empty() && text->back() != '\n') *text += '\n';
    }
  }
}

bool HtmlHasEnoughWords(std::string_view html, int count) {
  std::string text;
  StripHtmlTags(html, &text);
  return TextHasEnoughWords(text, count);
}

}  // namespace shared
