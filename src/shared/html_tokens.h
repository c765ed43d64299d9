#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace shared {

// A piece of an HTML text as it stands there.
struct HtmlToken {
  enum Kind { kText, kStartTag, kEndTag } kind = kText;
  size_t begin = 0, end = 0;
  std::string_view name;  // of a tag, as written
  int attributes = 0;
  size_t excess = 0;  // where the attribute after the reader's limit begins, 0 for none
};

struct HtmlAttribute {
  std::string_view name;
  std::string_view written;  // the value with its quotes; "" for none
  size_t position = 0;       // of `written`

  std::string Value() const;  // decoded
};

// Cuts a text into tags and text, the way the HTML standard does; comments and declarations are left out. It builds no
// tree: a hundred times as fast as the parser, and enough for whoever only looks for words or for certain tags.
class HtmlTokenReader {
 public:
  explicit HtmlTokenReader(std::string_view html, int attribute_limit = INT32_MAX)
      : html_(html), attribute_limit_(attribute_limit) {}

  // False: that was all. A tag that the text's end cuts off is left in `token`, with end 0.
  bool Next(HtmlToken* token);
  // After the start tag of an element whose content is no markup (style, script, title …): that content.
  std::string_view SkipText(std::string_view name);
  size_t position() const { return position_; }
  // False: the tag just read has no such attribute.
  bool FindAttribute(const HtmlToken& tag, std::string_view name, HtmlAttribute* attribute) const;

 private:
  bool ReadTag(HtmlToken* token);
  void SkipDeclaration();

  const std::string_view html_;
  const int attribute_limit_;
  size_t position_ = 0;
};

}  // namespace shared
