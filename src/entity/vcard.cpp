/*
 * Reads the lines of a vCard into a ContactDetail and writes them back, keeping what other
 * programs put there. ReadLines first turns foreign group lines into ours, then TakeLine sorts the
 * lines into fields or, where there is no room, into others. Besides, contact->lines keeps lines
 * that went into fields as they stood. WriteVCard builds its lines from the fields and others, and
 * looks each up among those kept, so that an unchanged property goes out in its old wording. What
 * is in others was never unescaped and is written without Escape.
 */
#include "entity/vcard.h"

#include <map>
#include <set>
#include <utility>

#include "entity/vcard_lines.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"

namespace vcard {
namespace {

using entity::ContactDetail;
using entity::ContactDetailItem;
using entity::ContactName;
using entity::ContactOrganization;
using entity::ContactPostalAddress;

// Ties a name to the field it fills and the flag that records it, so that TakeLine needs no branch
// for each. A later line of the same name replaces the field.
struct ItemProperty {
  const char* name;
  uint32_t flag;
  ContactDetailItem ContactDetail::*item;
};
// NOTE has the flag 0: the flags do not tell whether a card has a note.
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

// By these other programs know a group, and its members by their UIDs.
constexpr char kOthersKind[] = "X-ADDRESSBOOKSERVER-KIND", kOthersMember[] = "X-ADDRESSBOOKSERVER-MEMBER";
// Put before a member's UID for the other programs and taken off again by TakeOthersGroup.
constexpr std::string_view kUuid = "urn:uuid:";

// Components in their order on the line.
constexpr std::string ContactName::*kNameParts[] = {&ContactName::family, &ContactName::given, &ContactName::additional,
                                                    &ContactName::prefix, &ContactName::suffix};
constexpr std::string ContactOrganization::*kOrganizationParts[] = {&ContactOrganization::organization,
                                                                    &ContactOrganization::unit};
constexpr std::string ContactPostalAddress::*kAddressParts[] = {
    &ContactPostalAddress::po_box,   &ContactPostalAddress::extended, &ContactPostalAddress::street,
    &ContactPostalAddress::locality, &ContactPostalAddress::region,   &ContactPostalAddress::postal_code,
    &ContactPostalAddress::country};

// Where the component begins, with its semicolon; those that are escaped separate nothing. The value's end: there are
// not so many.
size_t FindComponent(std::string_view value, size_t index) {
  // In "a\;b;c" with index 1, the backslash at 1 skips the semicolon at 2, and the one at 4 is
  // returned. Index 0 gives 0.
  size_t i = 0;
  for (; i < value.size() && index > 0; ++i) {
    if (value[i] == '\\') {
      ++i;
    } else if (value[i] == ';' && --index == 0) {
      return i;
    }
  }
  // A backslash at the very end moves i beyond the value, hence the limit.
  return std::min(i, value.size());
}

// The views point into the caller's text, which has to outlive them. There is always at least one
// component: an empty value gives one empty one, and "a;" gives "a" and an empty one.
std::vector<std::string_view> SplitComponents(std::string_view value) {
  std::vector<std::string_view> components;
  for (bool more = true; more;) {
    const size_t end = FindComponent(value, 1);
    components.push_back(value.substr(0, end));
    more = end < value.size();
    value.remove_prefix(std::min(end + 1, value.size()));
  }
  return components;
}

// whole: the component that takes a value without semicolons.
template <class Record, size_t N>
void FillParts(const ContactDetailItem& line, std::string Record::*const (&parts)[N], std::string Record::*whole,
               Record* record) {
  *record = {};
  // These are kept so that the property can be written with the same group, name and parameters.
  record->group = line.group;
  record->name = line.name;
  record->params = line.params;
  const std::vector<std::string_view> components = SplitComponents(line.value);
  // Without a semicolon the value is not split by position: "N:John Smith" goes into the given
  // name, not the family name.
  if (components.size() == 1) {
    record->*whole = Unescape(components.front());
    return;
  }
  for (size_t i = 0; i < std::min(N, components.size()); ++i) record->*parts[i] = Unescape(components[i]);
}

// False means that the card as a whole is not to be taken. TakeOthersGroup has already rewritten
// the foreign lines of real groups, so in ReadLines those that still arrive here belong to a card
// that does not call itself a group.
bool TakeLine(ContactDetailItem line, ContactDetail* contact) {
  constexpr size_t kMostFields = 100;  // of a kind: windows have a control for each. The others stay in the card
  if (line.name == kOthersKind || line.name == kOthersMember) return false;  // of something that is no group
  if (line.name == "KIND" && platform::ToLowerAscii(line.value) == "group") return false;  // of version 4.0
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
    // What has no field stays as written, with its leading semicolon: "Acme;Sales;East" leaves
    // ";East", which PutContact appends without escaping.
    const std::string further = line.value.substr(FindComponent(line.value, std::size(kOrganizationParts)));
    if (!IsBlank(further)) contact->org.further = further;
    return true;
  }
  // The 101st address fails this test, matches neither table below and ends in others, so it is
  // still written back.
  if (line.name == "ADR" && contact->addresses.size() < kMostFields) {
    contact->flags |= kAddress;
    FillParts(line, kAddressParts, &ContactPostalAddress::street, &contact->addresses.emplace_back());
    return true;
  }
  if (const auto* known = std::ranges::find(kItems, line.name, &ItemProperty::name); known != std::end(kItems)) {
    contact->flags |= known->flag;
    if (known->flag == kKind) contact->type = entity::kContactGroup;
    line.value = known->flag == kUid ? ReadUid(line.value) : Unescape(line.value);
    contact->*known->item = std::move(line);
    return true;
  }
  const auto* const known = std::ranges::find(kLists, line.name, &ListProperty::name);
  // Members have no limit; an e-mail or number beyond the hundredth goes on to others.
  if (known != std::end(kLists) && (known->flag == kMember || (contact->*known->items).size() < kMostFields)) {
    contact->flags |= known->flag;
    line.value = known->flag == kMember ? ReadUid(line.value) : Unescape(line.value);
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

// A card may have several names, in other scripts, say. The preferred one, else the first, is read; the others stay.
bool IsNextName(const ContactDetailItem& name, const ContactDetailItem& next) {
  const auto is_preferred = [](const ContactDetailItem& line) {
    return platform::ToLowerAscii(line.params).contains("pref");
  };
  // If "A" is held and a "B" that is not blank comes, B takes over when A is blank or when only B
  // is marked as preferred. If both or neither are marked, A stays.
  return !IsBlank(name.value) && (IsBlank(next.value) || is_preferred(name) || !is_preferred(next));
}

class Writer {
 public:
  void PutContact(const ContactDetail& contact);
  std::vector<std::string> Take() { return std::move(lines_); }

 private:
  template <class Record>
  void PutProperty(const Record& record, const std::string& value) {
    // An empty name marks a property that the contact does not have, so no line is written for it.
    if (record.name.empty()) return;
    lines_.push_back((record.group.empty() ? "" : record.group + ".") + record.name +
                     (record.params.empty() ? "" : ";" + record.params) + ":" + value);
  }
  void PutItem(const ContactDetailItem& item) { PutProperty(item, Escape(item.value)); }
  void PutItems(const std::vector<ContactDetailItem>& items) {
    for (const ContactDetailItem& item : items) PutItem(item);
  }
  template <class Record, size_t N>
  void PutParts(const Record& record, std::string Record::*const (&parts)[N], const std::string& further = {}) {
    // All N components are written, even empty ones: "N:Doe;John" comes out as "N:Doe;John;;;".
    // GetOtherWords is there to undo such differences.
    std::string value = Escape(record.*parts[0]);
    for (size_t i = 1; i < N; ++i) value += ";" + Escape(record.*parts[i]);
    PutProperty(record, value + further);
  }

  std::vector<std::string> lines_;
};

void Writer::PutContact(const ContactDetail& contact) {
  PutItem(contact.fn);
  PutParts(contact.n, kNameParts);
  for (const ContactDetailItem& item : contact.others) {
    if (IsRepeatable(item.name)) PutProperty(item, item.value);  // before the field, which is to be read again
  }
  PutParts(contact.org, kOrganizationParts, contact.org.further);
  for (const ContactDetailItem* item : {&contact.title, &contact.role, &contact.grouping, &contact.marked}) {
    PutItem(*item);
  }
  PutItems(contact.emails);
  PutItems(contact.tels);
  for (const ContactPostalAddress& address : contact.addresses) PutParts(address, kAddressParts);
  for (const ContactDetailItem* item : {&contact.note, &contact.uid, &contact.kind}) PutItem(*item);
  PutItems(contact.members);
  if (!contact.kind.name.empty()) {
    PutItem({.name = kOthersKind, .value = "group"});
    for (const ContactDetailItem& member : contact.members) {
      // A UID that is a URN already goes out as it is; "abc" becomes "urn:uuid:abc".
      const bool is_urn = member.value.starts_with("urn:");
      PutItem({.name = kOthersMember, .value = (is_urn ? "" : std::string(kUuid)) + member.value});
    }
  }
  for (const ContactDetailItem& item : contact.others) {
    if (!IsRepeatable(item.name)) PutProperty(item, item.value);
  }
}

// Programs differ in what they escape, and some of what they say has no room in a record: lists of second names, say.
// So a line that has not changed keeps their words. By how we would write the same.
std::map<std::string, const std::string*> GetOtherWords(const ContactDetail& contact) {
  std::map<std::string, const std::string*> words;
  for (const std::string& line : contact.lines) {
    if (line.contains("\\:")) continue;  // a fault of former versions
    // Each line is read into an empty contact and written again, which shows how we would put the
    // same content. The card's "ORG:Acme" is thus found under our "ORG:Acme;".
    ContactDetail alone;
    Writer writer;
    if (TakeLine(ParseLine(line), &alone)) writer.PutContact(alone);
    const std::vector<std::string> ours = writer.Take();
    // Lines such as BEGIN or VERSION write nothing, and a group's kind writes two, so only a
    // single result can stand for its line. The pointers lead into contact.lines, which must not
    // change while the map is in use.
    if (ours.size() == 1 && ours.front() != line) words.emplace(ours.front(), &line);
  }
  return words;
}

// Of a changed name, the parts that are as before keep their words, too.
std::string KeepNameParts(const std::string& line, const ContactDetail& contact) {
  const std::string value = ParseLine(line).value;
  std::vector<std::string_view> parts = SplitComponents(value);
  for (const std::string& text : contact.lines) {
    if (ParseLine(text).name != "N" || text.contains("\\:")) continue;
    // The value is taken as the tail of text and not from ParseLine, whose result is gone after
    // this statement: parts keeps views of it until the line is put together below.
    const std::string_view before = std::string_view(text).substr(text.size() - ParseLine(text).value.size());
    const std::vector<std::string_view> words = SplitComponents(before);
    for (size_t i = 0; i < std::min(parts.size(), words.size()); ++i) {
      // Each part is compared in our own escaping. If only the family name changed, the list
      // "Mary,Jane" in the third part still matches and keeps its plain comma.
      if (Escape(Unescape(words[i])) == parts[i]) parts[i] = words[i];
    }
  }
  std::string kept = line.substr(0, line.size() - value.size());
  for (size_t i = 0; i < parts.size(); ++i) kept.append(i > 0 ? ";" : "").append(parts[i]);
  return kept;
}

// A program that knows groups by its own lines changes only those: where a card has them they hold.
void TakeOthersGroup(std::vector<std::string>* lines) {
  const auto is_group = [](const std::string& text) {
    const ContactDetailItem line = ParseLine(text);
    return line.name == kOthersKind && platform::EqualsIgnoringCase(line.value, "group");
  };
  if (std::ranges::none_of(*lines, is_group)) return;
  ContactDetail ours;
  for (const std::string& text : *lines) {
    if (text.starts_with("X-QX-ADDRESSBOOK-")) TakeLine(ParseLine(text), &ours);
  }
  // Collected before our own lines are erased, for it is needed to judge the prefixes below.
  const std::set<std::string> known = ours.GetMembers();
  std::erase_if(*lines, [](const std::string& text) { return text.starts_with("X-QX-ADDRESSBOOK-"); });
  for (std::string& text : *lines) {
    const ContactDetailItem line = ParseLine(text);
    if (line.name == kOthersKind) text = "X-QX-ADDRESSBOOK-KIND:group";
    if (line.name != kOthersMember) continue;
    std::string uid = ReadUid(line.value);
    // The prefix is normally one that we added, so it goes: "urn:uuid:abc" becomes "abc". If our
    // own lines had the member with the prefix, it belongs to the UID and has to stay.
    if (uid.starts_with(kUuid) && !known.contains(uid)) uid.erase(0, kUuid.size());
    text = "X-QX-ADDRESSBOOK-MEMBER:" + Escape(uid);
  }
}

}  // namespace

bool ReadLines(std::string_view text, ContactDetail* contact) {
  // Only the flags are reset; e-mails, others and lines are added to, so the contact should come
  // in empty. After false it may be partly filled.
  contact->flags = 0;
  std::vector<std::string> lines = ReadCardLines(text);
  TakeOthersGroup(&lines);
  std::map<std::string, ContactDetailItem> in_fields;  // by name, as they were written
  for (const std::string& text_of_line : lines) {
    ContactDetailItem line = ParseLine(text_of_line);
    // The name that is not chosen goes to others. PutContact writes fn before others, so the next
    // reading chooses the same one.
    if (line.name == "FN") {
      ContactDetailItem& name = in_fields[line.name];
      if (IsNextName(name, line)) {
        contact->others.push_back(std::move(line));
        continue;
      }
      if (!IsBlank(name.value)) contact->others.push_back(name);
      name = line;
    }
    if (IsRepeatable(line.name)) {
      // Here the last line wins, unlike with FN: of "TITLE:A" and "TITLE:B", B gets the field and
      // A goes to others. PutContact writes A first, so B wins again.
      ContactDetailItem earlier = std::exchange(in_fields[line.name], line);
      if (!IsBlank(earlier.value)) contact->others.push_back(std::move(earlier));
    }
    // Counted after the moves above, so that a difference below can come only from this line.
    const size_t others = contact->others.size();
    if (!TakeLine(std::move(line), contact)) return false;
    // A line that went to others is written from there; only those that became fields need their
    // old wording kept.
    const bool ours = text_of_line.starts_with("X-QX-");  // a group's members, who may be many
    if (!ours && contact->others.size() == others) contact->lines.push_back(text_of_line);
  }
  return !lines.empty();
}

void WriteVCard(const ContactDetail& contact, std::string* text) {
  Writer writer;
  writer.PutContact(contact);
  // Has to come from the contact's lines as read, while the writer's lines show its present state:
  // equal text means an unchanged property.
  const std::map<std::string, const std::string*> words = GetOtherWords(contact);
  *text = "BEGIN:VCARD\r\nVERSION:3.0\r\n";
  for (const std::string& line : writer.Take()) {
    const auto other = words.find(line);
    if (other != words.end()) {
      AppendLine(*other->second, text);
    } else {
      // A changed name finds no match as a whole, but may still do so part by part. The other
      // lines go out in our wording.
      AppendLine(ParseLine(line).name == "N" ? KeepNameParts(line, contact) : line, text);
    }
  }
  *text += "END:VCARD\r\n";
}

}  // namespace vcard
