/*
 * Keeps mail groups and their members in two tables, each behind a table object that runs the SQL
 * on a connection the provider borrows and does not own. Reads fill what the caller passes in and
 * tell by the result whether that worked. Saving a list runs inside one savepoint, whose outcome
 * is that of the whole list. Initialize creates the table, so it comes before the other calls.
 */
#include "storage/contacts/qun_providers.h"

#include "storage/base/connection.h"
#include "storage/contacts/contact_tables.h"

namespace storage {

QunProvider::QunProvider(Connection2* connection)
    : connection_(connection), table_(std::make_unique<QunTable>(connection)) {}

QunProvider::~QunProvider() = default;

bool QunProvider::Initialize() {
  return table_->CreateTable();
}

bool QunProvider::GetAll(std::vector<entity::QunProfile>* groups) {
  return table_->ReadRecords("", groups);
}

bool QunProvider::Get(const std::string& address, entity::QunProfile* group) {
  std::vector<entity::QunProfile> found;
  // A failed read and a missing group give the same answer, and *group is untouched in both cases.
  if (!table_->ReadRecords("WHERE Address=?", &found, address) || found.empty()) return false;
  *group = std::move(found.front());
  return true;
}

bool QunProvider::Save(const std::vector<entity::QunProfile>& groups) {
  return connection_->RunInSavepoint([&] {
    // Stops at the first group that cannot be written, and that false becomes the result of the
    // savepoint. An empty list succeeds without writing.
    return std::ranges::all_of(groups, [&](const entity::QunProfile& group) { return table_->WriteRecord(group); });
  });
}

bool QunProvider::Delete(const std::string& address) {
  return table_->DeleteByKey(address);
}

bool QunProvider::MatchQuns(const std::string& text, std::vector<entity::QunProfile>* groups) {
  groups->clear();
  // Numbered parameters let two values fill four places: ?1, the contains pattern, serves Name and
  // Prefix, and ?2, the prefix pattern, serves Pinyin and Address. ESCAPE lets a pattern mark a %
  // or _ as an ordinary character.
  return !text.empty() && table_->ReadRecords(
                              "WHERE Name LIKE ?1 ESCAPE '\\' OR Prefix LIKE ?1 ESCAPE '\\' OR "
                              "Pinyin LIKE ?2 ESCAPE '\\' OR Address LIKE ?2 ESCAPE '\\'",
                              groups, MakeContainsPattern(text), MakePrefixPattern(text));
}

QunMemberProvider::QunMemberProvider(Connection2* connection)
    : connection_(connection), table_(std::make_unique<QunMemberTable>(connection)) {}

QunMemberProvider::~QunMemberProvider() = default;

bool QunMemberProvider::Initialize() {
  return table_->CreateTable();
}

bool QunMemberProvider::GetMembers(const std::string& qun_address, std::vector<entity::QunMember>* members) {
  return table_->ReadRecords("WHERE QunAddress=?", members, qun_address);
}

bool QunMemberProvider::Get(const std::string& qun_address, const std::string& email, entity::QunMember* member) {
  std::vector<entity::QunMember> found;
  if (!table_->ReadRecords("WHERE QunAddress=? AND Email=?", &found, qun_address, email) || found.empty()) return false;
  *member = std::move(found.front());
  return true;
}

bool QunMemberProvider::Save(const std::vector<entity::QunMember>& members) {
  return connection_->RunInSavepoint([&] {
    return std::ranges::all_of(members, [&](const entity::QunMember& member) {
      // The old row goes first, so if a list names the same group and e-mail twice, the later
      // entry stays.
      return Delete(member.QunAddress, member.Email) && table_->WriteRecord(member);
    });
  });
}

bool QunMemberProvider::Delete(const std::string& qun_address, const std::string& email) {
  return RunWith(table_->PrepareDelete("WHERE QunAddress=? AND Email=?").get(), qun_address, email);
}

bool QunMemberProvider::DeleteAll(const std::string& qun_address) {
  return table_->DeleteByKey(qun_address);
}

}  // namespace storage
