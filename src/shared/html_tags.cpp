/*
 * Walks once over a text and cuts out its tags, without building a tree. The methods share one
 * position: Next searches the next "<" from there, fills in the tag with the count of its
 * attributes and leaves the position behind it, passing over comments and declarations on the way.
 * After the start tag of an element with raw text the caller has to call SkipText before Next,
 * else a "<" in a script or style could be taken for a tag.
 */
#include "shared/html_tags.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/text.h"

namespace shared {
namespace {

bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

}  // namespace

bool HtmlTagReader::Next(HtmlTag* tag) {
  for (;;) {
    const size_t begin = html_.find('<', position_);
    if (begin == std::string_view::npos || begin + 1 >= html_.size()) break;
    // Moves on by a single character, so a "<" that begins nothing, as in "a < b", is passed and
    // the search goes on right behind it.
    position_ = begin + 1;
    const bool closing = html_[position_] == '/';
    const size_t name = position_ + closing;
    if (name < html_.size() && IsLetter(html_[name])) {
      size_t end = name;
      while (end < html_.size() && html_[end] != '>' && html_[end] != '/' && !IsAsciiSpace(html_[end])) ++end;
      *tag = {.begin = begin, .name = html_.substr(name, end - name), .closing = closing};
      position_ = end;
      ReadAttributes(tag);
      if (position_ == html_.size() && html_.back() != '>') break;  // cut off: no tag
      tag->end = position_;
      return true;
    }
    if (closing || html_[position_] == '!' || html_[position_] == '?') SkipDeclaration();
  }
  position_ = html_.size();
  return false;
}

// Behind the "<" of a comment, a document type, or what is treated as a comment.
void HtmlTagReader::SkipDeclaration() {
  const std::string_view rest = html_.substr(position_);
  if (!rest.starts_with("!--")) {
    position_ = std::min(html_.find('>', position_), html_.size() - 1) + 1;
    return;
  }
  if (rest.starts_with("!-->") || rest.starts_with("!--->")) {
    position_ += rest[3] == '>' ? 4 : 5;
    return;
  }
  for (size_t dashes = rest.find("--", 3); dashes != std::string_view::npos; dashes = rest.find("--", dashes + 1)) {
    const std::string_view after = rest.substr(dashes + 2, 2);
    if (after.starts_with('>') || after == "!>") {
      position_ += dashes + (after[0] == '>' ? 3 : 4);
      return;
    }
  }
  position_ = html_.size();
}

void HtmlTagReader::ReadAttributes(HtmlTag* tag) {
  size_t i = position_;
  const size_t size = html_.size();
  while (i < size && html_[i] != '>') {
    if (IsAsciiSpace(html_[i]) || html_[i] == '/') {
      ++i;
      continue;
    }
    // Met just once, at the first attribute beyond the limit: with a limit of 2 the third one sets
    // the place, and later ones only raise the count.
    if (++tag->attributes == attribute_limit_ + 1) tag->excess = i;
    ++i;  // a name may begin with "="
    while (i < size && html_[i] != '>' && html_[i] != '/' && html_[i] != '=' && !IsAsciiSpace(html_[i])) ++i;
    while (i < size && IsAsciiSpace(html_[i])) ++i;
    if (i >= size || html_[i] != '=') continue;
    do ++i;
    while (i < size && IsAsciiSpace(html_[i]));
    if (i < size && (html_[i] == '"' || html_[i] == '\'')) {
      // Without a closing quote find gives npos, which the minimum turns into the last character:
      // the value then takes the rest of the text.
      i = std::min(html_.find(html_[i], i + 1), size - 1) + 1;
    } else {
      while (i < size && html_[i] != '>' && !IsAsciiSpace(html_[i])) ++i;
    }
  }
  position_ = std::min(i + 1, size);
}

std::string_view HtmlTagReader::SkipText(std::string_view name) {
  const size_t begin = position_;
  position_ = html_.size();
  for (size_t i = html_.find('<', begin); i != std::string_view::npos; i = html_.find('<', i + 1)) {
    const std::string_view rest = html_.substr(i + 1, name.size() + 2);
    if (rest.size() == name.size() + 2 && rest[0] == '/' &&
        platform::EqualsIgnoringCase(rest.substr(1, name.size()), name) &&
        (IsAsciiSpace(rest.back()) || rest.back() == '/' || rest.back() == '>')) {
      // Stays in front of the end tag, so that Next hands it out.
      position_ = i;
      break;
    }
  }
  return html_.substr(begin, position_ - begin);
}

}  // namespace shared
