#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>

#include "entity/contact.h"
#include "storage/base/record_table.h"

namespace storage {

// The tables of contacts.db. The functions with Upgrade bring files of earlier versions up to date.

class VCardTable final : public RecordTable<entity::VCard> {
 public:
  explicit VCardTable(Connection2* connection);
  bool CreateTable() override { return CreateColumns(); }
  bool Upgrade20To30();
};

// What the server has of cards that were edited here, until it gets the edits.
class VCardBaseTable final : public SchemaTable {
 public:
  explicit VCardBaseTable(Connection2* connection) : SchemaTable(connection, "VCardBase", "CID") {}
  bool CreateTable() override { return connection()->Execute(kSchema); }

 private:
  static constexpr char kSchema[] = "CREATE TABLE IF NOT EXISTS VCardBase(CID INTEGER PRIMARY KEY,Raw TEXT)";
};

class ContactExTable final : public RecordTable<entity::ContactEx> {
 public:
  explicit ContactExTable(Connection2* connection);
  bool CreateTable() override;
  bool Upgrade20To30();
};

class ContactExDataTable final : public RecordTable<entity::ContactExData> {
 public:
  explicit ContactExDataTable(Connection2* connection);
  bool CreateTable() override;
  bool Upgrade20To30();
};

class ContactViewTable final : public RecordTable<entity::ContactView> {
 public:
  explicit ContactViewTable(Connection2* connection);
  bool CreateTable() override;
};

// LocalContact and RecentContact.
class ContactAddressTable : public RecordTable<entity::ContactAddress> {
 public:
  bool CreateTable() override;

 protected:
  ContactAddressTable(Connection2* connection, std::string name);
};
class LocalContactTable final : public ContactAddressTable {
 public:
  explicit LocalContactTable(Connection2* connection) : ContactAddressTable(connection, "LocalContact") {}
};
class RecentContactTable final : public ContactAddressTable {
 public:
  explicit RecentContactTable(Connection2* connection) : ContactAddressTable(connection, "RecentContact") {}
};

class QunTable final : public RecordTable<entity::QunProfile> {
 public:
  explicit QunTable(Connection2* connection);
  bool CreateTable() override { return CreateColumns(); }
  bool Upgrade36To442();
};

class QunMemberTable final : public RecordTable<entity::QunMember> {
 public:
  explicit QunMemberTable(Connection2* connection);
  bool CreateTable() override;
};

entity::ContactKind ContactKindFromCode(int64_t code);  // none for one that is not known

// For LIKE: the text as such.
std::string EscapeLikePattern(std::string_view text, char escape);
std::string MakePrefixPattern(std::string_view text);    // for "LIKE ? ESCAPE '\'"
std::string MakeContainsPattern(std::string_view text);  // likewise
// Makes LIKE heed no capitals of any script, for patterns of these two functions; SQLite's own knows those of ASCII.
bool MatchCapitalsOfAllScripts(Connection2* connection);

// Personal contacts of these accounts belong to no account from now on.
bool DetachAccounts(const Table& table, const std::string& type_column, const std::string& account_column,
                    const std::set<int64_t>& account_ids);

}  // namespace storage
