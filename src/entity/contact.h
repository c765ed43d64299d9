#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace entity {

// As stored, for contacts and their cards.
enum ContactKind : uint8_t { kNoContactKind = 0, kPersonalContact = 1, kEnterpriseContact = 2, kContactGroup = 3 };
// A card towards its server. As stored.
enum CardStatus : uint8_t { kCardInStep = 0, kCardToBeUploaded = 1, kCardToBeDeleted = 2 };

// One row of VCard: a card with its state towards the server.
struct VCard {
  int64_t CID = 0;        // 0: not stored yet
  int64_t AccountId = 0;  // -1: the local address book, which a cloud account synchronises
  CardStatus Status = kCardInStep;
  ContactKind Type = kNoContactKind;
  std::string Etag, Href, Raw;
  uint8_t MergeTag = 0;
  uint8_t ProcessFlag = 1;  // 0: the rows of ContactEx have yet to be made from Raw
};
using VCardPtr = std::shared_ptr<VCard>;

// One line of a card. An item without a name is not written.
struct ContactDetailItem {
  std::string group, name, params, value;
};
struct ContactOrganization {
  std::string group, name, params, organization, unit;
  std::string further;  // units of the unit, as the card has them: ";Night shift"
};
struct ContactName {
  std::string group, name, params, family, given, additional, prefix, suffix;
};
struct ContactPostalAddress {
  std::string group, name, params;
  std::string po_box, extended, street, locality, region, postal_code, country;
};

// A card read into fields. vcard::ReadLines fills it, vcard::WriteVCard writes it.
struct ContactDetail {
  explicit ContactDetail(ContactKind type = kNoContactKind) : type(type) {}

  // These give the item its property name, so that it is written.
  void SetFormattedName(std::string text);
  void SetName(std::string text);  // as the family name, the rest empty
  void SetUid(std::string text);
  void SetKind(std::string text);  // "group"
  void SetOrganization(std::string organization, std::string unit);
  void SetTitle(std::string text);
  void SetNote(std::string text);
  void AddEmail(std::string address);
  void AddTel(std::string number);
  void AddAddress(ContactPostalAddress address);
  void AddMember(std::string uid);
  std::set<std::string> GetMembers() const;
  // No formatted name, or no e-mail, or exactly one that equals the name or whose part before "@" does.
  bool IsNameFromAddress() const;

  int64_t cid = 0, account_id = 0;
  ContactKind type = kNoContactKind;  // the reader makes it that of a group for a group's card
  ContactDetailItem version;
  ContactOrganization org;
  ContactName n;
  ContactDetailItem fn, title, role, grouping, marked, note;
  std::vector<ContactDetailItem> emails, tels;
  std::vector<ContactPostalAddress> addresses;
  ContactDetailItem uid;
  std::vector<ContactDetailItem> others;
  ContactDetailItem kind;                  // X-QX-ADDRESSBOOK-KIND
  std::vector<ContactDetailItem> members;  // X-QX-ADDRESSBOOK-MEMBER, value = UID
  uint32_t flags = 0;                      // vcard::Flag: the lines that were read
  std::vector<std::string> lines;          // those of the fields: one that still says the same is written like that
};

// One row of ContactEx.
struct ContactEx {
  int64_t LocalId = 0, CID = 0, AccountId = 0;
  std::string NameIndex;  // index letter, "#" for none
  std::string Name;
  ContactKind ContactType = kNoContactKind;
  bool Starred = false, InComplete = false;
  std::string Grouping;
  int32_t DisplayTag = 0;
  int64_t Timestamp = 0;  // seconds
  std::string Uid;
};

// One row of ContactExData. MimeId 1 name (Data0 index letter, Data1 name, Data2 initials, Data3 full pinyin), 2 phone,
// 3 e-mail, 4 address (display text), 5 organisation (Data0, unit in Data1), 6 title, 7 note; the value is Data0.
struct ContactExData {
  int64_t LocalId = 0, CID = 0, AccountId = 0;
  ContactKind ContactType = kNoContactKind;
  int32_t MimeId = 0;
  std::array<std::string, 10> Data;
  int64_t Timestamp = 0;
};

// One row of contact_view: one address of one contact.
struct ContactView {
  int64_t CID = 0, AccountId = 0;
  ContactKind ContactType = kNoContactKind;
  std::string NameIndex, Name, email;
};

// One row of LocalContact or RecentContact. qx::MatchContactResult is the same type.
struct ContactAddress {
  int64_t LocalId = 0, AccountId = 0;
  std::string Name, Initial, Pinyin, Email;
  int64_t Date = 0;  // last use, seconds
};

// A mail group and one of its members: rows of Qun and QunMember.
struct QunProfile {
  std::string Address, Name, OwnerEmail, OwnerName, SyncTag;
  bool OwnerCheck = false;     // joining needs the owner's consent
  std::string Prefix, Pinyin;  // of the name: initials, full
  int32_t Quota = 3;
};
struct QunMember {
  std::string QunAddress, Email;
  bool QX = false;  // uses this program
  std::string Name, Prefix, Pinyin;
};

}  // namespace entity
