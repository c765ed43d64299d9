#include "ui/framework/markup.h"

#include <algorithm>
#include <utility>

#include "ui/framework/resource_package.h"

namespace ui {
namespace {

constexpr size_t kMostBytes = 4 << 20;
constexpr int kMostDepth = 100;
constexpr size_t kMostAttributes = 64, kMostPlace = 49;
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

bool IsBlank(char c) {
  return static_cast<unsigned char>(c) <= ' ';
}

bool IsNameCharacter(char c) {
  return c == '_' || c == ':' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
         static_cast<unsigned char>(c) >= 0x80;
}

}  // namespace

// Walks the text once. Values are decoded in place, which never makes them longer.
class MarkupParser {
 public:
  explicit MarkupParser(MarkupDocument* document) : document_(*document), text_(document->text_) {}

  bool Parse() {
    if (text_.starts_with(kByteOrderMark)) at_ = kByteOrderMark.size();
    document_.elements_.emplace_back();  // so that 0 is none
    return ParseLevel(0, 0);
  }

 private:
  bool Fail(const char* reason) {
    document_.error_ = reason;
    document_.error_place_ = text_.substr(std::min(at_, text_.size()), kMostPlace);
    return false;
  }

  bool AtEnd() const { return at_ >= text_.size(); }
  bool StartsWith(std::string_view what) const { return std::string_view(text_).substr(at_).starts_with(what); }
  void SkipBlanks() {
    while (!AtEnd() && IsBlank(text_[at_])) ++at_;
  }
  void SkipBehind(std::string_view what) {
    const size_t found = text_.find(what, at_);
    at_ = found == text_.npos ? text_.size() : found + what.size();
  }
  std::string_view TakeName() {
    const size_t begin = at_;
    while (!AtEnd() && IsNameCharacter(text_[at_])) ++at_;
    return std::string_view(text_).substr(begin, at_ - begin);
  }

  // The elements below `parent`, up to its end tag.
  bool ParseLevel(size_t parent, int depth) {
    if (depth > kMostDepth) return Fail("Too many levels");
    for (size_t previous = 0;;) {
      SkipBlanks();
      if (AtEnd()) return parent <= 1 || Fail("Expected start tag");  // the first element needs no end
      if (text_[at_] != '<') return Fail("Expected start tag");
      if (StartsWith("</")) return true;
      if (StartsWith("<!") || StartsWith("<?")) {
        SkipBehind(text_[at_ + 1] == '!' ? "->" : "?>");
        continue;
      }
      ++at_;
      const size_t element = document_.elements_.size();
      document_.elements_.emplace_back();
      size_t& link = previous ? document_.elements_[previous].next_sibling : document_.elements_[parent].first_child;
      link = previous = element;
      if (!ParseElement(element, depth)) return false;
    }
  }

  bool ParseElement(size_t element, int depth) {
    SkipBlanks();
    const std::string_view name = TakeName();
    if (name.empty() || AtEnd()) return Fail("Error parsing element name");
    document_.elements_[element].name = name;
    if (text_[at_] == '/') ++at_;  // an empty element has a blank or an attribute before its "/>"
    if (!ParseAttributes(&document_.elements_[element])) return false;
    if (StartsWith("/>")) {
      at_ += 2;
      return true;
    }
    if (AtEnd() || text_[at_] != '>') return Fail("Expected start-tag closing");
    at_ = std::min(text_.find('<', at_), text_.size());  // text means nothing
    if (!ParseLevel(element, depth + 1)) return false;
    return AtEnd() || ParseEndTag(name);
  }

  bool ParseEndTag(std::string_view name) {
    at_ += 2;
    SkipBlanks();
    if (TakeName() != name) return Fail("Unmatched closing tag");
    SkipBlanks();
    if (AtEnd() || text_[at_] != '>') return Fail("Unmatched closing tag");
    ++at_;
    return true;
  }

