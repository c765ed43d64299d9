#include "storage/base/rescue.h"

#include <vector>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "storage/base/connection.h"
#include "storage/base/statement_values.h"

namespace storage {
namespace {

struct DamagedTable {
  std::string name, sql;
  std::string key;  // what each row is found by
};

bool CopyValue(const Statement& from, int column, Statement* to) {
  switch (from.GetType(column)) {
    case Statement::kNull:
      return to->BindNull(column);
    case Statement::kInt64:
      return to->BindInt64(column, from.GetInt64(column));
    case Statement::kDouble:
      return to->BindDouble(column, from.GetDouble(column));
    case Statement::kText:
      return to->BindText(column, from.GetText(column));
    case Statement::kBlob:
      return to->BindBlob(column, from.GetText(column));
  }
  return false;
}

bool CopyRow(const Statement& from, Statement* to) {
  for (int column = 0; column < from.column_count(); ++column) {
    if (!CopyValue(from, column, to)) return false;
  }
  return to->Run();
}

std::string Quote(const std::string& name) {
  std::string quoted = "\"";
  for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + "\"";
}

bool ReadTables(Connection2* source, std::vector<DamagedTable>* tables) {
  const StatementPtr statement = source->Prepare(
      "SELECT t.name, t.sql, IIF(l.wr, (SELECT c.name FROM pragma_table_info(t.name) AS c WHERE c.pk=1), '') "
      "FROM sqlite_master AS t JOIN pragma_table_list AS l ON l.schema='main' AND l.name=t.name "
      "WHERE t.type='table' AND t.name NOT LIKE 'sqlite\\_%' ESCAPE '\\'");
  return ReadRows(statement.get(), [&](const Statement& row) {
    DamagedTable& table = tables->emplace_back();
    ReadColumns(row, 0, &table.name, &table.sql, &table.key);
    table.key = table.key.empty() ? "rowid" : Quote(table.key);
  });
}

// Keys lie apart from long values, so one row that cannot be read does not hide the next. From both ends, because a
// reading ends at the first damaged page.
void CopyRows(Connection2* source, const DamagedTable& table, Connection2* target) {
  const std::string name = Quote(table.name);
  const StatementPtr read = source->Prepare("SELECT * FROM " + name + " WHERE " + table.key + "=?");
  if (!read) return;
  std::string places = "?";
  for (int i = 1; i < read->column_count(); ++i) places += ",?";
  const StatementPtr write = target->Prepare("INSERT OR REPLACE INTO " + name + " VALUES(" + places + ")");
  int64_t copied = 0, lost = 0;
  for (const char* order : {"", " DESC"}) {
    const StatementPtr keys = source->Prepare("SELECT " + table.key + " FROM " + name + " ORDER BY 1" + order);
    const bool whole = ReadRows(keys.get(), [&](const Statement& key) {
      read->Reset();
      if (!write || !CopyValue(key, 0, read.get())) return;
      bool is_read = false;
      for (; read->Step(); write->Reset()) is_read = CopyRow(*read, write.get());
      ++(is_read ? copied : lost);
    });
    if (whole) break;
  }
  LOG(WARNING) << "Rescued " << copied << " rows of " << table.name << ", " << lost << " are lost";
}

// False: not even the list of its tables can be read, or the new one cannot be written.
bool CopyAll(const std::string& damaged_file, Connection2* target) {
  Connection2 source;
  std::vector<DamagedTable> tables;
  int version = 0;
  if (!source.Open(damaged_file, Connection2::kFail, Connection2::kReadOnly) || !source.GetUserVersion(&version) ||
      !ReadTables(&source, &tables)) {
    return false;
  }
  for (const DamagedTable& table : tables) {
    if (!target->Execute(table.sql)) return false;
    CopyRows(&source, table, target);
  }
  return target->SetUserVersion(version);
}

bool IsDamaged(const std::string& path) {
  Connection2 connection;
  connection.set_journal_mode(Connection2::kWal);
  if (!connection.Open(path, Connection2::kFail, Connection2::kExisting)) return connection.is_damaged();
  std::string finding;
  const bool read = ReadFirstValue(connection.Prepare("PRAGMA quick_check(1)").get(), &finding);
  if (read && finding != "ok") LOG(ERROR) << "Damaged: " << path << ", " << finding;
  return read ? finding != "ok" : connection.is_damaged();
}

}  // namespace

bool RescueIfDamaged(const std::string& path) {
  const std::string rescued = path + ".rescued";
  if (!platform::PathExists(path) && platform::PathExists(rescued)) {
    platform::MovePath(rescued, path);  // a start was interrupted between its last two steps
  }
  if (!platform::PathExists(path) || !IsDamaged(path)) return true;
  platform::DeletePath(rescued, false);  // of a start that was interrupted here
  Connection2 target;
  target.set_journal_mode(Connection2::kDelete);
  const bool copied = target.Open(rescued) && target.RunInSavepoint([&] { return CopyAll(path, &target); });
  const bool is_disk_at_fault = !copied && target.GetLastError();
  target.Close();
  if (!copied) platform::DeletePath(rescued, false);
  if (is_disk_at_fault) {
    LOG(ERROR) << "No new database can be written in place of " << path;
    return false;
  }
  if (!copied) LOG(ERROR) << "Nothing can be read any more of " << path;
  return PutDatabaseAside(path) && (!copied || platform::MovePath(rescued, path));
}

}  // namespace storage
