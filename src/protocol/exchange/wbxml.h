#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/exchange/wbxml_names.h"

// The binary XML of ActiveSync. Texts are bytes here, so that mails arrive and leave as they are.
namespace as {

struct Element {
  Tag tag{0, 0};
  std::string text;
  std::vector<Element> children;

  Element* Find(Tag child);  // the first; null for none
  // Both leave the value as it is when there is no such child. The text goes over, without a copy.
  void Take(Tag child, std::string* value);
  void Read(Tag child, int* value);
  int ToInt(int otherwise = 0) const;
};

// None: it is broken or cut, or larger than any honest answer.
std::optional<Element> ReadWbxml(std::string_view data);

// For the log: without passwords, policy keys and the texts of mails.
std::string WBXMLToXML(std::string_view data);

class WbxmlWriter {
 public:
  void Add(Tag tag);                         // <Tag/>
  void Add(Tag tag, std::string_view text);  // up to a NUL, which would end it anyway
  void Add(Tag tag, int number) { Add(tag, std::string_view(std::to_string(number))); }
  void AddOpaque(Tag tag, std::string_view bytes);  // whatever they are
  template <std::invocable AddChildren>
  void Add(Tag tag, AddChildren add_children) {
    Begin(tag, true);
    add_children();
    End();
  }
  std::string Take() { return std::move(data_); }

 private:
  void Begin(Tag tag, bool has_content);
  void End();

  std::string data_{"\x03\x01\x6a\x00", 4};  // version 1.3, no public id, UTF-8, no table of strings
  uint8_t page_ = 0;
};

}  // namespace as
