/*
 * Reads and writes the contacts and their values, which live in two tables joined by CID: one row
 * per contact in ContactEx, and one row per name, address or other value in ContactExData, told
 * apart by MimeId. The first provider owns ContactEx but also queries the values, for names and
 * mail addresses; the second owns the values. Both tables repeat AccountId and ContactType, so
 * deleting or detaching an account has to be done through both providers.
 */
#include "storage/contacts/contact_ex_provider.h"

#include "entity/contact_value_kinds.h"
#include "shared/pinyin.h"
#include "storage/base/for_each.h"
#include "storage/contacts/contact_tables.h"

namespace storage {

ContactExProvider::ContactExProvider(Connection2* connection)
    : connection_(connection),
      table_(std::make_unique<ContactExTable>(connection)),
      values_(std::make_unique<ContactExDataTable>(connection)) {}

ContactExProvider::~ContactExProvider() = default;

bool ContactExProvider::Initialize() {
  // Creates ContactEx alone. The table behind values_ comes from
  // ContactExDataProvider::Initialize, which has to run before names or addresses are queried.
  return table_->CreateTable();
}

bool ContactExProvider::GetByCid(int64_t cid, entity::ContactEx* contact) {
  std::vector<entity::ContactEx> found;
  // A failed read and a missing contact both answer false, and `contact` is left as it was.
  if (!table_->ReadRecords("WHERE CID=? LIMIT 1", &found, cid) || found.empty()) return false;
  *contact = std::move(found.front());
  return true;
}

bool ContactExProvider::GetContactsByType(int type, std::vector<entity::ContactEx>* contacts) {
  return table_->ReadRecords("WHERE ContactType=?", contacts, type);
}

bool ContactExProvider::GetAllContacts(std::vector<entity::ContactEx>* contacts) {
  return table_->ReadRecords("WHERE ContactType IN (1,2)", contacts);
}

bool ContactExProvider::GetUidPairs(std::vector<std::pair<int64_t, std::string>>* cid_and_uid) {
  cid_and_uid->clear();
  const StatementPtr statement = table_->PrepareSelect({"CID", "Uid"});
  const bool read = ReadRows(statement.get(),
                             [&](const Statement& row) { cid_and_uid->emplace_back(row.GetInt64(0), row.GetText(1)); });
  // Rows read before a failure are dropped, so that a caller never takes part of the list for the
  // whole.
  if (!read) cid_and_uid->clear();
  return read;
}

bool ContactExProvider::GetUidsByType(bool groups, std::map<int64_t, std::string>* uids_by_cid) {
  uids_by_cid->clear();
  // The inner comparison yields 1 or 0 and is compared with `groups`: type 3 with groups true is
  // (3=3)=1 and passes, type 1 with groups false is (1=3)=0 and passes too. One statement thus
  // serves both questions.
  const StatementPtr statement = table_->PrepareSelect({"CID", "Uid"}, "WHERE (ContactType=?)=?");
  const bool read =
      statement && BindValues(statement.get(), 0, entity::kContactGroup, groups) &&
      ReadRows(statement.get(), [&](const Statement& row) { uids_by_cid->emplace(row.GetInt64(0), row.GetText(1)); });
  if (!read) uids_by_cid->clear();
  return read;
}

bool ContactExProvider::GetAccountsByUids(const std::set<std::string>& uids, std::set<int64_t>* account_ids) {
  account_ids->clear();
  const StatementPtr statement = table_->PrepareSelect({"AccountId", "Uid"}, "WHERE ContactType=1");
  return ReadRows(statement.get(), [&](const Statement& row) {
    // The UIDs are compared here and not in the SQL, so the statement stays the same however many
    // there are. The result is a set: an account with several matches is in it once.
    if (uids.contains(std::string(row.GetText(1)))) account_ids->insert(row.GetInt64(0));
  });
}

bool ContactExProvider::GetContactEmails(std::vector<std::pair<int64_t, std::string>>* cid_and_email) {
  cid_and_email->clear();
  // LocalId grows with each insertion, so the addresses of a contact come in the order in which
  // MakeContactRows took them from the card.
  const StatementPtr statement =
      values_->PrepareSelect({"CID", "Data0"}, "WHERE MimeId=? AND ContactType IN (1,2) ORDER BY LocalId");
  const bool read =
      statement && statement->BindInt64(0, entity::kEmailValue) && ReadRows(statement.get(), [&](const Statement& row) {
        cid_and_email->emplace_back(row.GetInt64(0), row.GetText(1));
      });
  if (!read) cid_and_email->clear();
  return read;
}

bool ContactExProvider::GetEmailsByCid(int64_t cid, std::vector<std::string>* emails) {
  emails->clear();
  const StatementPtr statement = values_->PrepareSelect({"Data0"}, "WHERE CID=? AND MimeId=? ORDER BY LocalId");
  const bool read = statement && BindValues(statement.get(), 0, cid, entity::kEmailValue) &&
                    ReadRows(statement.get(), [&](const Statement& row) { emails->emplace_back(row.GetText(0)); });
  if (!read) emails->clear();
  return read;
}

bool ContactExProvider::MatchContacts(const std::string& text, bool groups, int limit,
                                      std::vector<entity::ContactExData>* names) {
  names->clear();
  // Nothing typed finds no names, where the pattern "%%" would have found all of them.
  if (text.empty()) return true;
  // The three plain question marks take parameters 1 to 3, so the numbered ones begin at 4. Data1
  // is the name and Data2 its initials, both searched anywhere; Data3 is the full spelling, which
  // has to begin with the text. A limit of 0 or less becomes -1, SQLite's way to say no limit.
  return values_->ReadRecords(
      "WHERE MimeId=? AND (ContactType=?)=? AND (Data1 LIKE ?4 ESCAPE '\\' OR Data2 LIKE ?4 ESCAPE '\\' OR "
      "Data3 LIKE ?5 ESCAPE '\\') ORDER BY Timestamp DESC LIMIT ?6",
      names, entity::kNameValue, entity::kContactGroup, groups, MakeContainsPattern(text), MakePrefixPattern(text),
      limit > 0 ? limit : -1);
}

bool ContactExProvider::SpellNames() {
  // The spellings are gathered first and written after the reading is over, so the query never
  // walks over rows that are being changed.
  std::vector<std::pair<int64_t, shared::NameSpelling>> names;
  // Picks names without a full spelling that have at least one letter of the accented Latin
  // ranges. A row that has got its spelling no longer matches, so running this again costs little
  // and changes nothing.
  const StatementPtr select = values_->PrepareSelect(
      {"LocalId", "Data1"}, "WHERE MimeId=? AND IFNULL(Data3,'')='' AND Data1 GLOB '*[À-ɏḀ-ỿ]*'");
  const bool read =
      select && select->BindInt64(0, entity::kNameValue) && ReadRows(select.get(), [&](const Statement& row) {
        shared::NameSpelling spelling = shared::SpellName(row.GetText(1));
        if (!spelling.full.empty()) names.emplace_back(row.GetInt64(0), std::move(spelling));
      });
  const StatementPtr update = values_->PrepareUpdate({"Data2", "Data3"}, "WHERE LocalId=?");
  // Nothing is written if the reading failed.
  return read && ForEachInSavepoint(connection_, update.get(), names, [&](const auto& name) {
           return RunWith(update.get(), name.second.initials, name.second.full, name.first);
         });
}

bool ContactExProvider::Insert(entity::ContactEx* contact) {
  if (!table_->WriteRecord(*contact)) return false;
  // Has to follow the write at once: another insertion on this connection would replace the
  // number.
  contact->LocalId = connection_->last_insert_id();
  return true;
}

bool ContactExProvider::DeleteByCid(int64_t cid) {
  return RunWith(table_->PrepareDelete("WHERE CID=?").get(), cid);
}

bool ContactExProvider::DeleteByAccount(int64_t account_id) {
  return RunWith(table_->PrepareDelete("WHERE AccountId=?").get(), account_id);
}

bool ContactExProvider::DetachAccounts(const std::set<int64_t>& account_ids) {
  // The qualifier is needed, as the member of the same name hides the free function.
  return storage::DetachAccounts(*table_, "ContactType", "AccountId", account_ids);
}

ContactExDataProvider::ContactExDataProvider(Connection2* connection)
    : connection_(connection), table_(std::make_unique<ContactExDataTable>(connection)) {}

ContactExDataProvider::~ContactExDataProvider() = default;

bool ContactExDataProvider::Initialize() {
  return table_->CreateTable();
}

bool ContactExDataProvider::GetByCid(int64_t cid, std::vector<entity::ContactExData>* values) {
  return table_->ReadRecords("WHERE CID=? ORDER BY LocalId", values, cid);
}

bool ContactExDataProvider::GetByCids(const std::set<int64_t>& cids, const std::set<int>& mime_ids,
                                      std::vector<entity::ContactExData>* values) {
  values->clear();
  // Prepared once and bound anew for each CID. The values come out grouped by ascending CID, the
  // order of the set, and within one contact by LocalId.
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE CID=? ORDER BY LocalId");
  const bool read = ForEachInSavepoint(connection_, statement.get(), cids, [&](int64_t cid) {
    return statement->BindInt64(0, cid) && ReadRows(statement.get(), [&](const Statement& row) {
             entity::ContactExData value;
             table_->ReadRecord(row, &value);
             // The kinds are filtered after reading, so an empty `mime_ids` gives no values at
             // all.
             if (mime_ids.contains(value.MimeId)) values->push_back(std::move(value));
           });
  });
  if (!read) values->clear();
  return read;
}

bool ContactExDataProvider::Insert(const std::vector<entity::ContactExData>& values) {
  return connection_->RunInSavepoint([&] {
    // Stops at the first value that cannot be written, and the savepoint gets that false as its
    // result. An empty list succeeds.
    return std::ranges::all_of(values, [&](const entity::ContactExData& value) { return table_->WriteRecord(value); });
  });
}

bool ContactExDataProvider::DeleteByCid(int64_t cid) {
  return RunWith(table_->PrepareDelete("WHERE CID=?").get(), cid);
}

bool ContactExDataProvider::DeleteByAccount(int64_t account_id) {
  return RunWith(table_->PrepareDelete("WHERE AccountId=?").get(), account_id);
}

bool ContactExDataProvider::DetachAccounts(const std::set<int64_t>& account_ids) {
  return storage::DetachAccounts(*table_, "ContactType", "AccountId", account_ids);
}

}  // namespace storage
