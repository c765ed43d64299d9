#pragma once

#include <string>
#include <string_view>

#include "shared/html_safety.h"

struct GumboInternalNode;

namespace shared {

class GumboParser;

// Writes a parsed mail anew, in UTF-8 and with every element closed, so that nothing of it reaches into the text that
// will stand around it. What is written comes from the tree alone, never from the text: browsers must read the same
// elements in it that were judged here.
class HTMLRewriter {
 public:
  enum Flags : int {
    kNoActiveContent = 0x2,  // nothing that runs, embeds, leaves the page, or names an address of ours; no comments
    kNoFrames = 0x4,
    kNoConditionalComments = 0x8,
    kNoBase = 0x10,
    kNoTemplates = 0x20,
    kNoContentType = 0x40,
    kBodyOnly = 0x200,  // the body element; the head's style elements stand in styles()
    kForPage = kNoActiveContent | kNoFrames | kNoBase | kBodyOnly
  };

  // find_part: pictures that are parts of the mail get the addresses that it gives.
  HTMLRewriter(const GumboParser& parser, int flags, PartFinder find_part = {});

  std::string& html() { return html_; }
  std::string& styles() { return styles_; }

 private:
  enum class Treatment { kWrite, kOnlyContent, kDrop };

  Treatment Judge(const GumboInternalNode* node) const;
  void Write(const GumboInternalNode* root);
  void WriteDocumentType(const GumboInternalNode* document);
  void WriteStartTag(const GumboInternalNode* node);
  void WriteValue(std::string_view name, std::string_view value);
  void WriteText(const GumboInternalNode* node);
  void CollectStyles(const GumboInternalNode* head);
  std::string MakeStyle(std::string_view written) const;

  const int flags_;
  const PartFinder find_part_;
  std::string html_, styles_;
};

}  // namespace shared
