/*
 * Remembers, in database tables, which server messages an account already knows: by one uid for
 * POP3, and by a pair of ids for webmail. Work on a set of ids goes through one prepared statement
 * inside a savepoint. For POP3, two columns carry the state: received_time is positive for a real
 * time in seconds, 0 for none and negative for an import that came with its mail, while deleted
 * marks uids whose mail was deleted here. Queries combine these with MailMeta to tell deleted
 * mails from lost ones. Initialize creates the table that the other methods need.
 */
#include "storage/mail/uid_providers.h"

#include <algorithm>
#include <limits>

#include "platform/base/time.h"
#include "storage/base/for_each.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_tables.h"
#include "storage/mail/queue_tables.h"

namespace storage {
namespace {

// Negative, so that tests for received_time>0 pass over it as they do over 0, while
// ForgetLostMails, which tests for <>0, still takes it.
constexpr int64_t kImportedWithMail = -1;  // in place of a time

}  // namespace

PopUidProvider::PopUidProvider(entity::AccountKey, Connection2* connection)
    : connection_(connection), table_(std::make_unique<PopUidTable>(connection)) {}

bool PopUidProvider::Initialize() {
  return table_->CreateTable();
}

PopUidProvider* GetPopUidProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->pop_uid_provider() : nullptr;
}

// A failed read leaves the set empty, never half filled. Only the return value tells that from a
// table without rows.
bool PopUidProvider::GetAllUids(std::unordered_set<std::string>* uids) {
  uids->clear();
  const StatementPtr statement = table_->PrepareSelect({"uid"});
  const bool read = ReadRows(statement.get(), [&](const Statement& row) { uids->emplace(row.GetText(0)); });
  if (!read) uids->clear();
  return read;
}

bool PopUidProvider::InsertUid(const std::string& uid, int64_t mail_date) {
  // Both sides are in seconds. With the clock at 1000 and a mail date of 5000000 ms, 5000 is
  // stored.
  return Insert({uid}, std::max(platform::NowSeconds(), mail_date / 1000));
}

bool PopUidProvider::Insert(const std::set<std::string>& uids, int64_t received_time) {
  const StatementPtr statement = table_->PrepareInsert({"uid", "received_time"}, InsertMode::kReplace);
  return ForEachInSavepoint(connection_, statement.get(), uids,
                            [&](const std::string& uid) { return RunWith(statement.get(), uid, received_time); });
}

bool PopUidProvider::InsertImported(const std::set<std::string>& uids, bool with_mails) {
  // Unqualified columns are those of the stored row, and excluded is the new one. A stored time of
  // 1000 with deleted=1 stays so when imported without mails; with mails, the time stays 1000 but
  // deleted becomes 0. A stored 0 becomes -1 with mails.
  const StatementPtr statement = table_->PrepareStatement(
      "INSERT INTO pop_uid_table(uid,received_time) VALUES(?,?) "
      "ON CONFLICT(uid) DO UPDATE SET received_time=iif(received_time=0,excluded.received_time,received_time),"
      "deleted=deleted AND excluded.received_time=0");  // the mail may have taken the place of the server's copy
  return ForEachInSavepoint(connection_, statement.get(), uids, [&](const std::string& uid) {
    return RunWith(statement.get(), uid, with_mails ? kImportedWithMail : 0);
  });
}

bool PopUidProvider::Remove(const std::vector<std::string>& uids) {
  if (uids.empty()) return true;
  const StatementPtr statement = table_->PrepareDelete("WHERE uid=?");
  return ForEachInSavepoint(connection_, statement.get(), uids,
                            [&](const std::string& uid) { return RunWith(statement.get(), uid); });
}

// False also when the statement fails, so it does not prove that the uid is unknown.
bool PopUidProvider::Has(const std::string& uid) {
  const StatementPtr statement = table_->PrepareSelect({"1"}, "WHERE uid=?");
  return statement && statement->BindText(0, uid) && statement->Step();
}

bool PopUidProvider::FindReceived(const std::set<std::string>& uids, std::set<std::string>* received) {
  received->clear();
  const StatementPtr statement = table_->PrepareSelect({"1"}, "WHERE uid=? AND (received_time>0 OR deleted=1)");
  const bool read = ForEachInSavepoint(connection_, statement.get(), uids, [&](const std::string& uid) {
    if (!statement->BindText(0, uid)) return false;
    if (statement->Step()) received->insert(uid);
    // Step is false both for no row and for an error; ok() keeps an unknown uid from ending the
    // loop as a failure.
    return statement->ok();
  });
  if (!read) received->clear();
  return read;
}

