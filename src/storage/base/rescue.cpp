#include "storage/base/rescue.h"

#include <unordered_set>
#include <vector>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "storage/base/connection.h"
#include "storage/base/statement_values.h"

namespace storage {
namespace {

// Which numbers of rows were given. Those of lost rows are not given again: other databases still name them.
constexpr char kGivenNumbers[] = "sqlite_sequence";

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
      "WHERE t.type='table' AND (t.name NOT LIKE 'sqlite\\_%' ESCAPE '\\' OR t.name=?1) ORDER BY t.name=?1");
  return statement && BindValues(statement.get(), 0, kGivenNumbers) &&
         ReadRows(statement.get(), [&](const Statement& row) {
           DamagedTable& table = tables->emplace_back();
           ReadColumns(row, 0, &table.name, &table.sql, &table.key);
           table.key = table.key.empty() ? "rowid" : Quote(table.key);
         });
}

// Keys lie apart from long values, so one row that cannot be read does not hide the next. A reading ends at the first
// damaged page, so it begins at both ends; and an index, which the last reading takes where there is one, knows the
// keys between two such pages.
void CopyRows(Connection2* source, const DamagedTable& table, Connection2* target) {
  const std::string name = Quote(table.name);
  const StatementPtr read = source->Prepare("SELECT * FROM " + name + " WHERE " + table.key + "=?");
  if (!read) return;
  std::string places = "?";
  for (int i = 1; i < read->column_count(); ++i) places += ",?";
  const StatementPtr write = target->Prepare("INSERT OR REPLACE INTO " + name + " VALUES(" + places + ")");
  std::unordered_set<std::string> copied, lost;
  for (const char* order : {" ORDER BY 1", " ORDER BY 1 DESC", ""}) {
    const StatementPtr keys = source->Prepare("SELECT " + table.key + " FROM " + name + order);
    const bool whole = ReadRows(keys.get(), [&](const Statement& key) {
      read->Reset();
      if (!write || !CopyValue(key, 0, read.get())) return;
      const std::string text(key.GetText(0));
      if (copied.contains(text)) return;
      bool is_read = false;
      for (; read->Step(); write->Reset()) is_read = CopyRow(*read, write.get());
      (is_read ? copied : lost).insert(text);
    });
    if (whole) break;
  }
  LOG(WARNING) << "Rescued " << copied.size() << " rows of " << table.name << ", at least " << lost.size()
               << " are lost";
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
    const bool is_there = table.name == kGivenNumbers;
    if (!target->Execute(is_there ? std::string("DELETE FROM ") + kGivenNumbers : table.sql)) return false;
    CopyRows(&source, table, target);
  }
  return target->SetUserVersion(version);
}

bool IsDamaged(const std::string& path, bool damage_has_shown) {
  Connection2 connection;
  connection.set_journal_mode(Connection2::kWal);
  if (!connection.Open(path, Connection2::kFail, Connection2::kExisting)) return connection.is_damaged();
  const char* const check = damage_has_shown ? "PRAGMA integrity_check(1)" : "PRAGMA quick_check(1)";
  std::string finding;
  const bool read = ReadFirstValue(connection.Prepare(check).get(), &finding);
  if (read && finding != "ok") LOG(ERROR) << "Damaged: " << path << ", " << finding;
  return read ? finding != "ok" : connection.is_damaged();
}

}  // namespace

bool RescueIfDamaged(const std::string& path, const RescueOptions& options) {
  const std::string rescued = path + ".rescued";
  if (!platform::PathExists(path) && platform::PathExists(rescued)) {
    platform::MovePath(rescued, path);  // a start was interrupted between its last two steps
  }
  if (!platform::PathExists(path) || !IsDamaged(path, options.damage_has_shown)) return true;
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
  if (!copied && options.leave_unreadable) return true;
  return PutDatabaseAside(path) && (!copied || platform::MovePath(rescued, path));
}

}  // namespace storage
