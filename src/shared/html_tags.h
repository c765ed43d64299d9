#pragma once

#include <cstdint>
#include <string_view>

namespace shared {

// One tag as it stands in a text.
struct HtmlTag {
  size_t begin = 0, end = 0;  // from "<" to behind ">"
  std::string_view name;
  bool closing = false;
  int attributes = 0;
  size_t excess = 0;  // where the attribute after the limit begins, 0 for none
};

// Walks over the tags of a text in their order, the way the HTML standard cuts a text into tags, comments and text.
class HtmlTagReader {
 public:
  explicit HtmlTagReader(std::string_view html, int attribute_limit) : html_(html), attribute_limit_(attribute_limit) {}

  bool Next(HtmlTag* tag);
  // After the start tag of an element whose content is text (style, script, title …): that content.
  std::string_view SkipText(std::string_view name);
  size_t position() const { return position_; }

 private:
  void SkipDeclaration();
  void ReadAttributes(HtmlTag* tag);

  const std::string_view html_;
  const int attribute_limit_;
  size_t position_ = 0;
};

}  // namespace shared
