#include "engine/contacts/contact_files.h"

#include <algorithm>

#include "engine/contacts/contact_fields.h"
#include "entity/vcard.h"
#include "entity/vcard_lines.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "shared/address_text.h"
#include "shared/charset.h"
#include "shared/text.h"

namespace qx {
namespace {

using entity::ContactDetail;
using entity::ContactDetailItem;

constexpr int kPersonal = 1, kGroup = 3;  // ContactDetail::type

// What the older version says about a value beside the line's name.
struct Parameters {
  std::string kept;  // in the words of version 3.0
  std::string charset;
  bool quoted_printable = false;
};

Parameters ReadParameters(std::string_view text) {
  Parameters result;
  while (!text.empty()) {
    const std::string_view one = text.substr(0, text.find(';'));
    text.remove_prefix(std::min(text.size(), one.size() + 1));
    const size_t equals = one.find('=');
    const std::string name = platform::ToLowerAscii(one.substr(0, std::min(equals, one.size())));
    const std::string value = equals == one.npos ? name : platform::ToLowerAscii(one.substr(equals + 1));
    if (name == "charset") {
      result.charset = value;
    } else if (value == "quoted-printable") {
      result.quoted_printable = true;
    } else if (!one.empty() && value != "8bit" && value != "7bit") {
      if (!result.kept.empty()) result.kept += ';';
      result.kept += value == "base64"    ? "ENCODING=b"
                     : equals == one.npos ? "TYPE=" + std::string(one)
                                          : std::string(one);
    }
  }
  return result;
}

bool IsQuotedPrintable(std::string_view line) {
  line = line.substr(0, 256);  // it is asked again for each piece of a line that may be endless
  const std::string head = platform::ToLowerAscii(line.substr(0, line.find(':')));
  return head.find("quoted-printable") != head.npos;
}

int HexValue(char c) {
  return c >= '0' && c <= '9' ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
}

// Line breaks become those of a card.
std::string DecodeQuotedPrintable(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    const int high = text[i] == '=' && i + 2 < text.size() ? HexValue(text[i + 1]) : -1;
    const int low = high < 0 ? -1 : HexValue(text[i + 2]);
    const char c = low < 0 ? text[i] : static_cast<char>(high * 16 + low);
    if (low >= 0) i += 2;
    if (c == '\n') {
      decoded += "\\n";
    } else if (c != '\r') {
      decoded += c;
    }
  }
  return decoded;
}

// Unfolded as bytes, since a fold may lie within a character.
std::vector<std::string> SplitFile(std::string_view bytes) {
  std::vector<std::string> lines;
  while (!bytes.empty()) {
    std::string_view line = bytes.substr(0, bytes.find('\n'));
    bytes.remove_prefix(std::min(bytes.size(), line.size() + 1));
    if (line.ends_with('\r')) line.remove_suffix(1);
    const bool soft = !lines.empty() && lines.back().ends_with('=') && IsQuotedPrintable(lines.back());
    if (soft) {
      lines.back().pop_back();
      lines.back() += line;
    } else if (!lines.empty() && (line.starts_with(' ') || line.starts_with('\t'))) {
      lines.back() += line.substr(1);
    } else {
      lines.emplace_back(line);
    }
  }
  return lines;
}

// The same line as version 3.0 has it, in UTF-8.
std::string ConvertLine(const std::string& line, const std::string& file_charset) {
  const ContactDetailItem item = vcard::ParseLine(line);
  if (item.name.empty()) return "";
  const Parameters parameters = ReadParameters(item.params);
  std::string value = parameters.quoted_printable ? DecodeQuotedPrintable(item.value) : item.value;
  const bool ascii = std::ranges::all_of(value, [](char c) { return static_cast<signed char>(c) >= 0; });
  if (!ascii) {
    const bool own = !parameters.charset.empty() || parameters.quoted_printable;
    value = shared::ConvertCharsetToUtf8(value, own ? parameters.charset : file_charset);
  }
  if (item.name == "TEL" && value.starts_with("tel:")) value.erase(0, 4);  // version 4.0
  return (item.group.empty() ? "" : item.group + ".") + item.name +
         (parameters.kept.empty() ? "" : ";" + parameters.kept) + ":" + value;
}

bool IsGroupLine(const std::string& line) {
  const std::string lower = platform::ToLowerAscii(line);
  return (lower.starts_with("kind") || lower.starts_with("x-")) && lower.ends_with("kind:group");
}

std::string MakeName(const ContactDetail& contact) {
  const entity::ContactName& n = contact.n;
  const bool chinese = shared::ContainsCjk(n.family + n.given);
  std::string name = chinese ? n.family + n.additional + n.given : n.given;
  for (const std::string* const part : {&n.additional, &n.family}) {
    if (!chinese && !part->empty()) name += (name.empty() ? "" : " ") + *part;
  }
  if (name.empty()) name = contact.org.organization;
  if (name.empty() && !contact.emails.empty()) {
    const std::string& address = contact.emails.front().value;
    name = address.substr(0, address.find('@'));
  }
  return name.empty() && !contact.tels.empty() ? contact.tels.front().value : name;
}

// False: there is nothing by which it could be called.
bool Complete(ContactDetail* contact) {
  if (shared::TrimAscii(contact->fn.value).empty()) contact->SetFormattedName(MakeName(*contact));
  if (contact->fn.value.empty()) return false;
  if (contact->n.name.empty()) contact->SetName(contact->fn.value);
  contact->SetUid(platform::NewGuid());  // the file may come a second time
  contact->type = kPersonal;
  return true;
}

// Of the columns of a table.
void SetNames(const std::string& whole, std::string given, const std::string& middle, const std::string& family,
              ContactDetail* contact) {
  // Beside a family name alone, "Name" is the given one.
  if (given.empty() && !family.empty() && whole.find(family) == whole.npos) given = whole;
  const bool complete = whole.find(given) != whole.npos && whole.find(family) != whole.npos;
  contact->SetFormattedName(complete ? whole : "");  // then made of its parts
  if (given.empty() && family.empty()) return;
  contact->SetName(family);
  contact->n.given = given;
  contact->n.additional = middle;
}

// Some programs write a card for each group, others the names of a contact's groups into his own card.
class GroupReader {
 public:
  void AddContact(const std::string& uid_in_file, const ContactDetail& contact) {
    uids_[GetPlainUid(uid_in_file)] = contact.uid.value;
    for (const ContactDetailItem& line : contact.others) {
      if (line.name != "CATEGORIES") continue;
      for (const std::string& name : SplitNames(line.value)) groups_[name].insert(contact.uid.value);
    }
  }
  void AddGroup(std::string_view card) {
    GroupCard& group = cards_.emplace_back();
    for (const std::string& text : vcard::SplitLines(card)) {
      const ContactDetailItem line = vcard::ParseLine(text);
      if (line.name == "FN") group.name = shared::TrimAscii(vcard::Unescape(line.value));
      if (line.name.ends_with("MEMBER")) group.members.push_back(GetPlainUid(vcard::Unescape(line.value)));
    }
  }
  std::map<std::string, std::set<std::string>> Take() {
    for (const GroupCard& card : cards_) {
      for (const std::string& member : card.members) {
        if (const auto uid = uids_.find(member); uid != uids_.end()) groups_[card.name].insert(uid->second);
      }
    }
    groups_.erase("");
    groups_.erase("myContacts");  // by which one provider marks everybody
    return std::move(groups_);
  }

