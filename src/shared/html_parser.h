#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct GumboInternalNode;  // <gumbo.h> calls it GumboNode

namespace shared {

// Replaces `length` bytes of a text. Positions are those of tokens and of the tree.
struct HtmlEdit {
  size_t position = 0, length = 0;
  std::string text;
};

// The tree of one HTML text. Making it is most of the work that a mail's HTML gives: whoever needs no tree reads tokens
// (shared/html_tokens.h), whoever has one hands it on. Mail is changed by edits of its text, never written anew from
// the tree, except where it is cleaned for a page.
class GumboParser {
 public:
  // A UTF-8 text is parsed where it is, so it must outlive the parser; any other is converted first.
  explicit GumboParser(std::string_view source, std::string_view charset = "utf-8");
  ~GumboParser();
  GumboParser(const GumboParser&) = delete;

  const GumboInternalNode* GetRoot() const;      // the html element; null: there is no tree
  const GumboInternalNode* GetDocument() const;  // its parent, with the document type
  std::string_view text() const { return text_; }

 private:
  struct Tree;

  std::string converted_;
  std::string_view text_;  // without a byte-order mark
  std::unique_ptr<Tree> tree_;
};

// In any order; one that overlaps another is left out.
std::string ApplyHtmlEdits(std::string_view text, std::vector<HtmlEdit> edits);

// Goes through a tree in the order of its text. No recursion, since mails nest as deep as they like.
class HtmlWalk {
 public:
  explicit HtmlWalk(const GumboInternalNode* root) : root_(root) {}

  // The next step: into a node, or out of an element behind its last child. False: that was all.
  bool Next();
  const GumboInternalNode* node() const { return node_; }
  bool entering() const { return entering_; }
  void SkipChildren() { skip_ = true; }  // of the element just entered; it is left next

 private:
  struct Level {
    const GumboInternalNode* node;
    unsigned next_child;
  };

  const GumboInternalNode* const root_;
  const GumboInternalNode* node_ = nullptr;
  bool entering_ = false, skip_ = false;
  std::vector<Level> open_;
};

// Adds a class name to an element's start tag. False: the node is no element that stands in the text.
bool MakeAddClassEdit(const GumboInternalNode* node, std::string_view class_name, HtmlEdit* edit);

}  // namespace shared
