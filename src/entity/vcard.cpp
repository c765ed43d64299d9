#include "entity/vcard.h"

#include <map>
#include <utility>

#include "entity/vcard_lines.h"
#include "platform/base/log.h"

namespace vcard {
namespace {

using entity::ContactDetail;
using entity::ContactDetailItem;
using entity::ContactName;
using entity::ContactOrganization;
using entity::ContactPostalAddress;

struct ItemProperty {
  const char* name;
  uint32_t flag;
  ContactDetailItem ContactDetail::*item;
};
constexpr ItemProperty kItems[] = {
    {"VERSION", kVersion, &ContactDetail::version},
    {"FN", kFormattedName, &ContactDetail::fn},
    {"TITLE", kTitle, &ContactDetail::title},
    {"ROLE", kRole, &ContactDetail::role},
    {"GROUPING", kGrouping, &ContactDetail::grouping},
    {"MARKED", kMarked, &ContactDetail::marked},
    {"NOTE", 0, &ContactDetail::note},
    {"UID", kUid, &ContactDetail::uid},
    {"X-QX-ADDRESSBOOK-KIND", kKind, &ContactDetail::kind},
};

struct ListProperty {
  const char* name;
  uint32_t flag;
  std::vector<ContactDetailItem> ContactDetail::*items;
};
constexpr ListProperty kLists[] = {
    {"EMAIL", kEmailOrTel, &ContactDetail::emails},
    {"TEL", kEmailOrTel, &ContactDetail::tels},
    {"X-QX-ADDRESSBOOK-MEMBER", kMember, &ContactDetail::members},
};

// Components in their order on the line.
constexpr std::string ContactName::*kNameParts[] = {&ContactName::family, &ContactName::given, &ContactName::additional,
                                                    &ContactName::prefix, &ContactName::suffix};
constexpr std::string ContactOrganization::*kOrganizationParts[] = {&ContactOrganization::organization,
                                                                    &ContactOrganization::unit};
constexpr std::string ContactPostalAddress::*kAddressParts[] = {
    &ContactPostalAddress::po_box,   &ContactPostalAddress::extended, &ContactPostalAddress::street,
    &ContactPostalAddress::locality, &ContactPostalAddress::region,   &ContactPostalAddress::postal_code,
    &ContactPostalAddress::country};

// Splits at the semicolons that are not escaped.
std::vector<std::string> SplitComponents(std::string_view value) {
  std::vector<std::string> components;
  size_t begin = 0;
  for (size_t i = 0; i <= value.size(); ++i) {
    if (i < value.size() && value[i] == '\\') {
      ++i;
    } else if (i == value.size() || value[i] == ';') {
      components.push_back(Unescape(value.substr(begin, i - begin)));
      begin = i + 1;
    }
  }
  if (begin < value.size()) components.push_back(Unescape(value.substr(begin)));  // a backslash at the very end
  return components;
}

// whole: the component that takes a value without semicolons.
template <class Record, size_t N>
void FillParts(const ContactDetailItem& line, std::string Record::*const (&parts)[N], std::string Record::*whole,
               Record* record) {
  *record = {};
  record->group = line.group;
  record->name = line.name;
  record->params = line.params;
  std::vector<std::string> components = SplitComponents(line.value);
  if (components.size() == 1) {
    record->*whole = std::move(components.front());
    return;
  }
  for (size_t i = 0; i < std::min(N, components.size()); ++i) record->*parts[i] = std::move(components[i]);
}

bool TakeLine(ContactDetailItem line, ContactDetail* contact) {
  if (line.name.starts_with("X-ADDRESSBOOKSERVER-")) {
    VLOG(2) << line.name;
    return line.name != "X-ADDRESSBOOKSERVER-KIND" && line.name != "X-ADDRESSBOOKSERVER-MEMBER";
  }
  if (line.name == "BEGIN" || line.name == "END") {
    contact->flags |= line.name == "BEGIN" ? kBegin : kEnd;
    return true;
  }
  if (line.name == "N") {
    contact->flags |= kName;
    FillParts(line, kNameParts, &ContactName::given, &contact->n);
    return true;
  }
  if (line.name == "ORG") {
    contact->flags |= kOrganization;
    FillParts(line, kOrganizationParts, &ContactOrganization::organization, &contact->org);
    const std::vector<std::string> components = SplitComponents(line.value);
    for (size_t i = std::size(kOrganizationParts); i < components.size(); ++i) {  // units of the unit
      if (!components[i].empty()) contact->org.unit += ";" + components[i];
    }
    return true;
  }
  if (line.name == "ADR") {
    contact->flags |= kAddress;
    FillParts(line, kAddressParts, &ContactPostalAddress::street, &contact->addresses.emplace_back());
    return true;
  }
  if (const auto* known = std::ranges::find(kItems, line.name, &ItemProperty::name); known != std::end(kItems)) {
    contact->flags |= known->flag;
    if (known->flag == kKind) contact->type = 3;
    line.value = Unescape(line.value);
    contact->*known->item = std::move(line);
    return true;
  }
  if (const auto* known = std::ranges::find(kLists, line.name, &ListProperty::name); known != std::end(kLists)) {
    contact->flags |= known->flag;
    line.value = Unescape(line.value);
    (contact->*known->items).push_back(std::move(line));
    return true;
  }
  if (!line.name.empty()) contact->others.push_back(std::move(line));
  return true;
}

// A card may have several of these, a record has one field for each.
bool IsRepeatable(std::string_view name) {
  constexpr std::string_view kRepeatable[] = {"ORG", "TITLE", "ROLE", "GROUPING", "NOTE"};
  return std::ranges::find(kRepeatable, name) != std::end(kRepeatable);
}

class Writer {
 public:
  void Put(std::string_view line) { AppendLine(line, &text_); }
  template <class Record>
  void PutProperty(const Record& record, const std::string& value) {
    if (record.name.empty()) return;
    Put((record.group.empty() ? "" : record.group + ".") + record.name +
        (record.params.empty() ? "" : ";" + record.params) + ":" + value);
  }
  void PutItem(const ContactDetailItem& item) { PutProperty(item, Escape(item.value)); }
  void PutItems(const std::vector<ContactDetailItem>& items) {
    for (const ContactDetailItem& item : items) PutItem(item);
  }
  template <class Record, size_t N>
  void PutParts(const Record& record, std::string Record::*const (&parts)[N]) {
    std::string value = Escape(record.*parts[0]);
    for (size_t i = 1; i < N; ++i) value += ";" + Escape(record.*parts[i]);
    PutProperty(record, value);
  }
  void PutOrganization(const ContactOrganization& record) {
    std::string value = Escape(record.organization) + ";";
    for (const char& c : record.unit) value += c == ';' ? ";" : Escape({&c, 1});
    PutProperty(record, value);
  }
  std::string Take() { return std::move(text_); }

