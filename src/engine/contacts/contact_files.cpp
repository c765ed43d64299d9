/*
 * Turns the bytes of vCard files, or one record of a table, into contacts that can be stored.
 * ReadContactCards brings UTF-16 to UTF-8, cuts the text into cards and sends each either to a
 * GroupReader or through Complete into the result; the groups are put together last, when the new
 * UIDs of the contacts are known. ReadContactRecord gathers the values of each field first and
 * fills the contact from them. Both ways end in Complete, which finds a name where none is given
 * and replaces the UID.
 */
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

// From each beginning to its end, or to the next beginning.
std::vector<std::string_view> SplitCards(std::string_view bytes) {
  // The cards are views into bytes, which must outlive them. None includes its END line, and a
  // last card that is cut off still counts.
  std::vector<std::string_view> cards;
  size_t begin = bytes.npos;
  for (size_t at = 0; at < bytes.size();) {
    const size_t end = std::min(bytes.find('\n', at), bytes.size());
    // Only the first 32 bytes of a line are copied, as a marker is short and a line with a picture
    // need not be.
    const std::string marker =
        platform::ToLowerAscii(shared::TrimAscii(bytes.substr(at, std::min<size_t>(end - at, 32))));
    const bool begins = marker.ends_with("begin:vcard");  // behind a byte order mark, too
    if (begin != bytes.npos && (begins || marker == "end:vcard")) {
      cards.push_back(bytes.substr(begin, at - begin));
      begin = bytes.npos;
    }
    if (begins) begin = at;
    at = end + 1;
  }
  if (begin != bytes.npos) cards.push_back(bytes.substr(begin));
  return cards;
}

bool IsGroupLine(const std::string& line) {
  const std::string lower = platform::ToLowerAscii(line);
  // Both ends are tested: "KIND:group" and an "X-" line ending in "KIND:group" count, a note that
  // merely ends so does not.
  return (lower.starts_with("kind") || lower.starts_with("x-")) && lower.ends_with("kind:group");
}

std::string MakeName(const ContactDetail& contact) {
  const entity::ContactName& n = contact.n;
  // Family "王" and given "小明" make "王小明"; "Anna", "M" and "Berg" make "Anna M Berg". Without any
  // part the organization serves, then what stands before the "@" of the first e-mail address,
  // then the first telephone.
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
  // The UID from the file is lost here, so ReadContactCards copies it before it calls this.
  contact->SetUid(platform::NewGuid());  // the file may come a second time
  contact->type = entity::kPersonalContact;
  return true;
}