 private:
  struct GroupCard {
    std::string name;
    std::vector<std::string> members;
  };

  static std::string GetPlainUid(std::string_view uid) {
    constexpr std::string_view kScheme = "urn:uuid:";
    const std::string lower = platform::ToLowerAscii(shared::TrimAscii(uid));
    return lower.starts_with(kScheme) ? lower.substr(kScheme.size()) : lower;
  }
  static std::vector<std::string> SplitNames(std::string_view value) {
    std::vector<std::string> names;
    for (size_t begin = 0, i = 0; i <= value.size(); ++i) {
      if (i < value.size() && value[i] == '\\') {
        ++i;  // what follows is part of the name
      } else if (i == value.size() || value[i] == ',') {
        names.emplace_back(shared::TrimAscii(vcard::Unescape(value.substr(begin, i - begin))));
        begin = i + 1;
      }
    }
    return names;
  }

  std::map<std::string, std::string> uids_;  // in the file, and here
  std::vector<GroupCard> cards_;             // a member may stand behind them
  std::map<std::string, std::set<std::string>> groups_;
};

void AddUnique(const std::string& text, std::vector<std::string>* texts) {
  if (!text.empty() && std::ranges::find(*texts, text) == texts->end()) texts->push_back(text);
}

std::string Join(const std::vector<std::string>& texts, const char* between) {
  std::string joined;
  for (const std::string& text : texts) joined += (joined.empty() ? "" : between) + text;
  return joined;
}

// Some programs put all values of a kind into one column.
std::vector<std::string> SplitValues(std::string_view value) {
  constexpr std::string_view kBetween = ":::";
  std::vector<std::string> values;
  for (size_t begin = 0; begin <= value.size();) {
    const size_t end = std::min(value.find(kBetween, begin), value.size());
    values.emplace_back(shared::TrimAscii(value.substr(begin, end - begin)));
    begin = end + kBetween.size();
  }
  return values;
}

}  // namespace

