/*
 * Describes the contact tables to SQLite and to the code at once: each column list ties a column's
 * name and type to a field, and RecordTable works from that list. The table classes add what a
 * list cannot say, such as indexes, the view and the steps that bring older databases up to date.
 * The rest are helpers for the queries of the providers: LIKE patterns, a LIKE that knows the
 * capitals of all scripts, and the detaching of accounts. The patterns and that LIKE belong
 * together, as it understands only the shapes made here.
 */
#include "storage/contacts/contact_tables.h"

#include <unicode/unistr.h>

#include <algorithm>

#include "platform/base/ascii.h"

namespace storage {
namespace {

using entity::VCard;
// CID is given out by this table; the contact and its values carry the same number. AUTOINCREMENT
// keeps the number of a deleted card from being given to a new one.
constexpr RecordColumn<VCard> kVCardColumns[] = {
    MapNumberOrNull<VCard, &VCard::CID>("CID", "INTEGER PRIMARY KEY AUTOINCREMENT"),
    MapColumn<VCard, &VCard::AccountId>("AccountId", "INTEGER"),
    MapColumn<VCard, &VCard::Status>("Status", "INTEGER"),
    MapColumn<VCard, &VCard::Type>("Type", "INTEGER"),
    MapColumn<VCard, &VCard::Etag>("Etag", "TEXT"),
    MapColumn<VCard, &VCard::Href>("Href", "TEXT"),
    MapColumn<VCard, &VCard::Raw>("Raw", "TEXT"),
    MapColumn<VCard, &VCard::MergeTag>("MergeTag", "INTEGER"),
    MapColumn<VCard, &VCard::ProcessFlag>("ProcessFlag", "INTEGER DEFAULT 0"),
};

using entity::ContactEx;
// LocalId is the key of the row, CID that of the card it was made from. The schema does not make
// CID unique.
constexpr RecordColumn<ContactEx> kContactColumns[] = {
    MapNumberOrNull<ContactEx, &ContactEx::LocalId>("LocalId", "INTEGER PRIMARY KEY AUTOINCREMENT"),
    MapColumn<ContactEx, &ContactEx::CID>("CID", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::AccountId>("AccountId", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::NameIndex>("NameIndex", "TEXT"),
    MapColumn<ContactEx, &ContactEx::Name>("Name", "TEXT"),
    MapColumn<ContactEx, &ContactEx::ContactType>("ContactType", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::Starred>("Starred", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::InComplete>("InComplete", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::Grouping>("Grouping", "TEXT"),
    MapColumn<ContactEx, &ContactEx::DisplayTag>("DisplayTag", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::Timestamp>("Timestamp", "INTEGER"),
    MapColumn<ContactEx, &ContactEx::Uid>("Uid", "TEXT"),
};

using entity::ContactExData;
// An element of an array has no member pointer that MapColumn could take. The index is a template
// parameter, so the two functions know it without capturing anything.
template <size_t index>
constexpr RecordColumn<ContactExData> MapData(const char* name) {
  return {name, "TEXT", kEveryKind,
          [](Statement* statement, int column, const ContactExData& value) {
            return statement->BindText(column, value.Data[index]);
          },
          [](const Statement& statement, int column, ContactExData* value) {
            value->Data[index] = statement.GetText(column);
          }};
}
// What Data0 to Data9 hold depends on MimeId. A name has its index letter, the name, the initials
// and the full spelling in 0 to 3; a mail address is in Data0; an organization has its unit in
// Data1.
constexpr RecordColumn<ContactExData> kValueColumns[] = {
    MapNumberOrNull<ContactExData, &ContactExData::LocalId>("LocalId", "INTEGER PRIMARY KEY AUTOINCREMENT"),
    MapColumn<ContactExData, &ContactExData::CID>("CID", "INTEGER"),
    MapColumn<ContactExData, &ContactExData::AccountId>("AccountId", "INTEGER"),
    MapColumn<ContactExData, &ContactExData::ContactType>("ContactType", "INTEGER"),
    MapColumn<ContactExData, &ContactExData::MimeId>("MimeId", "INTEGER"),
    MapData<0>("Data0"),
    MapData<1>("Data1"),
    MapData<2>("Data2"),
    MapData<3>("Data3"),
    MapData<4>("Data4"),
    MapData<5>("Data5"),
    MapData<6>("Data6"),
    MapData<7>("Data7"),
    MapData<8>("Data8"),
    MapData<9>("Data9"),
    MapColumn<ContactExData, &ContactExData::Timestamp>("Timestamp", "INTEGER"),
};

using entity::ContactView;
// The types are empty because CreateTable writes the view by hand. The names here have to match
// the columns that its SELECT yields, "email" among them.
constexpr RecordColumn<ContactView> kViewColumns[] = {
    MapColumn<ContactView, &ContactView::CID>("CID", ""),
    MapColumn<ContactView, &ContactView::AccountId>("AccountId", ""),
    MapColumn<ContactView, &ContactView::ContactType>("ContactType", ""),
    MapColumn<ContactView, &ContactView::NameIndex>("NameIndex", ""),
    MapColumn<ContactView, &ContactView::Name>("Name", ""),
    MapColumn<ContactView, &ContactView::email>("email", ""),
};

using entity::ContactAddress;
// Shared by the tables of collected and of recent addresses. Only LocalId is unique; that an
// address is not stored twice under one name is the work of ContactAddressProvider::InsertAll,
// which updates before it inserts.
constexpr RecordColumn<ContactAddress> kAddressColumns[] = {
    MapNumberOrNull<ContactAddress, &ContactAddress::LocalId>("LocalId", "INTEGER PRIMARY KEY AUTOINCREMENT"),
    MapColumn<ContactAddress, &ContactAddress::AccountId>("AccountId", "INTEGER"),
    MapColumn<ContactAddress, &ContactAddress::Name>("Name", "TEXT"),
    MapColumn<ContactAddress, &ContactAddress::Initial>("Initial", "TEXT"),
    MapColumn<ContactAddress, &ContactAddress::Pinyin>("Pinyin", "TEXT"),
    MapColumn<ContactAddress, &ContactAddress::Email>("Email", "TEXT"),
    MapColumn<ContactAddress, &ContactAddress::Date>("Date", "INTEGER"),
};

using entity::QunProfile;
// The address is the key, so there can be one row for each.
constexpr RecordColumn<QunProfile> kQunColumns[] = {
    MapColumn<QunProfile, &QunProfile::Address>("Address", "TEXT PRIMARY KEY"),
    MapColumn<QunProfile, &QunProfile::Name>("Name", "TEXT"),
    MapColumn<QunProfile, &QunProfile::OwnerEmail>("OwnerEmail", "TEXT"),
    MapColumn<QunProfile, &QunProfile::OwnerName>("OwnerName", "TEXT"),
    MapColumn<QunProfile, &QunProfile::SyncTag>("SyncTag", "TEXT"),
    MapColumn<QunProfile, &QunProfile::OwnerCheck>("OwnerCheck", "INTEGER"),
    MapColumn<QunProfile, &QunProfile::Prefix>("Prefix", "TEXT"),
    MapColumn<QunProfile, &QunProfile::Pinyin>("Pinyin", "TEXT"),
    MapColumn<QunProfile, &QunProfile::Quota>("Quota", "INTEGER DEFAULT 3"),
};

using entity::QunMember;
constexpr RecordColumn<QunMember> kMemberColumns[] = {
    MapColumn<QunMember, &QunMember::QunAddress>("QunAddress", "TEXT"),
    MapColumn<QunMember, &QunMember::Email>("Email", "TEXT"),
    MapColumn<QunMember, &QunMember::QX>("QX", "INTEGER"),
    MapColumn<QunMember, &QunMember::Name>("Name", "TEXT"),
    MapColumn<QunMember, &QunMember::Prefix>("Prefix", "TEXT"),
    MapColumn<QunMember, &QunMember::Pinyin>("Pinyin", "TEXT"),
};

}  // namespace

VCardTable::VCardTable(Connection2* connection) : RecordTable(connection, "VCard", kVCardColumns) {}

bool VCardTable::Upgrade20To30() {
  return AddColumn("ProcessFlag INTEGER DEFAULT 0");
}

ContactExTable::ContactExTable(Connection2* connection) : RecordTable(connection, "ContactEx", kContactColumns) {}

bool ContactExTable::CreateTable() {
  return CreateColumns() && CreateIndex({"ContactType"}) && CreateIndex({"CID"});
}

bool ContactExTable::Upgrade20To30() {
  // Rows from before the upgrade have no Uid. The personal ones are deleted, the others stay with
  // NULL there. If the column cannot be added, nothing is deleted.
  return AddColumn("Uid TEXT") && RunWith(PrepareDelete("WHERE ContactType=?").get(), entity::kPersonalContact);
}

ContactExDataTable::ContactExDataTable(Connection2* connection)
    : RecordTable(connection, "ContactExData", kValueColumns) {}

// The second index covers only the rows with MimeId 3, so it helps only queries that ask for that
// kind and compare with NOCASE. The number is written out, as the condition of an index takes no
// parameters.
bool ContactExDataTable::CreateTable() {
  // The second one finds addresses whatever their letter case.
  return CreateColumns() && CreateIndex({"CID"}) &&
         connection()->Execute(
             "CREATE INDEX IF NOT EXISTS ContactExData_Data0Index ON ContactExData(Data0);"
             "CREATE INDEX IF NOT EXISTS ContactExData_AddressIndex ON ContactExData(Data0 COLLATE NOCASE) "
             "WHERE MimeId=3");
}

bool ContactExDataTable::Upgrade20To30() {
  // The counterpart of ContactExTable::Upgrade20To30: without it the values of the deleted
  // personal contacts would stay behind with no contact to belong to.
  return RunWith(PrepareDelete("WHERE ContactType=?").get(), entity::kPersonalContact);
}

ContactViewTable::ContactViewTable(Connection2* connection) : RecordTable(connection, "contact_view", kViewColumns) {}

bool ContactViewTable::CreateTable() {
  // A contact with two mail addresses gives two rows, one without an address gives none. IF NOT
  // EXISTS leaves a view that is already there as it is, so a change to this text does not reach
  // existing databases.
  return connection()->Execute(
      "CREATE VIEW IF NOT EXISTS contact_view AS SELECT c.CID, c.AccountId, c.ContactType, c.NameIndex, c.Name, "
      "d.Data0 AS email FROM ContactEx AS c, ContactExData AS d WHERE c.CID = d.CID AND d.MimeId = 3");
}

ContactAddressTable::ContactAddressTable(Connection2* connection, std::string name)
    : RecordTable(connection, std::move(name), kAddressColumns) {}

// Index names are unique within a database, so the table's name is part of it. Deleting by address
// alone can use the index too, as Email is its first column.
bool ContactAddressTable::CreateTable() {
  // With the name: the one address of a list or a tracker comes under thousands.
  return CreateColumns() &&
         connection()->Execute("CREATE INDEX IF NOT EXISTS " + name() + "EmailIndex ON " + name() + "(Email,Name)");
}

QunTable::QunTable(Connection2* connection) : RecordTable(connection, "Qun", kQunColumns) {}

bool QunTable::Upgrade36To442() {
  // A missing table is no failure: there is nothing to upgrade, and creating it from the column
  // list includes Quota.
  return !Exists() || AddColumn("Quota INTEGER DEFAULT 3");
}

QunMemberTable::QunMemberTable(Connection2* connection) : RecordTable(connection, "QunMember", kMemberColumns) {}

bool QunMemberTable::CreateTable() {
  return CreateColumns() && CreateIndex({"QunAddress", "Email"});
}

entity::ContactKind ContactKindFromCode(int64_t code) {
  // Any code outside the known range becomes kNoContactKind, so that no value without a name gets
  // into the enumeration.
  return code >= entity::kPersonalContact && code <= entity::kContactGroup ? static_cast<entity::ContactKind>(code)
                                                                           : entity::kNoContactKind;
}

// Makes a text stand for itself in LIKE: the wildcards % and _ and the escape character each get
// the escape before them. With a backslash, "5%_a" becomes "5\%\_a".
std::string EscapeLikePattern(std::string_view text, char escape) {
  std::string pattern;
  for (const char c : text) {
    if (c == escape || c == '%' || c == '_') pattern += escape;
    pattern += c;
  }
  return pattern;
}

// "a_b" becomes "a\_b%". The SQL has to name the backslash in its ESCAPE clause.
std::string MakePrefixPattern(std::string_view text) {
  return EscapeLikePattern(text, '\\') + "%";
}

std::string MakeContainsPattern(std::string_view text) {
  return "%" + MakePrefixPattern(text);
}

// SQLite runs "x LIKE y ESCAPE z" as like(y, x, z), so a function of this name with three
// arguments takes the place of its own, which ignores case for ASCII letters only. LIKE without
// ESCAPE has two arguments and stays as it was. The change holds for this connection, so each
// connection that is to match this way needs the call.
bool MatchCapitalsOfAllScripts(Connection2* connection) {
  const auto fold = [](std::string_view text) {
    const bool is_ascii = std::ranges::all_of(text, [](char c) { return c >= 0; });
    // Plain ASCII is spared the way through UTF-16 and back, which would otherwise be taken for
    // every row compared.
    if (is_ascii) return platform::ToLowerAscii(text);
    std::string folded;
    return icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())})
        .foldCase()
        .toUTF8String(folded);
  };
  return connection->AddFunction("like", 3, true, [fold](const auto& arguments, platform::sql::Value* result) {
    std::string_view pattern = arguments[0].GetText();
    // Knows two shapes, those of MakePrefixPattern and MakeContainsPattern: a leading % means
    // anywhere, otherwise the text has to begin with the pattern. An unescaped wildcard in the
    // middle counts as an ordinary character, and the escape is taken to be the backslash without
    // reading the third argument.
    const bool anywhere = pattern.starts_with('%');
    if (anywhere) pattern.remove_prefix(1);
    std::string wanted;
    // Leaves out the last character, the closing %, and undoes the escapes: "50\%%" gives "50%".
    // Since i + 1 is within the pattern, the character after a backslash can be read.
    for (size_t i = 0; i + 1 < pattern.size(); ++i) wanted += pattern[i] == '\\' ? pattern[++i] : pattern[i];
    const std::string text = fold(arguments[1].GetText());
    // Both sides are folded, so capitals match small letters either way. Full folding can lengthen
    // a text: "ß" becomes "ss", and "STRASSE" finds "Straße". Accents stay significant.
    wanted = fold(wanted);
    result->SetInt64(anywhere ? text.contains(wanted) : text.starts_with(wanted));
  });
}

// Moves the personal rows of the given accounts to account -1; rows of other types keep theirs.
// The column names become part of the SQL, since names cannot be bound, so callers pass fixed
// ones. An empty set changes nothing and succeeds.
bool DetachAccounts(const Table& table, const std::string& type_column, const std::string& account_column,
                    const std::set<int64_t>& account_ids) {
  constexpr int64_t kNoAccount = -1;
  return std::ranges::all_of(account_ids, [&](int64_t id) {
    // The values are bound in the order of the statement: the new account for SET first, then the
    // type and the old account for WHERE.
    return RunWith(
        table.PrepareUpdate({account_column}, "WHERE " + type_column + "=? AND " + account_column + "=?").get(),
        kNoAccount, entity::kPersonalContact, id);
  });
}

}  // namespace storage
