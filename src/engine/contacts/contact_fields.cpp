/*
 * Guesses from the headers of an imported table which contact field each column holds.
 * GuessContactField first asks GetNameField for a part of a name, then looks for keywords in the
 * header as SeparateWords has spelt it, and the first row of the list with a match decides.
 * SeparateAddresses works on all columns together, since only their neighbours show where one
 * address ends and the next begins. Nothing is kept between calls.
 */
#include "engine/contacts/contact_fields.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <set>

#include "platform/base/ascii.h"

namespace qx {

std::string_view GetContactFieldName(int field) {
  static constexpr std::string_view kNames[] = {"", "姓名", "公司", "部门", "职位", "邮箱", "电话", "地址", "备注"};
  // The names stand in the order of ContactField, 0 to 8; the parts of a name and
  // kNextAddressField lie behind them and yield "" like a number out of range.
  return field > 0 && field < std::ssize(kNames) ? kNames[field] : "";
}

ContactField GetNameField(std::string_view header) {
  std::string name = platform::ToLowerAscii(header);
  std::erase_if(name, [](char c) { return c == ' ' || c == '_' || c == '-'; });
  const auto is = [&name](std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
  };
  // The whole header has to match: "First_Name" and "first-name" are found as "firstname", "First
  // name of spouse" is not. Whatever is unknown comes back as kNameField, even "Phone".
  if (is({"firstname", "givenname", "forename", "名", "名字"})) return kGivenNameField;
  if (is({"middlename", "additionalname", "中间名"})) return kMiddleNameField;
  if (is({"lastname", "familyname", "surname", "姓", "姓氏"})) return kFamilyNameField;
  return kNameField;
}

// " business tel" of "Business_Tel" and "BusinessTel".
std::string SeparateWords(std::string_view header) {
  std::string words = " ";
  bool was_small = false;
  for (const char c : header) {
    // Only a capital behind a small letter begins a word, so "Home Tel" gets no second blank.
    if (was_small && c >= 'A' && c <= 'Z') words += ' ';
    words += c == '_' ? ' ' : c;
    was_small = c >= 'a' && c <= 'z';
  }
  return platform::ToLowerAscii(words);
}

// An e-mail column may be headed "邮件地址", so addresses of mail are looked for first. What other words end with, as
// "hotel" does, has a blank before it.
ContactField GuessContactField(std::string_view header) {
  struct Keywords {
    ContactField field;
    std::initializer_list<std::string_view> words;
  };
  // The order of the rows matters: "Company Name" must meet "company name" before "name", and
  // "Mailing Street" must meet "mailing" before "mail".
  static const Keywords kKeywords[] = {
      // Of other people, or about another column
      {kNoField, {"assistant", "manager", "spouse", "助理", "经理", "配偶", "phonetic", "yomi", "拼音", "label"}},
      {kNoField, {"prefix", "suffix", "nick", "昵称", "mail display name", "邮件显示名"}},
      {kAddressField, {"mailing"}},
      {kEmailField, {"邮箱", "邮件", "mail"}},
      {kCompanyField, {"company name", "organization name", "organization 1 - name"}},
      {kNameField, {"姓名", "name"}},
      {kDepartmentField, {"部门", "department"}},
      {kPositionField, {"职位", "职务", "job title", "organization title", "position"}},
      {kTelephoneField, {"电话", "手机", "座机", "phone", " tel", "mobile"}},
      {kAddressField, {"住址", "地址", " add", "城市", "国家", "省", "市", "邮政编码", "街道"}},
      {kAddressField, {"street", " city", " state", "province", "country", "postal code", "zip"}},
      {kNoteField, {"备注", "附注", "notes"}},
      {kCompanyField, {"公司", "单位", "company", "organization"}},
  };
  if (const ContactField part = GetNameField(header); part != kNameField) return part;
  const std::string lower = SeparateWords(header);
  for (const auto& [field, words] : kKeywords) {
    for (const std::string_view word : words) {
      if (lower.find(word) != std::string::npos) return field;
    }
  }
  return kNoField;
}

void SeparateAddresses(const std::vector<std::string>& columns, std::vector<int>* fields) {
  const auto get_place = [](std::string_view header) -> std::string {
    const std::string lower = platform::ToLowerAscii(header);
    if (const size_t end = lower.find(" - "); end != lower.npos) return lower.substr(0, end);  // "Address 2 - City"
    for (const char* const place :
         {"home", "work", "business", "other", "家庭", "住宅", "公司", "单位", "商务", "其他"}) {
      if (lower.find(place) != lower.npos) return place;
    }
    return "";
  };
  const size_t count = std::min(columns.size(), fields->size());
  std::set<std::string> in_parts;
  const auto is_whole = [&](size_t i) { return platform::ToLowerAscii(columns[i]).ends_with("formatted"); };
  for (size_t i = 0; i < count; ++i) {
    // Collected before the second loop, as a formatted column may stand ahead of its parts.
    // "Address 1 - Formatted" is dropped if there is an "Address 1 - City", and kept if nothing
    // else has that place.
    if ((*fields)[i] == kAddressField && !is_whole(i)) in_parts.insert(get_place(columns[i]));
  }
  std::string last;
  for (size_t i = 0; i < count; ++i) {
    if ((*fields)[i] != kAddressField) continue;
    std::string place = get_place(columns[i]);
    if (is_whole(i) && in_parts.contains(place)) {  // the same once more
      (*fields)[i] = kNoField;
      continue;
    }
    // For "Home Street", "Home City", "Business Street" the third gets kNextAddressField, as
    // "business" follows "home". A column without a place stays with the address before it.
    if (!last.empty() && !place.empty() && place != last) (*fields)[i] = kNextAddressField;
    if (!place.empty()) last = std::move(place);
  }
}

}  // namespace qx