ContactFile ReadContactCards(std::string_view bytes) {
  std::string converted;
  if (const std::string charset = shared::FindUtf16(bytes); !charset.empty()) {
    converted = shared::ConvertCharsetToUtf8(bytes, charset);
    bytes = converted;
  }
  const std::string file_charset = shared::DetectCharset(bytes);
  ContactFile file;
  GroupReader groups;
  std::string card;
  bool inside = false, group = false;
  const auto finish = [&] {
    if (!std::exchange(inside, false)) return;
    if (group) return groups.AddGroup(card);
    ContactDetail contact(kPersonal);
    const bool is_person = vcard::ReadLines(card, &contact) && contact.type != kGroup;
    const std::string uid = contact.uid.value;
    if (is_person && Complete(&contact)) {
      groups.AddContact(uid, contact);
      file.contacts.push_back(std::move(contact));
    } else {
      ++file.failed;
    }
  };
  for (const std::string& line : SplitFile(bytes)) {
    const std::string marker = platform::ToLowerAscii(shared::TrimAscii(line));
    if (marker.ends_with("begin:vcard")) {  // behind a byte order mark, too
      finish();
      inside = true;
      group = false;
      card = "BEGIN:VCARD\r\n";
    } else if (marker == "end:vcard") {
      finish();
    } else if (inside) {
      group |= IsGroupLine(line);
      if (const std::string text = ConvertLine(line, file_charset); !text.empty()) card += text + "\r\n";
    }
  }
  finish();
  file.groups = groups.Take();
  return file;
}

bool ReadContactRecord(const std::vector<std::string>& values, const std::vector<int>& fields, ContactDetail* contact) {
  std::vector<std::string> texts[kNextAddressField], address;
  const auto end_address = [&] {
    if (!address.empty()) contact->AddAddress({.street = Join(std::exchange(address, {}), " ")});
  };
  for (size_t i = 0; i < std::min(values.size(), fields.size()); ++i) {
    if (fields[i] <= kNoField || fields[i] > kNextAddressField) continue;
    // Street, town and country stand side by side; the next address follows behind something else.
    if (fields[i] != kAddressField) end_address();
    const bool is_address = fields[i] == kAddressField || fields[i] == kNextAddressField;
    for (const std::string& value : SplitValues(values[i])) AddUnique(value, is_address ? &address : &texts[fields[i]]);
  }
  end_address();
  const auto first = [&](int field) { return texts[field].empty() ? std::string() : texts[field].front(); };
  for (const std::string& email : texts[kEmailField]) {
    if (!shared::GetMailUser(email).empty()) contact->AddEmail(email);  // such columns also say "SMTP"
  }
  for (const std::string& number : texts[kTelephoneField]) {
    if (number.find_first_of("0123456789") != number.npos) contact->AddTel(number);  // and "Mobile"
  }
  if (!first(kCompanyField).empty() || !first(kDepartmentField).empty()) {
    contact->SetOrganization(first(kCompanyField), first(kDepartmentField));
  }
  if (!first(kPositionField).empty()) contact->SetTitle(first(kPositionField));
  if (!texts[kNoteField].empty()) contact->SetNote(Join(texts[kNoteField], "\n"));
  SetNames(first(kNameField), first(kGivenNameField), first(kMiddleNameField), first(kFamilyNameField), contact);
  return Complete(contact);
}

}  // namespace qx
