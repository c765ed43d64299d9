/*
 * Reads XML into a tree of plain Element values with libxml2. ParseDocument first has FindExcess
 * scan the raw text for oversized tags, comments, references and counts, so that the parser does
 * not meet them: kWhole then refuses the document, otherwise the text is cut there and the parser
 * recovers what stands before. ToElement copies the parsed tree, which is freed when ParseDocument
 * returns. The lookup functions work on the copy alone.
 */
#include "shared/xml.h"

#include <libxml/parser.h>

#include <algorithm>
#include <charconv>
#include <memory>

#include "platform/base/log.h"
#include "shared/text.h"

namespace shared {
namespace {

const char* ToChars(const xmlChar* text) {
  return reinterpret_cast<const char*>(text);
}

// The parser bounds the depth.
xml::Element ToElement(const xmlNode* node) {
  xml::Element element;
  element.name = ToChars(node->name);
  for (const xmlAttr* attribute = node->properties; attribute; attribute = attribute->next) {
    // Only the first node of the value is read. A value without nodes, or one that begins with an
    // unexpanded entity, gives "".
    const xmlNode* value = attribute->children;
    const bool is_text = value && value->type == XML_TEXT_NODE;
    element.attributes.emplace_back(ToChars(attribute->name), is_text ? ToChars(value->content) : "");
  }
  for (const xmlNode* child = node->children; child; child = child->next) {
    if (child->type == XML_ELEMENT_NODE) {
      element.children.push_back(ToElement(child));
    } else if ((child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE) && element.children.empty()) {
      // Text counts only up to the first child element: of "<a>x<b/>y</a>" the text is "x". Text
      // and CDATA before it are joined.
      element.text += ToChars(child->content);
    }
  }
  return element;
}

constexpr std::string_view kData = "<![CDATA[";
constexpr size_t kLongestComment = 4 << 10;  // and reference

// Of the tag that begins here, or of what looks like one.
size_t FindEnd(std::string_view text, size_t begin) {
  const std::string_view rest = text.substr(begin);
  // The result is where the closing mark begins, not what follows it. If the mark is missing, the
  // tag reaches to the end of the text.
  const auto find = [&](std::string_view mark, size_t from) { return std::min(text.find(mark, from), text.size()); };
  if (rest.starts_with("<!--")) return find("-->", begin + 4);
  if (rest.starts_with("<?")) return find("?>", begin + 2);
  if (rest.starts_with(kData)) return find("]]>", begin + kData.size());
  char quote = 0;  // in which ">" is a letter like others
  size_t end = begin;
  for (; end < text.size() && (quote || text[end] != '>'); ++end) {
    const char c = text[end];
    // Only the sign that opened a quotation closes it: in a="it's > b" neither the apostrophe nor
    // the ">" ends anything.
    if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? '\0' : c;
  }
  return end;
}

// Between tags, from `begin` on.
size_t FindEndlessReference(std::string_view text, size_t begin) {
  for (size_t end = begin; (begin = text.find('&', end)) != text.npos;) {
    // A "&" without ";" is measured to the end of the text given here, which FindExcess cuts at
    // the next "<".
    end = std::min(text.find(';', begin), text.size());
    if (end - begin > kLongestComment) break;
  }
  // This is npos when the search ran out of references, otherwise the place of the one that is too
  // long.
  return begin;
}

}  // namespace

namespace xml {

// Gives the place where the first excess begins, or npos. It is a rough scan without any check of
// nesting; whether the document is well formed is left to the parser.
size_t FindExcess(std::string_view text) {
  constexpr size_t kLongestTag = 16 << 10, kMostElements = 2'000'000;
  size_t elements = 0;
  for (size_t end = 0;;) {
    const size_t begin = std::min(text.find('<', end), text.size());
    // The text is cut only at its back, so the position found is valid in the whole text, too.
    const size_t reference = FindEndlessReference(text.substr(0, begin), end);
    if (reference != text.npos || begin == text.size()) return reference;
    end = FindEnd(text, begin);
    const std::string_view tag = text.substr(begin, end - begin);
    // The part in brackets is where a document declares entities of its own. A DOCTYPE without it
    // passes.
    if (tag.starts_with("<!DOCTYPE") && tag.contains('[')) return begin;
    const bool is_data = tag.starts_with(kData);
    const size_t longest = tag.starts_with("<!--") ? kLongestComment : kLongestTag;
    if (tag.size() > longest && !is_data) return begin;
    // Attributes are counted by their "=": <a b="1" c="2"> adds 3. One inside a value counts as
    // well, so the sum may be too high but not too low. Closing tags add nothing, and a CDATA
    // section adds 1 whatever its length.
    if (!tag.starts_with("</")) elements += 1 + (is_data ? 0 : std::ranges::count(tag, '='));
    if (elements > kMostElements) return begin;
  }
}

std::optional<Element> ParseDocument(std::string_view text, Strictness strictness) {
  if (const size_t excess = FindExcess(text); excess != text.npos) {
    LOG(ERROR) << "The xml has too much of something";
    if (strictness == kWhole) return std::nullopt;
    // The cut leaves elements open; XML_PARSE_RECOVER, set below for this case, lets the parser
    // keep what it has read.
    text = text.substr(0, excess);
  }
  // Entities of the document's own stay unexpanded, and nothing is fetched.
  const int options =
      XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | (strictness == kWhole ? 0 : XML_PARSE_RECOVER);
  // libxml2 takes the length as an int, hence the limit on it. The pointer frees the document on
  // every return below.
  const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
      xmlReadMemory(text.data(), static_cast<int>(std::min<size_t>(text.size(), INT32_MAX)), nullptr, nullptr, options),
      xmlFreeDoc);
  const xmlNode* root = document ? xmlDocGetRootElement(document.get()) : nullptr;
  if (!root) {
    LOG(ERROR) << "Parse xml failed";
    return std::nullopt;
  }
  return ToElement(root);
}

const Element* FindElement(const Element& root, std::string_view path) {
  const Element* element = &root;
  // The path starts below `root`, whose own name is not part of it. Each step takes the first
  // child of that name and does not go back: if only the second "a" has a "b", "a/b" gives null.
  // The result points into `root` and lives no longer than it.
  for (const std::string_view name : SplitAndTrim(path, '/')) {
    const auto child = std::ranges::find(element->children, name, &Element::name);
    if (child == element->children.end()) return nullptr;
    element = &*child;
  }
  return element;
}

std::string GetElementText(const Element* element) {
  // Null is accepted, so the result of FindElement can be passed in directly.
  return element ? element->text : std::string();
}

std::string GetAttribute(const Element& element, std::string_view name) {
  const auto found = std::ranges::find(element.attributes, name, &std::pair<std::string, std::string>::first);
  // An attribute that is missing and one that is empty look the same to the caller.
  return found == element.attributes.end() ? "" : found->second;
}

}  // namespace xml

}  // namespace shared
