#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_meta.h"

namespace mime {

// The fields of a header. They point into the text that was parsed.
class MessageHeader {
 public:
  // Up to the first empty line. False: not one header field.
  bool Parse(std::string_view text);
  std::string_view Get(std::string_view name) const;  // first field of that name, raw; "" when missing
  std::vector<std::string_view> GetAll(std::string_view name) const;
  size_t size() const { return size_; }  // where the body begins
  void FillMailMeta(entity::MailMeta* meta) const;

 private:
  struct Field {
    std::string_view name, value;
  };
  std::vector<Field> fields_;
  size_t size_ = 0;
};

// Takes fields out of a raw message, with their continuation lines, and puts one in front.
void RemoveHeader(std::string* message, std::string_view name);
void AddHeader(std::string* message, std::string_view name, std::string_view value);

}  // namespace mime