  bool ParseAttributes(MarkupDocument::Element* element) {
    element->first_attribute = document_.attributes_.size();
    for (;;) {
      SkipBlanks();
      if (AtEnd() || text_[at_] == '>' || text_[at_] == '/') return true;
      const std::string_view name = TakeName();
      SkipBlanks();
      if (name.empty() || AtEnd() || text_[at_] != '=') return Fail("Error while parsing attributes");
      ++at_;
      SkipBlanks();
      if (AtEnd() || text_[at_] != '"') return Fail("Expected attribute value");
      const size_t begin = ++at_;
      at_ = text_.find('"', begin);
      if (at_ == text_.npos) return Fail("Error while parsing attribute string");
      const std::string_view value = Decode(begin, at_++);
      if (element->attribute_count == kMostAttributes) continue;
      document_.attributes_.push_back({name, value});
      ++element->attribute_count;
    }
  }

  std::string_view Decode(size_t begin, size_t end) {
    static constexpr std::pair<std::string_view, char> kEntities[] = {
        {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
    size_t to = begin;
    for (size_t from = begin; from < end;) {
      const std::string_view rest = std::string_view(text_).substr(from, end - from);
      const auto* entity =
          std::ranges::find_if(kEntities, [&](const auto& one) { return rest.starts_with(one.first); });
      if (text_[from] == '&' && entity != std::end(kEntities)) {
        text_[to++] = entity->second;
        from += entity->first.size();
      } else {
        text_[to++] = text_[from++];
      }
    }
    return std::string_view(text_).substr(begin, to - begin);
  }

  MarkupDocument& document_;
  std::string& text_;
  size_t at_ = 0;
};

bool MarkupDocument::Load(std::string text) {
  Release();
  text_ = std::move(text);
  if (MarkupParser(this).Parse()) return true;
  const std::string error = error_, place = error_place_;
  Release();
  error_ = error;
  error_place_ = place;
  return false;
}

bool MarkupDocument::LoadFromFile(const std::string& path) {
  Release();
  const std::string full = path.starts_with('/') ? path : ResolveResourcePath(path);
  std::optional<std::string> text = ReadResource(full);
  if (text && !text->empty() && text->size() <= kMostBytes) return Load(*std::move(text));
  error_ = !text ? "Error opening file" : text->empty() ? "File is empty" : "File too large";
  return false;
}

void MarkupDocument::Release() {
  text_.clear();
  elements_.clear();
  attributes_.clear();
  error_.clear();
  error_place_.clear();
}

MarkupNode MarkupDocument::GetRoot() const {
  return elements_.size() > 1 ? MarkupNode(this, 1) : MarkupNode();
}

std::string_view MarkupNode::GetName() const {
  return document_ ? document_->elements_[element_].name : std::string_view();
}

MarkupNode MarkupNode::GetSibling() const {
  const size_t next = document_ ? document_->elements_[element_].next_sibling : 0;
  return next ? MarkupNode(document_, next) : MarkupNode();
}

MarkupNode MarkupNode::GetChild() const {
  const size_t child = document_ ? document_->elements_[element_].first_child : 0;
  return child ? MarkupNode(document_, child) : MarkupNode();
}

int MarkupNode::GetAttributeCount() const {
  return document_ ? static_cast<int>(document_->elements_[element_].attribute_count) : 0;
}

std::string_view MarkupNode::GetAttributeName(int index) const {
  if (index < 0 || index >= GetAttributeCount()) return {};
  return document_->attributes_[document_->elements_[element_].first_attribute + index].name;
}

std::string_view MarkupNode::GetAttributeValue(int index) const {
  if (index < 0 || index >= GetAttributeCount()) return {};
  return document_->attributes_[document_->elements_[element_].first_attribute + index].value;
}

std::string_view MarkupNode::GetAttributeValue(std::string_view name) const {
  for (int i = 0; i < GetAttributeCount(); ++i) {
    if (GetAttributeName(i) == name) return GetAttributeValue(i);
  }
  return {};
}

}  // namespace ui
