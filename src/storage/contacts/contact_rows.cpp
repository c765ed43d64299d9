/*
 * Turns a parsed card into the rows that the contact tables hold: one ContactEx row and a list of
 * ContactExData rows, one per value. Nothing is stored here. The contact is filled first, because
 * each value row copies its CID, account, type and time.
 */
#include "storage/contacts/contact_rows.h"

#include "entity/contact_value_kinds.h"
#include "platform/base/time.h"
#include "shared/pinyin.h"
#include "shared/text.h"
#include "storage/contacts/contact_text.h"

namespace storage {
namespace {

std::string JoinName(const entity::ContactName& name) {
  // Chinese, Japanese and Korean names are written family first and without a space; prefix,
  // additional name and suffix are left out.
  if (shared::ContainsCjk(name.family + name.given)) return name.family + name.given;
  std::string text;
  // Empty parts add no space: "Dr.", "Ann" and "Lee" with no additional name give "Dr. Ann Lee".
  for (const std::string* part : {&name.prefix, &name.given, &name.additional, &name.family, &name.suffix}) {
    if (!part->empty()) text += (text.empty() ? "" : " ") + *part;
  }
  return text;
}

std::string GetDisplayName(const entity::ContactDetail& detail) {
  // The card's own full name comes first, then the joined parts, then the first mail address. With
  // none of them the name is empty.
  if (!detail.fn.value.empty()) return detail.fn.value;
  const std::string name = JoinName(detail.n);
  return name.empty() && !detail.emails.empty() ? detail.emails.front().value : name;
}

}  // namespace

ContactRows MakeContactRows(const entity::VCard& vcard, const entity::ContactDetail& detail) {
  ContactRows rows;
  entity::ContactEx& contact = rows.contact;
  contact.CID = vcard.CID;
  contact.AccountId = vcard.AccountId;
  contact.Name = GetDisplayName(detail);
  contact.ContactType = detail.type;
  contact.Starred = detail.marked.value == "1";
  contact.InComplete = detail.IsNameFromAddress();
  contact.Grouping = detail.grouping.value;
  contact.Timestamp = platform::NowSeconds();
  contact.Uid = detail.uid.value;
  shared::NameSpelling spelling = shared::SpellName(contact.Name);
  contact.NameIndex = spelling.index_letter;

  const auto add = [&](entity::ContactValueKind kind, std::string value, std::string second = {}) {
    // A row needs one of the two texts: an organization with only a unit is kept, an empty title
    // is not.
    if (value.empty() && second.empty()) return;
    rows.values.push_back({.CID = contact.CID,
                           .AccountId = contact.AccountId,
                           .ContactType = contact.ContactType,
                           .MimeId = kind,
                           .Data = {std::move(value), std::move(second)},
                           .Timestamp = contact.Timestamp});
  };
  // The name has to be added first, because the next two lines reach its row by front(). They put
  // the initials and the full spelling where ContactExProvider::MatchContacts looks for them.
  add(entity::kNameValue, contact.NameIndex, contact.Name);
  rows.values.front().Data[2] = std::move(spelling.initials);
  rows.values.front().Data[3] = std::move(spelling.full);
  for (const entity::ContactDetailItem& tel : detail.tels) add(entity::kPhoneValue, tel.value);
  for (const entity::ContactDetailItem& email : detail.emails) add(entity::kEmailValue, email.value);
  for (const entity::ContactPostalAddress& address : detail.addresses) {
    add(entity::kAddressValue, FormatContactAddress(address));
  }
  add(entity::kOrganizationValue, detail.org.organization, detail.org.unit);
  add(entity::kTitleValue, detail.title.value);
  add(entity::kNoteValue, detail.note.value);
  return rows;
}

}  // namespace storage
