#include "entity/contact.h"

namespace entity {

void ContactDetail::SetFormattedName(std::string text) {
  fn.name = "FN";
  fn.value = std::move(text);
}

void ContactDetail::SetName(std::string text) {
  n = {.group = n.group, .name = "N", .params = n.params, .family = std::move(text)};
}

void ContactDetail::SetUid(std::string text) {
  uid.name = "UID";
  uid.value = std::move(text);
}

void ContactDetail::SetKind(std::string text) {
  kind.name = "X-QX-ADDRESSBOOK-KIND";
  kind.value = std::move(text);
}

void ContactDetail::SetOrganization(std::string organization, std::string unit) {
  org.name = "ORG";
  org.organization = std::move(organization);
  org.unit = std::move(unit);
  if (org.unit.empty()) org.further.clear();
}

void ContactDetail::SetTitle(std::string text) {
  title.name = "TITLE";
  title.value = std::move(text);
}

void ContactDetail::SetNote(std::string text) {
  note.name = "NOTE";
  note.value = std::move(text);
}

void ContactDetail::AddEmail(std::string address) {
  emails.push_back({.name = "EMAIL", .value = std::move(address)});
}

void ContactDetail::AddTel(std::string number) {
  tels.push_back({.name = "TEL", .value = std::move(number)});
}

void ContactDetail::AddAddress(ContactPostalAddress address) {
  address.name = "ADR";
  addresses.push_back(std::move(address));
}

void ContactDetail::AddMember(std::string uid) {
  members.push_back({.name = "X-QX-ADDRESSBOOK-MEMBER", .value = std::move(uid)});
}

std::set<std::string> ContactDetail::GetMembers() const {
  std::set<std::string> uids;
  for (const ContactDetailItem& member : members) uids.insert(member.value);
  return uids;
}

bool ContactDetail::IsNameFromAddress() const {
  if (fn.value.empty() || emails.empty()) return true;
  const std::string& address = emails.front().value;
  return emails.size() == 1 && (address == fn.value || address.substr(0, address.find('@')) == fn.value);
}

}  // namespace entity
