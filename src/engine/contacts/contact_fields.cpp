#include "engine/contacts/contact_fields.h"

#include <initializer_list>
#include <iterator>

#include "platform/base/ascii.h"

namespace qx {

std::string_view GetContactFieldName(int field) {
  static constexpr std::string_view kNames[] = {"", "姓名", "公司", "部门", "职位", "邮箱", "电话", "地址", "备注"};
  return field > 0 && field < std::ssize(kNames) ? kNames[field] : "";
}

// An e-mail column may be headed "邮件地址", so addresses of mail are looked for first.
ContactField GuessContactField(std::string_view header) {
  struct Keywords {
    ContactField field;
    std::initializer_list<std::string_view> words;
  };
  static const Keywords kKeywords[] = {
      {kEmailField, {"邮箱", "邮件", "mail"}},
      {kNameField, {"姓名", "name"}},
      {kDepartmentField, {"部门"}},
      {kPositionField, {"职位"}},
      {kTelephoneField, {"电话", "手机", "座机", "phone", "tel", "mobile"}},
      {kAddressField, {"住址", "地址", "add", "城市", "国家", "省", "市", "邮政编码", "街道"}},
      {kNoteField, {"备注"}},
      {kCompanyField, {"公司"}},
  };
  const std::string lower = platform::ToLowerAscii(header);
  for (const auto& [field, words] : kKeywords) {
    for (const std::string_view word : words) {
      if (lower.find(word) != std::string::npos) return field;
    }
  }
  return kNoField;
}

}  // namespace qx
