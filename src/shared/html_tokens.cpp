/*
 * Cuts HTML into text, start tags and end tags in one pass, as views into the given text. Next
 * decides by what follows a "<" whether a tag, a declaration or mere text begins; declarations and
 * comments give no token. Attributes are only counted in that pass: FindAttribute reads the tag
 * again with the same ReadAttribute and leaves the reader's position alone. After the start tag of
 * an element with raw text SkipText has to come before Next, or the content is cut up as markup.
 */
#include "shared/html_tokens.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/html_entities.h"
#include "shared/text.h"

namespace shared {
namespace {

// What separates in a tag: one character less than IsAsciiSpace, which would cut "script\v".
bool IsBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == '\f';
}

bool EndsName(char c) {
  return c == '>' || c == '/' || IsBlank(c);
}

// `*position` moves behind the attribute. False, and at ">" or the text's end: there is none.
bool ReadAttribute(std::string_view html, size_t* position, HtmlAttribute* attribute) {
  size_t i = *position;
  const size_t size = html.size();
  while (i < size && (IsBlank(html[i]) || html[i] == '/')) ++i;
  *position = i;
  if (i == size || html[i] == '>') return false;
  const size_t name = i++;  // it may begin with "="
  while (i < size && !EndsName(html[i]) && html[i] != '=') ++i;
  *attribute = {.name = html.substr(name, i - name)};
  *position = i;
  while (i < size && IsBlank(html[i])) ++i;
  if (i == size || html[i] != '=') return true;
  ++i;
  while (i < size && IsBlank(html[i])) ++i;
  const size_t value = i;
  if (i < size && (html[i] == '"' || html[i] == '\'')) {
    // With no closing quote the value runs to the end of the text, where ReadTag finds no ">" and
    // gives no tag.
    i = std::min(html.find(html[i], i + 1), size - 1) + 1;
  } else {
    while (i < size && html[i] != '>' && !IsBlank(html[i])) ++i;
  }
  attribute->written = html.substr(value, i - value);
  attribute->position = value;
  *position = i;
  return true;
}

}  // namespace

// Taking 2 off the length removes both quotes. Next hands out no tag with an open quote, so in its
// tags the last character is the closing one.
std::string HtmlAttribute::Value() const {
  const bool quoted = written.starts_with('"') || written.starts_with('\'');
  return UnescapeHtmlEntities(quoted ? written.substr(1, written.size() - 2) : written);
}

bool HtmlTokenReader::Next(HtmlToken* token) {
  while (position_ < html_.size()) {
    const size_t begin = position_;
    if (html_[begin] != '<') {
      position_ = std::min(html_.find('<', begin), html_.size());
    } else if (const char next = begin + 1 < html_.size() ? html_[begin + 1] : ' '; next == '!' || next == '?') {
      SkipDeclaration();
      continue;
    } else if (const size_t name = begin + 1 + (next == '/');
               name < html_.size() && ClassifyChar(static_cast<uint8_t>(html_[name])) == 1) {
      return ReadTag(token);
    } else if (next == '/') {
      SkipDeclaration();
      continue;
    } else {
      // "a < b" therefore comes as two text tokens, "a " and "< b"; callers have to expect several
      // in a row.
      position_ = std::min(html_.find('<', begin + 1), html_.size());  // "<" is a character like others
    }
    *token = {.kind = HtmlToken::kText, .begin = begin, .end = position_};
    return true;
  }
  return false;
}

bool HtmlTokenReader::ReadTag(HtmlToken* token) {
  const size_t begin = position_;
  const bool closing = html_[begin + 1] == '/';
  const size_t name = begin + 1 + closing;
  position_ = name;
  while (position_ < html_.size() && !EndsName(html_[position_])) ++position_;
  *token = {.kind = closing ? HtmlToken::kEndTag : HtmlToken::kStartTag,
            .begin = begin,
            .name = html_.substr(name, position_ - name)};
  for (HtmlAttribute attribute; ReadAttribute(html_, &position_, &attribute);) {
    if (token->attributes++ == attribute_limit_) token->excess = attribute.name.data() - html_.data();
  }
  // ReadAttribute gives up only at a ">" or at the end, so anywhere but at the end the position is
  // now on the ">".
  if (position_ == html_.size()) return false;  // cut off: no tag
  token->end = ++position_;
  return true;
}

// A comment, a document type, or what is treated as a comment.
void HtmlTokenReader::SkipDeclaration() {
  const std::string_view rest = html_.substr(position_);
  if (!rest.starts_with("<!--")) {
    position_ = std::min(html_.find('>', position_), html_.size() - 1) + 1;
    return;
  }
  // In these the opening dashes also close the comment. The search below starts behind them and
  // would run on into the text that follows.
  if (rest.starts_with("<!-->") || rest.starts_with("<!--->")) {
    position_ += rest[4] == '>' ? 5 : 6;
    return;
  }
  // Goes on by one character, not two, so that three dashes before a ">" also end the comment: the
  // first pair is followed by "->", the second by ">".
  for (size_t dashes = rest.find("--", 4); dashes != std::string_view::npos; dashes = rest.find("--", dashes + 1)) {
    const std::string_view after = rest.substr(dashes + 2, 2);
    if (after.starts_with('>') || after == "!>") {
      position_ += dashes + (after[0] == '>' ? 3 : 4);
      return;
    }
  }
  position_ = html_.size();
}

// Stops in front of the end tag, which Next then hands out. A character that ends a name has to
// follow, so an end tag "styles" doesn't close "style". With no match the content is all the rest.
std::string_view HtmlTokenReader::SkipText(std::string_view name) {
  const size_t begin = position_;
  position_ = html_.size();
  for (size_t i = html_.find('<', begin); i != std::string_view::npos; i = html_.find('<', i + 1)) {
    const std::string_view rest = html_.substr(i + 1, name.size() + 2);
    if (rest.size() == name.size() + 2 && rest[0] == '/' && EndsName(rest.back()) &&
        platform::EqualsIgnoringCase(rest.substr(1, name.size()), name)) {
      position_ = i;
      break;
    }
  }
  return html_.substr(begin, position_ - begin);
}

// The first of several attributes with the same name wins. The start is reckoned from one "<" and
// the name, with no "/" between them, so the tag has to be a start tag. The attribute passed in is
// overwritten even when the search fails.
bool HtmlTokenReader::FindAttribute(const HtmlToken& tag, std::string_view name, HtmlAttribute* attribute) const {
  size_t position = tag.begin + 1 + tag.name.size();
  while (ReadAttribute(html_, &position, attribute)) {
    if (platform::EqualsIgnoringCase(attribute->name, name)) return true;
  }
  return false;
}

}  // namespace shared
