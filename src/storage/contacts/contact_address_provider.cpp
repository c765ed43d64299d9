/*
 * Stores the mail addresses that the client remembers, in two tables of the same shape, one for
 * addresses collected from mail and one for recent correspondents. A subclass's Initialize picks
 * the table and hands it to OpenTable; from then until Close the shared methods build their SQL on
 * it. Date orders everything: reads and matches come newest first, and KeepNewest cuts the table
 * by it.
 */
#include "storage/contacts/contact_address_provider.h"

#include "storage/base/for_each.h"
#include "storage/contacts/contact_tables.h"
#include "storage/contacts/contacts_storage.h"

namespace storage {

ContactAddressProvider::ContactAddressProvider(Connection2* connection) : connection_(connection) {}

ContactAddressProvider::~ContactAddressProvider() = default;

bool ContactAddressProvider::OpenTable(std::unique_ptr<ContactAddressTable> table) {
  table_ = std::move(table);
  return table_->CreateTable();
}

void ContactAddressProvider::Close() {
  table_.reset();
}

bool ContactAddressProvider::ReadAll(std::vector<entity::ContactAddress>* addresses) {
  addresses->clear();
  return table_ && table_->ReadRecords("", addresses);
}

bool ContactAddressProvider::GetNewest(int limit, std::vector<entity::ContactAddress>* addresses) {
  addresses->clear();
  // SQLite takes a negative LIMIT as no limit, so it is raised to 0, which reads nothing.
  return table_ && table_->ReadRecords("ORDER BY Date DESC LIMIT ?", addresses, std::max(limit, 0));
}

bool ContactAddressProvider::MatchContacts(const std::string& text, std::vector<qx::MatchContactResult>* addresses) {
  addresses->clear();
  // An empty text would become the pattern "%%" and match every row; it gives an empty list
  // instead.
  if (!table_ || text.empty()) return table_ != nullptr;
  return table_->ReadRecords(
      "WHERE Name LIKE ?1 ESCAPE '\\' OR Initial LIKE ?1 ESCAPE '\\' OR Pinyin LIKE ?1 ESCAPE '\\' OR "
      "Email LIKE ?2 ESCAPE '\\' ORDER BY Date DESC",
      addresses, MakeContainsPattern(text), MakePrefixPattern(text));
}

bool ContactAddressProvider::InsertAll(const std::vector<entity::ContactAddress>& addresses,
                                       std::optional<int64_t> used_at) {
  if (addresses.empty()) return true;
  if (!table_) return false;
  // Without `used_at` the later date wins: 100 stored and 80 given stays 100. With it the date is
  // set outright, even to an earlier one.
  const StatementPtr use_again = connection_->Prepare(
      "UPDATE " + table_->name() + " SET Date=COALESCE(?,MAX(Date,?)) WHERE AccountId=? AND Email=? AND Name=?");
  return ForEachInSavepoint(connection_, use_again.get(), addresses, [&](const entity::ContactAddress& address) {
    if (address.LocalId <= 0) {
      if (!RunWith(use_again.get(), used_at, address.Date, address.AccountId, address.Email, address.Name)) {
        return false;
      }
      // No changed row means that the account, address and name are new together, so the address
      // is written as a new row below.
      if (connection_->changed_rows() > 0) return true;
    }
    return table_->WriteRecord(address);
  });
}

bool ContactAddressProvider::KeepNewest(int count) {
  // The date of the row in place `count` is the limit, and rows as old as that stay: of 50, 40,
  // 40, 30 a count of 2 keeps three. With fewer rows the subquery is NULL, the comparison is never
  // true and nothing goes.
  const std::string dates = table_ ? "SELECT Date FROM " + table_->name() + " ORDER BY Date DESC LIMIT 1 OFFSET ?" : "";
  return table_ && (count < 1 ? RunWith(table_->PrepareDelete("").get())
                              : RunWith(table_->PrepareDelete("WHERE Date<(" + dates + ")").get(), count - 1));
}

bool ContactAddressProvider::Delete(const std::string& email, std::optional<int64_t> account_id) {
  // Without an account the first half of the bracket is true and the address goes from every
  // account.
  return table_ &&
         RunWith(table_->PrepareDelete("WHERE Email=? AND (?2 ISNULL OR AccountId=?2)").get(), email, account_id);
}

bool ContactAddressProvider::DeleteByAccount(int64_t account_id) {
  return table_ && RunWith(table_->PrepareDelete("WHERE AccountId=?").get(), account_id);
}

bool LocalContactProvider::Initialize() {
  return OpenTable(std::make_unique<LocalContactTable>(connection()));
}

bool RecentContactProvider::Initialize() {
  return OpenTable(std::make_unique<RecentContactTable>(connection()));
}

bool QueryRecentContacts(int limit, std::vector<qx::MatchContactResult>* addresses) {
  addresses->clear();
  RecentContactProvider* provider = ContactsStorage::GetInstance()->recent_contact_provider();
  return provider && provider->GetNewest(limit, addresses);
}

}  // namespace storage