 private:
  std::string text_;
};

}  // namespace

bool ReadLines(std::string_view text, ContactDetail* contact) {
  contact->flags = 0;
  const std::vector<std::string> lines = SplitLines(text);
  std::map<std::string, ContactDetailItem> in_fields;  // by name, as they were written
  for (const std::string& text_of_line : lines) {
    ContactDetailItem line = ParseLine(text_of_line);
    if (IsRepeatable(line.name)) {
      ContactDetailItem earlier = std::exchange(in_fields[line.name], line);
      if (!IsBlank(earlier.value)) contact->others.push_back(std::move(earlier));
    }
    if (!TakeLine(std::move(line), contact)) return false;
  }
  return !lines.empty();
}

void WriteVCard(const ContactDetail& contact, std::string* text) {
  Writer writer;
  writer.Put("BEGIN:VCARD");
  writer.Put("VERSION:3.0");
  writer.PutItem(contact.fn);
  writer.PutParts(contact.n, kNameParts);
  for (const ContactDetailItem& item : contact.others) {
    if (IsRepeatable(item.name)) writer.PutProperty(item, item.value);  // before the field, which is to be read again
  }
  writer.PutOrganization(contact.org);
  for (const ContactDetailItem* item : {&contact.title, &contact.role, &contact.grouping, &contact.marked}) {
    writer.PutItem(*item);
  }
  writer.PutItems(contact.emails);
  writer.PutItems(contact.tels);
  for (const ContactPostalAddress& address : contact.addresses) writer.PutParts(address, kAddressParts);
  for (const ContactDetailItem* item : {&contact.note, &contact.uid, &contact.kind}) writer.PutItem(*item);
  writer.PutItems(contact.members);
  for (const ContactDetailItem& item : contact.others) {
    if (!IsRepeatable(item.name)) writer.PutProperty(item, item.value);
  }
  writer.Put("END:VCARD");
  *text = writer.Take();
}

}  // namespace vcard
