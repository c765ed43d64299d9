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
    const xmlNode* value = attribute->children;
    const bool is_text = value && value->type == XML_TEXT_NODE;
    element.attributes.emplace_back(ToChars(attribute->name), is_text ? ToChars(value->content) : "");
  }
  for (const xmlNode* child = node->children; child; child = child->next) {
    if (child->type == XML_ELEMENT_NODE) {
      element.children.push_back(ToElement(child));
    } else if ((child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE) && element.children.empty()) {
      element.text += ToChars(child->content);
    }
  }
  return element;
}

}  // namespace

namespace xml {

std::optional<Element> ParseDocument(std::string_view text, Strictness strictness) {
  // Entities of the document's own stay unexpanded, and nothing is fetched.
  const int options =
      XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | (strictness == kWhole ? 0 : XML_PARSE_RECOVER);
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
  for (const std::string_view name : SplitAndTrim(path, '/')) {
    const auto child = std::ranges::find(element->children, name, &Element::name);
    if (child == element->children.end()) return nullptr;
    element = &*child;
  }
  return element;
}

std::string GetElementText(const Element* element) {
  return element ? element->text : std::string();
}

std::string GetAttribute(const Element& element, std::string_view name) {
  const auto found = std::ranges::find(element.attributes, name, &std::pair<std::string, std::string>::first);
  return found == element.attributes.end() ? "" : found->second;
}

}  // namespace xml

}  // namespace shared