bool PopUidProvider::GetUidsWithoutMail(int64_t before, std::set<std::string>* uids) {
  uids->clear();
  // The largest value means no age limit, so the clock does not matter then. Otherwise a clock far
  // ahead yields an empty set and true, which is not an error.
  const bool asks_for_old = before < std::numeric_limits<int64_t>::max();
  if (asks_for_old && MailMetaTable(connection_, entity::kPop).IsClockFarAhead()) return true;
  // NOTNULL is essential: in SQL a single NULL in the subquery would keep NOT IN from ever being
  // true, and no uid would be found. A mail with Deleted set does not count as being here.
  const StatementPtr statement =
      table_->PrepareSelect({"uid"},
                            "WHERE received_time>0 AND received_time<? AND deleted=1 AND uid NOT IN "
                            "(SELECT RemoteId FROM MailMeta WHERE Deleted=0 AND RemoteId NOTNULL)");
  const bool read = statement && BindValues(statement.get(), 0, before) &&
                    ReadRows(statement.get(), [&](const Statement& row) { uids->emplace(row.GetText(0)); });
  if (!read) uids->clear();
  return read;
}

// With time 0 they drop out of GetUidsWithoutMail, yet FindReceived still finds them through
// deleted=1.
bool PopUidProvider::ForgetTimes(const std::set<std::string>& uids) {
  const StatementPtr statement = table_->PrepareUpdate({"received_time"}, "WHERE uid=?");
  return ForEachInSavepoint(connection_, statement.get(), uids,
                            [&](const std::string& uid) { return RunWith(statement.get(), 0, uid); });
}

// First drops the rows that have a time or the import mark, are not marked deleted and have no
// mail, so that Has no longer knows them. Here even a MailMeta row with Deleted set keeps its uid.
// Then the uids marked deleted get time 0, which keeps later calls of GetUidsWithoutMail from
// returning them.
bool PopUidProvider::ForgetLostMails() {
  const StatementPtr lost = table_->PrepareDelete(
      "WHERE received_time<>0 AND deleted=0 AND uid NOT IN (SELECT RemoteId FROM MailMeta WHERE RemoteId NOTNULL)");
  std::set<std::string> rest;
  return lost && lost->Run() && GetUidsWithoutMail(std::numeric_limits<int64_t>::max(), &rest) && Insert(rest, 0);
}

RoravUidProvider::RoravUidProvider(entity::AccountKey, Connection2* connection)
    : connection_(connection), table_(std::make_unique<RoravUidTable>(connection)) {}

bool RoravUidProvider::Initialize() {
  return table_->CreateTable();
}

RoravUidProvider* GetRoravUidProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->rorav_uid_provider() : nullptr;
}

bool RoravUidProvider::Find(const std::set<std::string>& ids, std::set<std::string>* found) {
  found->clear();
  // ?1 stands twice but is bound once. The set receives the id as it was asked for, not its
  // counterpart.
  const StatementPtr statement = table_->PrepareSelect({"1"}, "WHERE Uid=?1 OR Emid=?1 LIMIT 1");
  const bool read = ForEachInSavepoint(connection_, statement.get(), ids, [&](const std::string& id) {
    if (!statement->BindText(0, id)) return false;
    if (statement->Step()) found->insert(id);
    return statement->ok();
  });
  if (!read) found->clear();
  return read;
}

bool RoravUidProvider::GetIds(const std::string& id, std::set<std::string>* ids) {
  ids->clear();
  const StatementUse statement = by_id_.Use([&] {
    // No LIMIT here, unlike in Find: if the id is the Uid of one row and the Emid of another, the
    // ids of both rows are collected.
    return table_->PrepareSelect({"Uid", "Emid"}, "WHERE Uid=?1 OR Emid=?1");
  });
  const bool read = statement && statement->BindText(0, id) && ReadRows(statement.get(), [&](const Statement& row) {
                      ids->insert({std::string(row.GetText(0)), std::string(row.GetText(1))});
                    });
  ids->erase("");
  return read;
}

bool RoravUidProvider::Insert(const std::map<std::string, std::string>& emids_by_uid) {
  const StatementPtr statement = table_->PrepareInsert({"Uid", "Emid"}, InsertMode::kReplace);
  return ForEachInSavepoint(connection_, statement.get(), emids_by_uid,
                            [&](const auto& ids) { return RunWith(statement.get(), ids.first, ids.second); });
}

// Either id is enough to take out the whole row, so the mail's other id is forgotten with it.
bool RoravUidProvider::Remove(const std::vector<std::string>& ids) {
  if (ids.empty()) return true;
  const StatementPtr statement = table_->PrepareDelete("WHERE Uid=?1 OR Emid=?1");
  return ForEachInSavepoint(connection_, statement.get(), ids,
                            [&](const std::string& id) { return RunWith(statement.get(), id); });
}

}  // namespace storage
