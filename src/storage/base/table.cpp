/*
 * Builds SQL text from lists of column names and has the connection prepare it. The Prepare
 * methods pass the text of their Build counterparts to PrepareStatement, whose result is null on
 * failure. Names go into the text unquoted, while values stay `?` markers to be bound later.
 * Without columns, a select uses `*`, but insert and update read the names from the file.
 */
#include "storage/base/table.h"

#include "storage/base/connection.h"

namespace storage {
namespace {

// The separator depends on what is already in the result, so a skipped name leaves no double
// comma: "A", "", "B" with the suffix "=?" become "A=?,B=?".
std::string Join(const Columns& columns, std::string_view separator, std::string_view suffix = {}) {
  std::string result;
  for (const std::string_view column : columns) {
    if (column.empty()) continue;
    if (!result.empty()) result += separator;
    result.append(column).append(suffix);
  }
  return result;
}

std::string AddWhere(std::string sql, std::string_view where) {
  if (!where.empty()) sql.append(" ").append(where);
  return sql;
}

}  // namespace

std::string Table::BuildInsert(const Columns& columns, InsertMode mode) const {
  // Indexed by the value of InsertMode, so both must keep the same order.
  static constexpr const char* kModes[] = {"", " OR REPLACE", " OR IGNORE", " OR ABORT"};
  const std::string names = Join(columns, ",");
  // Commas are counted, not entries, because one entry may hold several names: "Id,Name" and
  // "State" join to a text with two commas and get three markers.
  int count = names.empty() ? ColumnCount() : 1 + static_cast<int>(std::ranges::count(names, ','));
  std::string markers;
  while (count-- > 0) markers += markers.empty() ? "?" : ",?";
  return std::string("INSERT") + kModes[static_cast<int>(mode)] + " INTO " + name_ +
         (names.empty() ? "" : "(" + names + ")") + " VALUES(" + markers + ")";
}

std::string Table::BuildSelect(const Columns& columns, std::string_view where) const {
  const std::string names = Join(columns, ",");
  return AddWhere("SELECT " + (names.empty() ? "*" : names) + " FROM " + name_, where);
}

std::string Table::BuildUpdate(const Columns& columns, std::string_view where) const {
  std::string values = Join(columns, ",", "=?");
  if (values.empty()) {
    // `all` must outlive the Join, since Columns holds only views of its strings. The markers of
    // SET come before those of `where`: with two columns, the first value of `where` is bound at
    // index 2.
    const std::vector<std::string> all = ReadColumnNames();
    values = Join(Columns(all.begin(), all.end()), ",", "=?");
  }
  return AddWhere("UPDATE " + name_ + " SET " + values, where);
}

std::string Table::BuildDelete(std::string_view where) const {
  return AddWhere("DELETE FROM " + name_, where);
}

StatementPtr Table::PrepareStatement(const std::string& sql) const {
  return connection_->Prepare(sql);
}

StatementPtr Table::PrepareInsert(const Columns& columns, InsertMode mode) const {
  return PrepareStatement(BuildInsert(columns, mode));
}

StatementPtr Table::PrepareSelect(const Columns& columns, std::string_view where) const {
  return PrepareStatement(BuildSelect(columns, where));
}

StatementPtr Table::PrepareUpdate(const Columns& columns, std::string_view where) const {
  return PrepareStatement(BuildUpdate(columns, where));
}

StatementPtr Table::PrepareDelete(std::string_view where) const {
  return PrepareStatement(BuildDelete(where));
}

std::string Table::IndexName(const Columns& columns) const {
  // Neither uniqueness nor `where` is part of the name. A second index on the same columns in the
  // same order would count as existing and not be created, and DropIndex needs that same order.
  return name_ + "IndexOf" + Join(columns, "AND");
}

bool Table::CreateIndex(const Columns& columns, bool unique, std::string_view where) const {
  const std::string names = Join(columns, ",");
  if (names.empty() || name_.empty()) return false;
  return connection_->Execute(AddWhere(std::string("CREATE ") + (unique ? "UNIQUE " : "") + "INDEX IF NOT EXISTS " +
                                           IndexName(columns) + " ON " + name_ + " (" + names + ")",
                                       where));
}

bool Table::DropIndex(const Columns& columns) const {
  return connection_->Execute("DROP INDEX IF EXISTS " + IndexName(columns));
}

std::vector<std::string> Table::ReadColumnNames() const {
  std::vector<std::string> names;
  // Column 1 of table_info is the name. A table that does not exist gives no rows, hence an empty
  // list.
  const StatementPtr statement = PrepareStatement("PRAGMA table_info(" + name_ + ")");
  while (statement && statement->Step()) names.emplace_back(statement->GetText(1));
  return names;
}

bool Table::Exists() const {
  return connection_->DoesTableExist(name_);
}

}  // namespace storage
