/*
 * Reads and writes the delivery times of scheduled mails, the automators, and the fingerprints of
 * mails on which rules have acted. Initialize creates the tables, so it has to come before the
 * other calls. Statements are prepared for each call, and writes of several rows share a
 * savepoint, so that they are kept or undone together.
 */
#include "storage/mail/queue_providers.h"

#include "storage/base/for_each.h"
#include "storage/mail/queue_tables.h"

namespace storage {

ScheduleMailProvider::ScheduleMailProvider(entity::AccountKey, Connection2* connection)
    : connection_(connection), table_(std::make_unique<ScheduleMailTable>(connection)) {}

bool ScheduleMailProvider::Initialize() {
  return table_->CreateTable();
}

bool ScheduleMailProvider::GetAll(std::vector<ScheduledMail>* mails) {
  // A failed read leaves an empty list, not the rows read so far. The order of the rows is not
  // fixed.
  mails->clear();
  const StatementPtr statement = table_->PrepareSelect({"MailId", "ScheduleDate"});
  const bool read = ReadRows(statement.get(), [&](const Statement& row) {
    ScheduledMail& mail = mails->emplace_back();
    ReadColumns(row, 0, &mail.mail_id, &mail.time);
  });
  if (!read) mails->clear();
  return read;
}

bool ScheduleMailProvider::Set(int64_t mail_id, int64_t time) {
  // The savepoint keeps the earlier time if the insert fails after the delete.
  return connection_->RunInSavepoint([&] {
    return Delete({mail_id}) && RunWith(table_->PrepareInsert({"MailId", "ScheduleDate"}).get(), mail_id, time);
  });
}

bool ScheduleMailProvider::Delete(const std::vector<int64_t>& mail_ids) {
  // An id without a row is no failure, so callers may pass ids that were not scheduled.
  const StatementPtr statement = table_->PrepareDelete("WHERE MailId=?");
  return ForEachInSavepoint(connection_, statement.get(), mail_ids,
                            [&](int64_t id) { return RunWith(statement.get(), id); });
}

AutomatorProvider::AutomatorProvider(entity::AccountKey account, Connection2* connection)
    : connection_(connection),
      table_(std::make_unique<AutomatorTable>(connection, account.kind)),
      ruled_mails_(std::make_unique<RuledMailTable>(connection)) {}

// Defined here because the header just declares AutomatorTable, and unique_ptr needs the complete
// type to delete it.
AutomatorProvider::~AutomatorProvider() = default;

bool AutomatorProvider::Initialize() {
  return table_->CreateTable() && ruled_mails_->CreateTable();
}

bool AutomatorProvider::Load(int64_t after_id, int limit, std::vector<entity::Automator>* automators) {
  // Reads page by page. Example: with ids 1, 2, 5 and limit 2, after_id 0 gives 1 and 2, after_id
  // 2 gives 5, and after_id 5 gives an empty list and true.
  automators->clear();
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE Id>? ORDER BY Id ASC LIMIT ?");
  const bool read =
      statement && BindValues(statement.get(), 0, after_id, limit) &&
      ReadRows(statement.get(), [&](const Statement& row) { table_->ReadRecord(row, &automators->emplace_back()); });
  if (!read) automators->clear();
  return read;
}

bool AutomatorProvider::Save(std::vector<entity::Automator>* automators) {
  // Works on a copy, so the caller's list keeps its old ids if a row fails.
  std::vector<entity::Automator> saved = *automators;
  const StatementPtr statement = table_->PrepareInsertRecord();
  const bool stored = statement && connection_->RunInSavepoint([&] {
    return std::ranges::all_of(saved, [&](entity::Automator& automator) {
      statement->Reset();
      automator.Id = 0;
      if (!table_->BindRecord(statement.get(), automator) || !statement->Run()) return false;
      // Must be read before the next insert, which would change it.
      automator.Id = connection_->last_insert_id();
      return true;
    });
  });
  if (stored) *automators = std::move(saved);
  return stored;
}

bool AutomatorProvider::Remove(int64_t id) {
  return table_->DeleteByKey(id);
}

bool AutomatorProvider::AddRuledMails(const std::set<int64_t>& fingerprints) {
  // A fingerprint that is already stored is skipped and does not fail the batch.
  const StatementPtr statement = ruled_mails_->PrepareInsert({"Fingerprint"}, InsertMode::kIgnore);
  return ForEachInSavepoint(connection_, statement.get(), fingerprints,
                            [&](int64_t fingerprint) { return RunWith(statement.get(), fingerprint); });
}

bool AutomatorProvider::IsRuledMail(int64_t fingerprint) {
  // Just the existence of a row matters, so a constant is selected. A failed query gives false
  // too.
  const StatementPtr statement = ruled_mails_->PrepareSelect({"1"}, "WHERE Fingerprint=?");
  return statement && statement->BindInt64(0, fingerprint) && statement->Step();
}

}  // namespace storage
