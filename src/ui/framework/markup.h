#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace ui {

class MarkupDocument;

// One element. Valid while its document is there and not loaded anew.
class MarkupNode {
 public:
  MarkupNode() = default;
  bool IsValid() const { return document_ != nullptr; }
  std::string_view GetName() const;
  MarkupNode GetSibling() const;
  MarkupNode GetChild() const;
  bool HasChildren() const { return GetChild().IsValid(); }

  int GetAttributeCount() const;
  std::string_view GetAttributeName(int index) const;  // "" for an index out of range
  std::string_view GetAttributeValue(int index) const;
  std::string_view GetAttributeValue(std::string_view name) const;  // "" when there is none

 private:
  friend class MarkupDocument;
  MarkupNode(const MarkupDocument* document, size_t element) : document_(document), element_(element) {}
  const MarkupDocument* document_ = nullptr;
  size_t element_ = 0;
};

// Reads the part of XML that skins use: elements, attributes in double quotes, comments, the five named entities.
class MarkupDocument {
 public:
  MarkupDocument() = default;
  MarkupDocument(const MarkupDocument&) = delete;
  bool Load(std::string text);
  bool LoadFromFile(const std::string& path);  // a relative path is a resource
  void Release();
  MarkupNode GetRoot() const;
  const std::string& error() const { return error_; }              // why the last load failed
  const std::string& error_place() const { return error_place_; }  // the text there

 private:
  friend class MarkupNode;
  friend class MarkupParser;
  struct Attribute {
    std::string_view name, value;
  };
  struct Element {
    std::string_view name;
    size_t first_child = 0, next_sibling = 0;  // 0: none
    size_t first_attribute = 0, attribute_count = 0;
  };

  std::string text_;  // parsed in place: names and values point into it
  std::vector<Element> elements_;
  std::vector<Attribute> attributes_;
  std::string error_, error_place_;
};

}  // namespace ui
