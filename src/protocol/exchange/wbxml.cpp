#include "protocol/exchange/wbxml.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>

namespace as {
namespace {

enum Token : uint8_t { kSwitchPage = 0x00, kEnd = 0x01, kEntity = 0x02, kText = 0x03, kOpaque = 0xc3 };
constexpr uint8_t kHasContent = 0x40, kHasAttributes = 0x80, kTokenBits = 0x3f;
constexpr int kMostDepth = 32;
constexpr int kMostElements = 1'000'000;  // some hundred for each mail of a page

// Texts of a table, which this protocol does not use, are refused: a short answer could name a long one again and
// again. So all texts together are no longer than the answer.
class Reader {
 public:
  explicit Reader(std::string_view data) : rest_(data) {}

  std::optional<Element> Read() {
    uint32_t public_id = 0, charset = 0, table_size = 0;
    uint8_t version = 0;
    if (!TakeByte(&version) || !TakeNumber(&public_id)) return {};
    if (public_id == 0 && !TakeNumber(&public_id)) return {};  // its name is in the table
    std::string_view table;
    if (!TakeNumber(&charset) || !TakeNumber(&table_size) || !TakeBytes(table_size, &table)) return {};
    uint8_t token = 0;
    Element root;
    if (!TakeTag(&token) || !ReadElement(token, 0, &root)) return {};
    return root;
  }

 private:
  // The next token that is no change of the page.
  bool TakeTag(uint8_t* token) {
    while (TakeByte(token)) {
      if (*token != kSwitchPage) return true;
      if (!TakeByte(&page_)) return false;
    }
    return false;
  }

  bool ReadElement(uint8_t token, int depth, Element* element) {
    const uint8_t name = token & kTokenBits;
    if (name < kFirstToken || token & kHasAttributes || depth > kMostDepth || ++elements_ > kMostElements) return false;
    element->tag = Tag(page_, name);
    if (!(token & kHasContent)) return true;
    while (TakeTag(&token)) {
      if (token == kEnd) return true;
      const bool done = IsText(token) ? ReadText(token, &element->text)
                                      : ReadElement(token, depth + 1, &element->children.emplace_back());
      if (!done) return false;
    }
    return false;
  }

  static bool IsText(uint8_t token) { return token == kText || token == kOpaque || token == kEntity; }

  bool ReadText(uint8_t token, std::string* text) {
    std::string_view piece;
    uint32_t number = 0;
    if (token == kText) return TakeTerminated(&piece) && Append(piece, text);
    if (!TakeNumber(&number)) return false;
    if (token == kOpaque) return TakeBytes(number, &piece) && Append(piece, text);
    if (number > 0x10ffff) return false;
    char bytes[U8_MAX_LENGTH];
    size_t size = 0;
    U8_APPEND_UNSAFE(bytes, size, number);
    return Append({bytes, size}, text);
  }
  static bool Append(std::string_view piece, std::string* text) {
    text->append(piece);
    return true;
  }

  bool TakeTerminated(std::string_view* text) {
    const size_t end = rest_.find('\0');
    if (end == std::string_view::npos) return false;
    *text = rest_.substr(0, end);
    rest_.remove_prefix(end + 1);
    return true;
  }
  bool TakeBytes(size_t size, std::string_view* bytes) {
    if (size > rest_.size()) return false;
    *bytes = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return true;
  }
  bool TakeByte(uint8_t* byte) {
    std::string_view one;
    if (!TakeBytes(1, &one)) return false;
    *byte = static_cast<uint8_t>(one[0]);
    return true;
  }
  bool TakeNumber(uint32_t* number) {
    uint64_t value = 0;
    uint8_t byte = 0x80;
    while (byte & 0x80) {
      if (!TakeByte(&byte) || value >> 25) return false;
      value = value << 7 | (byte & 0x7f);
    }
    *number = static_cast<uint32_t>(value);
    return true;
  }

