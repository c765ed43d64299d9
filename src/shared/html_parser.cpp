#include "shared/html_parser.h"

#include <gumbo.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/html_limits.h"
#include "shared/html_text.h"
#include "shared/text.h"

namespace shared {
namespace {

// A tree is tens of thousands of small pieces that go at once.
class Arena {
 public:
  void* Allocate(size_t size) {
    size = (size + kAlignment - 1) & ~(kAlignment - 1);
    if (size > free_) {
      const size_t chunk = std::max(size, next_chunk_);
      next_chunk_ = std::min(next_chunk_ * 2, kLargestChunk);
      chunks_.push_back(std::make_unique_for_overwrite<char[]>(chunk));
      position_ = chunks_.back().get();
      free_ = chunk;
    }
    free_ -= size;
    return std::exchange(position_, position_ + size);
  }

 private:
  static constexpr size_t kAlignment = 16, kLargestChunk = 1 << 20;

  std::vector<std::unique_ptr<char[]>> chunks_;
  char* position_ = nullptr;
  size_t free_ = 0, next_chunk_ = 16 << 10;
};

bool HasValue(const GumboAttribute* attribute) {
  const GumboStringPiece& value = attribute->original_value;
  // Without "=" the parser gives the name for the value.
  return value.length > 0 && value.data != attribute->original_name.data;
}

// The value of a class attribute that also holds this class.
std::string MergeClassValue(const GumboAttribute& attribute, std::string_view class_name) {
  const std::string_view written(attribute.original_value.data, attribute.original_value.length);
  if (!HasValue(&attribute)) return '"' + std::string(class_name) + '"';
  const bool quoted = written[0] == '"' || written[0] == '\'';
  std::string_view rest = attribute.value;
  while (!rest.empty()) {
    rest = TrimAscii(rest);
    const size_t end = std::ranges::find_if(rest, IsAsciiSpace) - rest.begin();
    if (rest.substr(0, end) == class_name) return std::string(written);
    rest.remove_prefix(end);
  }
  if (quoted) {
    return written[0] + std::string(class_name) + (written.size() > 2 ? " " : "") + std::string(written.substr(1));
  }
  std::string merged = '"' + std::string(class_name) + ' ';
  for (const char c : written) c == '"' ? merged += "&quot;" : merged += c;
  return merged + '"';
}

// Elements of these begin a part of another language, in which the parser can lose its place and end the program. For a
// mail they are elements like others: it reads them under names of the same length that mean nothing.
struct ForeignName {
  std::string_view own, harmless;
};
constexpr ForeignName kForeignNames[] = {{"svg", "s-g"}, {"math", "m-th"}};

// Calls `change` with the position of each name that may be one of a tag, whatever stands around it: where a tag begins
// is for the parser to say.
template <class Change>
void ForEachName(std::string_view text, std::string_view name, Change change) {
  for (size_t at = text.find('<'); at != text.npos; at = text.find('<', at)) {
    at += text.substr(at + 1, 1) == "/" ? 2 : 1;
    if (platform::EqualsIgnoringCase(text.substr(std::min(at, text.size()), name.size()), name)) change(at);
  }
}

// `hidden` holds the text if there are any.
std::string_view HideForeignNames(std::string_view text, std::string* hidden) {
  for (const ForeignName& name : kForeignNames) {
    ForEachName(text, name.own, [&](size_t at) {
      if (hidden->empty()) *hidden = text;
      hidden->replace(at, name.harmless.size(), name.harmless);
    });
  }
  return hidden->empty() ? text : *hidden;
}

// The parser's own copies, which lie in the arena.
void ShowForeignNames(const char* text) {
  for (const ForeignName& name : kForeignNames) {
    ForEachName(text, name.harmless, [&](size_t at) { name.own.copy(const_cast<char*>(text) + at, name.own.size()); });
  }
}

// Not in tags, but in texts and values, such as a drawing that stands within an address.
void ShowForeignNames(const GumboNode* root) {
  for (HtmlWalk walk(root); walk.Next();) {
    const GumboNode* node = walk.node();
    if (!walk.entering()) continue;
    if (node->type != GUMBO_NODE_ELEMENT && node->type != GUMBO_NODE_TEMPLATE) {
      ShowForeignNames(node->v.text.text);
      continue;
    }
    const GumboVector& attributes = node->v.element.attributes;
    for (unsigned i = 0; i < attributes.length; ++i) {
      ShowForeignNames(static_cast<const GumboAttribute*>(attributes.data[i])->value);
    }
  }
}

}  // namespace

struct GumboParser::Tree {
  Arena arena;
  std::string hidden;                  // the text, where it has foreign names
  std::optional<std::string> limited;  // what was parsed in place of the text
  GumboOutput* output = nullptr;       // lives in the arena
};

GumboParser::GumboParser(std::string_view source, std::string_view charset)
    : text_(ConvertHtmlToUtf8(source, charset, &converted_)) {
  if (text_.starts_with("\xEF\xBB\xBF")) text_.remove_prefix(3);
  if (text_.size() > 1'000'000'000) {  // the parser counts in 32 bits
    LOG(ERROR) << "Parse html failed: " << text_.size() << " bytes";
    return;
  }
  tree_ = std::make_unique<Tree>();
  const std::string_view text = HideForeignNames(text_, &tree_->hidden);
  tree_->limited = LimitMarkup(text);
  if (tree_->limited) LOG(WARNING) << "Parse html: too much markup, some of it is ignored";
  const std::string_view parsed = tree_->limited ? *tree_->limited : text;
  GumboOptions options = kGumboDefaultOptions;
  options.max_errors = 0;  // each would copy the whole path to its element
  options.userdata = &tree_->arena;
  options.allocator = [](void* arena, size_t size) { return static_cast<Arena*>(arena)->Allocate(size); };
  options.deallocator = [](void*, void*) {};
  tree_->output = gumbo_parse_with_options(&options, parsed.data(), parsed.size());
  if (!tree_->hidden.empty()) ShowForeignNames(tree_->output->root);
}

GumboParser::~GumboParser() = default;

const GumboNode* GumboParser::GetRoot() const {
  return tree_ ? tree_->output->root : nullptr;
}

const GumboNode* GumboParser::GetDocument() const {
  return tree_ ? tree_->output->document : nullptr;
}

std::string ApplyHtmlEdits(std::string_view text, std::vector<HtmlEdit> edits) {
  std::ranges::stable_sort(edits, {}, [](const HtmlEdit& edit) { return std::pair(edit.position, edit.length); });
  std::string result;
  size_t done = 0;
  for (const HtmlEdit& edit : edits) {
    if (edit.position < done || edit.position + edit.length > text.size()) continue;
    result.append(text, done, edit.position - done).append(edit.text);
    done = edit.position + edit.length;
  }
  return result.append(text, done);
}

bool HtmlWalk::Next() {
  if (!node_) {
    node_ = root_;
    return entering_ = root_ != nullptr;
  }
  const bool is_element = node_->type == GUMBO_NODE_ELEMENT || node_->type == GUMBO_NODE_TEMPLATE;
  if (entering_ && is_element) {
    open_.push_back({node_, std::exchange(skip_, false) ? node_->v.element.children.length : 0});
  } else if (!entering_) {
    open_.pop_back();
  }
  if (open_.empty()) return false;
  Level& level = open_.back();
  const GumboVector& children = level.node->v.element.children;
  entering_ = level.next_child < children.length;
  node_ = entering_ ? static_cast<const GumboNode*>(children.data[level.next_child++]) : level.node;
  return true;
}

bool MakeAddClassEdit(const GumboNode* node, std::string_view class_name, HtmlEdit* edit) {
  if (!node || node->type != GUMBO_NODE_ELEMENT || class_name.empty()) return false;
  const GumboElement& element = node->v.element;
  if (element.original_tag.length == 0) return false;
  const GumboAttribute* attribute = gumbo_get_attribute(&element.attributes, "class");
  if (!attribute) {
    GumboStringPiece name = element.original_tag;
    gumbo_tag_from_original_text(&name);
    *edit = {element.start_pos.offset + 1 + name.length, 0, " class=\"" + std::string(class_name) + '"'};
    return true;
  }
  const GumboStringPiece& last = HasValue(attribute) ? attribute->original_value : attribute->original_name;
  *edit = {attribute->name_start.offset, static_cast<size_t>(last.data + last.length - attribute->original_name.data),
           "class=" + MergeClassValue(*attribute, class_name)};
  return true;
}

}  // namespace shared