// Of the columns of a table.
void SetNames(const std::string& whole, std::string given, const std::string& middle, const std::string& family,
              ContactDetail* contact) {
  // Beside a family name alone, "Name" is the given one.
  if (given.empty() && !family.empty() && whole.find(family) == whole.npos) given = whole;
  // An empty part is found in any text, so "Name" stands when there are no parts. With "Name"
  // "Anna" and family "Berg", given has become "Anna", "Berg" is missing from the whole, and
  // Complete makes "Anna Berg".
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
  void AddGroup(const std::vector<std::string>& card) {
    GroupCard& group = cards_.emplace_back();
    for (const std::string& text : card) {
      const ContactDetailItem line = vcard::ParseLine(text);
      if (line.name == "FN") group.name = shared::TrimAscii(vcard::Unescape(line.value));
      if (line.name.ends_with("MEMBER")) group.members.push_back(GetPlainUid(vcard::Unescape(line.value)));
    }
  }
  // To be called once, behind the last card, since it moves the groups out. Members whose UID no
  // contact of the file has are passed over, and a group card with none but such adds no group.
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

  // A member may be written as "urn:uuid:AB-1" where the contact's card says "ab-1"; both become
  // "ab-1".
  static std::string GetPlainUid(std::string_view uid) {
    constexpr std::string_view kScheme = "urn:uuid:";
    const std::string lower = platform::ToLowerAscii(shared::TrimAscii(uid));
    return lower.starts_with(kScheme) ? lower.substr(kScheme.size()) : lower;
  }
  static std::vector<std::string> SplitNames(std::string_view value) {
    std::vector<std::string> names;
    // i runs one step beyond the end, which closes the last name. "Work,A\,B" gives "Work" and
    // "A,B".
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

// Some programs put all values of a kind into one column. Their line ends become those of a card, which knows no "\r".
std::vector<std::string> SplitValues(std::string value) {
  constexpr std::string_view kBetween = ":::";
  std::vector<std::string> values;
  std::erase(value, '\r');
  // "a ::: b" gives "a" and "b". An empty value still yields one empty text, which AddUnique
  // drops.
  for (size_t begin = 0; begin <= value.size();) {
    const size_t end = std::min(value.find(kBetween, begin), value.size());
    values.emplace_back(shared::TrimAscii(std::string_view(value).substr(begin, end - begin)));
    begin = end + kBetween.size();
  }
  return values;
}

}  // namespace

ContactFile ReadContactCards(std::string_view bytes) {
  std::string converted;
  if (const std::string charset = shared::FindUtf16(bytes); !charset.empty()) {
    // The cards will be views into converted, so it has to live until the loop is done.
    converted = shared::ConvertCharsetToUtf8(bytes, charset);
    bytes = converted;
  }
  const std::string charset = shared::DetectCharset(bytes);
  ContactFile file;
  GroupReader groups;
  for (const std::string_view card : SplitCards(bytes)) {
    const std::vector<std::string> lines = vcard::ReadCardLines(card, charset);
    if (std::ranges::any_of(lines, IsGroupLine)) {
      groups.AddGroup(lines);
      continue;
    }
    std::string text;
    for (const std::string& line : lines) text += line + "\r\n";
    ContactDetail contact(entity::kPersonalContact);
    const bool is_person = vcard::ReadLines(text, &contact) && contact.type != entity::kContactGroup;
    const std::string uid = contact.uid.value;
    if (is_person && Complete(&contact)) {
      groups.AddContact(uid, contact);
      file.contacts.push_back(std::move(contact));
    } else {
      ++file.failed;
    }
  }
  file.groups = groups.Take();
  return file;
}

bool ReadContactRecord(const std::vector<std::string>& values, const std::vector<int>& fields, ContactDetail* contact) {
  using Parts = std::vector<std::string_view>;
  // texts needs no place for kNextAddressField, as that field goes into address; the range check
  // below keeps the index inside.
  std::vector<std::string> texts[kNextAddressField], address;
  const auto end_address = [&] {
    // The exchange leaves address empty, so the next one starts afresh and a second call adds
    // nothing.
    if (!address.empty()) contact->AddAddress({.street = Join(std::exchange(address, {}), " ")});
  };
  for (size_t i = 0; i < std::min(values.size(), fields.size()); ++i) {
    // Ignored columns are skipped before end_address, so one between street and town does not cut
    // the address in two.
    if (fields[i] <= kNoField || fields[i] > kNextAddressField) continue;
    // Street, town and country stand side by side; the next address follows behind something else.
    if (fields[i] != kAddressField) end_address();
    const bool is_address = fields[i] == kAddressField || fields[i] == kNextAddressField;
    const bool has_lines = fields[i] == kEmailField || fields[i] == kTelephoneField;  // each is a value of its own
    for (const std::string_view part : has_lines ? shared::SplitAndTrim(values[i], '\n') : Parts{values[i]}) {
      for (const std::string& value : SplitValues(std::string(part))) {
        // Fields address, address, next, address with "1 Elm St", "Oslo", "2 Oak St", "Bergen"
        // give "1 Elm St Oslo" and "2 Oak St Bergen". AddUnique keeps a town that is also named as
        // the province from appearing twice.
        AddUnique(value, is_address ? &address : &texts[fields[i]]);
      }
    }
  }
  end_address();
  // Company, department, position and the names take one value each; further ones are dropped.
  const auto first = [&](int field) { return texts[field].empty() ? std::string() : texts[field].front(); };
  for (std::string email : texts[kEmailField]) {
    if (shared::GetMailUser(email).empty()) std::erase(email, '"');     // a stray one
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
  // Names come last: Complete may need the organization, e-mail addresses or telephones set above
  // to make one.
  SetNames(first(kNameField), first(kGivenNameField), first(kMiddleNameField), first(kFamilyNameField), contact);
  return Complete(contact);
}

}  // namespace qx
