/*
 * Stores signatures and mail templates, which have the same columns except that templates also
 * carry Meta. The base class does all the work on the table object that its subclass hands over,
 * and has_meta_ decides whether the fifth column takes part. Initialize has to succeed before the
 * other calls, since it creates the table. Writes take a list and run it within one savepoint.
 */
#include "storage/app/cloud_row_providers.h"

#include "platform/base/log.h"
#include "storage/app/app_tables.h"
#include "storage/base/for_each.h"

namespace storage {

CloudRowProvider::CloudRowProvider(Connection2* connection, std::unique_ptr<SchemaTable> table, bool has_meta)
    : connection_(connection), table_(std::move(table)), has_meta_(has_meta) {}

CloudRowProvider::~CloudRowProvider() = default;

bool CloudRowProvider::Initialize() {
  if (table_->CreateTable()) return true;
  LOG(ERROR) << "Open or create table " << table_->name() << " failed";
  return false;
}

bool CloudRowProvider::GetByStatus(const std::set<int>& statuses, std::vector<entity::CloudRow>* rows) {
  rows->clear();
  // Without a status nothing can match, which counts as a successful read of no rows. The query
  // text below relies on at least one value.
  if (statuses.empty()) return true;
  std::string where = "WHERE Status IN (?";
  // The first placeholder is already in the text, so three statuses give "IN (?,?,?" and the
  // bracket is closed in the next statement.
  for (size_t i = 1; i < statuses.size(); ++i) where += ",?";
  const StatementPtr statement =
      table_->PrepareSelect({"UID", "Etag", "Status", "Content", has_meta_ ? "Meta" : ""}, where + ") ORDER BY rowid");
  if (!statement) return false;
  int index = 0;
  // Parameters are counted from 0 here, so the last of three statuses is bound at index 2.
  for (const int status : statuses) statement->BindInt64(index++, status);
  const bool read = ReadRows(statement.get(), [&](const Statement& columns) {
    entity::CloudRow& row = rows->emplace_back();
    ReadColumns(columns, 0, &row.UID, &row.Etag, &row.Status, &row.Content);
    if (has_meta_) ReadColumn(columns, 4, &row.Meta);
  });
  // A read that breaks off midway must not look like a short but complete result.
  if (!read) rows->clear();
  return read;
}

bool CloudRowProvider::Save(const std::vector<entity::CloudRow>& rows) {
  // An update on conflict keeps the rowid of a known UID, and GetByStatus sorts by rowid.
  // Replacing the row would give it a new rowid and move it behind the others.
  const StatementPtr statement = table_->PrepareStatement(
      table_->BuildInsert({"UID", "Etag", "Status", "Content", has_meta_ ? "Meta" : ""}) +
      " ON CONFLICT(UID) DO UPDATE SET Etag=excluded.Etag,Status=excluded.Status,Content=excluded.Content" +
      (has_meta_ ? ",Meta=excluded.Meta" : ""));
  // Meta is bound first because RunWith binds the other four values, at 0 to 3, and runs the
  // statement at once.
  return ForEachInSavepoint(connection_, statement.get(), rows, [&](const entity::CloudRow& row) {
    return (!has_meta_ || statement->BindText(4, row.Meta)) &&
           RunWith(statement.get(), row.UID, row.Etag, row.Status, row.Content);
  });
}

bool CloudRowProvider::SetStatus(const std::vector<std::string>& uids, int status) {
  const StatementPtr statement = table_->PrepareUpdateByKey({"Status"});
  // The values follow the order of the placeholders: the new status comes first, then the key.
  return ForEachInSavepoint(connection_, statement.get(), uids,
                            [&](const std::string& uid) { return RunWith(statement.get(), status, uid); });
}

bool CloudRowProvider::Delete(const std::vector<std::string>& uids) {
  const StatementPtr statement = table_->PrepareDeleteByKey();
  return ForEachInSavepoint(connection_, statement.get(), uids,
                            [&](const std::string& uid) { return RunWith(statement.get(), uid); });
}

SignatureProvider::SignatureProvider(Connection2* connection)
    : CloudRowProvider(connection, std::make_unique<SignatureTable>(connection), false) {}

MailTemplateProvider::MailTemplateProvider(Connection2* connection, int kind)
    : CloudRowProvider(connection, std::make_unique<MailTemplateTable>(connection, kind), true) {}

}  // namespace storage
