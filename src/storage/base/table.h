#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "storage/base/statement_values.h"

namespace storage {

class Connection2;

using Columns = std::vector<std::string_view>;  // empty names are skipped

enum class InsertMode { kPlain, kReplace, kIgnore, kAbort };

// Builds and prepares the statements of one table. Names of tables and columns are constants of the program. A `where`
// is everything behind the table's name: "WHERE Name=? ORDER BY ID".
class Table {
 public:
  Table(Connection2* connection, std::string name) : connection_(connection), name_(std::move(name)) {}
  virtual ~Table() = default;
  virtual bool CreateTable() = 0;  // with its indexes; what is there stays

  const std::string& name() const { return name_; }

  // No columns: all that the table has in this file.
  std::string BuildInsert(const Columns& columns, InsertMode mode = InsertMode::kPlain) const;
  std::string BuildSelect(const Columns& columns, std::string_view where = {}) const;
  std::string BuildUpdate(const Columns& columns, std::string_view where = {}) const;
  std::string BuildDelete(std::string_view where = {}) const;

  StatementPtr PrepareStatement(const std::string& sql) const;
  StatementPtr PrepareInsert(const Columns& columns, InsertMode mode = InsertMode::kPlain) const;
  StatementPtr PrepareSelect(const Columns& columns, std::string_view where = {}) const;
  StatementPtr PrepareUpdate(const Columns& columns, std::string_view where) const;
  StatementPtr PrepareDelete(std::string_view where) const;

  std::string IndexName(const Columns& columns) const;  // "MailMetaIndexOfMailboxANDUnread"
  bool CreateIndex(const Columns& columns, bool unique = false, std::string_view where = {}) const;
  bool DropIndex(const Columns& columns) const;
  std::vector<std::string> ReadColumnNames() const;
  int ColumnCount() const { return static_cast<int>(ReadColumnNames().size()); }
  bool Exists() const;

 protected:
  Connection2* connection() const { return connection_; }

 private:
  Connection2* const connection_;
  const std::string name_;
};

// A table whose single rows are found by one column.
class SchemaTable : public Table {
 public:
  SchemaTable(Connection2* connection, std::string name, std::string key_column)
      : Table(connection, std::move(name)), key_column_(std::move(key_column)) {}

  std::string WhereKey() const { return "WHERE " + key_column_ + "=?"; }
  StatementPtr PrepareSelectByKey(const Columns& columns) const { return PrepareSelect(columns, WhereKey()); }
  // The key comes after the columns.
  StatementPtr PrepareUpdateByKey(const Columns& columns) const { return PrepareUpdate(columns, WhereKey()); }
  StatementPtr PrepareDeleteByKey() const { return PrepareDelete(WhereKey()); }
  template <class Key>
  bool DeleteByKey(const Key& key) const {
    return RunWith(PrepareDeleteByKey().get(), key);
  }

 private:
  const std::string key_column_;
};

}  // namespace storage