  std::string_view rest_;
  uint8_t page_ = 0;
  int elements_ = 0;
};

std::string NameOf(Tag tag) {
  const auto page = std::ranges::find(kCodePages, tag.page, &CodePage::number);
  if (page != std::end(kCodePages)) {
    std::string_view rest = page->tokens;
    for (int token = kFirstToken; !rest.empty(); ++token) {
      const size_t end = std::min(rest.find(' '), rest.size());
      if (token == tag.token) return std::string(page->name) + ":" + std::string(rest.substr(0, end));
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
  }
  return "page" + std::to_string(tag.page) + ":" + std::to_string(tag.token);
}

// Folders, ids and counts, but no keys and passwords. On the other pages stands what people write.
bool MayBeRead(Tag tag) {
  constexpr uint8_t kPages[] = {0, 5, 7, 13, 14, 18};
  constexpr Tag kSecrets[] = {"Provision:PolicyKey", "Settings:DevicePassword", "Settings:Password"};
  constexpr Tag kOthers[] = {"Email:DateReceived", "Email:Read", "ComposeMail:Status"};
  const auto is_in = [&](const auto& list, const auto& value) {
    return std::ranges::find(list, value) != std::end(list);
  };
  return is_in(kPages, tag.page) ? !is_in(kSecrets, tag) : is_in(kOthers, tag);
}

void AddXml(const Element& element, int depth, std::string* out) {
  constexpr size_t kMostText = 200;
  const std::string name = NameOf(element.tag);
  out->append(2 * static_cast<size_t>(depth), ' ');
  *out += "<" + name + ">";
  const size_t shown = MayBeRead(element.tag) ? kMostText : 0;
  *out += element.text.substr(0, shown);
  if (element.text.size() > shown) *out += "…";
  if (!element.children.empty()) {
    *out += "\n";
    for (const Element& child : element.children) AddXml(child, depth + 1, out);
    out->append(2 * static_cast<size_t>(depth), ' ');
  }
  *out += "</" + name + ">\n";
}

}  // namespace

Element* Element::Find(Tag child) {
  const auto found = std::ranges::find(children, child, &Element::tag);
  return found == children.end() ? nullptr : &*found;
}

void Element::Take(Tag child, std::string* value) {
  if (Element* const found = Find(child)) *value = std::move(found->text);
}

void Element::Read(Tag child, int* value) {
  if (const Element* const found = Find(child)) *value = found->ToInt(*value);
}

int Element::ToInt(int otherwise) const {
  int value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() ? value : otherwise;
}

std::optional<Element> ReadWbxml(std::string_view data) {
  return Reader(data).Read();
}

std::string WBXMLToXML(std::string_view data) {
  const std::optional<Element> root = ReadWbxml(data);
  if (!root) return "unreadable, " + std::to_string(data.size()) + " bytes";
  std::string text;
  AddXml(*root, 0, &text);
  return text;
}

void WbxmlWriter::Add(Tag tag) {
  Begin(tag, false);
}

void WbxmlWriter::Add(Tag tag, std::string_view text) {
  text = text.substr(0, text.find('\0'));
  Begin(tag, !text.empty());
  if (text.empty()) return;
  data_ += static_cast<char>(kText);
  data_ += text;
  data_ += '\0';
  End();
}

void WbxmlWriter::AddOpaque(Tag tag, std::string_view bytes) {
  Begin(tag, true);
  data_ += static_cast<char>(kOpaque);
  for (int shift = 28; shift > 0; shift -= 7) {
    if (bytes.size() >> shift) data_ += static_cast<char>(0x80 | (bytes.size() >> shift & 0x7f));
  }
  data_ += static_cast<char>(bytes.size() & 0x7f);
  data_ += bytes;
  End();
}

void WbxmlWriter::Begin(Tag tag, bool has_content) {
  if (tag.page != page_) {
    page_ = tag.page;
    data_ += static_cast<char>(kSwitchPage);
    data_ += static_cast<char>(page_);
  }
  data_ += static_cast<char>(tag.token | (has_content ? kHasContent : 0));
}

void WbxmlWriter::End() {
  data_ += static_cast<char>(kEnd);
}

}  // namespace as
