#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "entity/lazy_list.h"
#include "entity/mail_address.h"
#include "shared/json.h"
#include "storage/base/connection.h"
#include "storage/base/table.h"

namespace storage {

// Kinds of accounts whose tables have a column, one bit each.
enum AccountKinds : uint8_t {
  kOnlyWebmail = 1 << entity::kWebmail,
  kOnlyImap = 1 << entity::kImap,
  kMime = 1 << entity::kImap | 1 << entity::kPop,
  kOnlyActiveSync = 1 << entity::kActiveSync,
  kAllButWebmail = kMime | kOnlyActiveSync,
  kEveryKind = kOnlyWebmail | kAllButWebmail,
};

// A column and the member of the record that it holds.
template <class Record>
struct RecordColumn {
  const char* name;
  const char* type;  // as declared
  AccountKinds kinds;
  bool (*bind)(Statement* statement, int index, const Record& record);
  void (*read)(const Statement& statement, int column, Record* record);
};

// Records are JSON, in texts; none is "".
template <class T>
bool BindMember(Statement* statement, int index, const T& value) {
  if constexpr (std::is_base_of_v<shared::JsonSeriable, T>) {
    return statement->BindText(index, value.empty() ? std::string() : shared::JsonWrite(value));
  } else if constexpr (requires { value.stored(); }) {
    return statement->BindText(index, value.stored());
  } else if constexpr (requires { value->ToJson(); }) {
    return statement->BindText(index, value ? shared::JsonWrite(*value) : std::string());
  } else {
    return BindValue(statement, index, value);
  }
}

template <class T>
void ReadMember(const Statement& statement, int column, T* value) {
  if constexpr (std::is_base_of_v<shared::JsonSeriable, T>) {
    if (const std::string_view text = statement.GetText(column); !text.empty()) value->FromJson(shared::JsonRead(text));
  } else if constexpr (requires { value->stored(); }) {
    *value = T::FromStored(std::string(statement.GetText(column)));
  } else if constexpr (requires { (*value)->ToJson(); }) {
    const std::string_view text = statement.GetText(column);
    auto record = std::make_shared<std::remove_const_t<typename T::element_type>>();
    if (!text.empty() && record->FromJson(shared::JsonRead(text))) *value = std::move(record);
  } else if constexpr (requires { typename T::element_type; }) {
    if (statement.GetType(column) != Statement::kNull) {
      *value = std::make_shared<std::remove_const_t<typename T::element_type>>(statement.GetText(column));
    }
  } else {
    ReadColumn(statement, column, value);
  }
}

template <class T, class Owner>
Owner OwnerOf(T Owner::*);

// The member may belong to a class derived from the record: others have NULL there.
template <class Record, auto member>
constexpr RecordColumn<Record> MapColumn(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  using Owner = decltype(OwnerOf(member));
  if constexpr (std::is_base_of_v<Owner, Record>) {
    return {name, type, kinds,
            [](Statement* statement, int index, const Record& record) {
              return BindMember(statement, index, record.*member);
            },
            [](const Statement& statement, int column, Record* record) {
              ReadMember(statement, column, &(record->*member));
            }};
  } else {
    return {name, type, kinds,
            [](Statement* statement, int index, const Record& record) {
              const auto* owner = dynamic_cast<const Owner*>(&record);
              return owner ? BindMember(statement, index, owner->*member) : statement->BindNull(index);
            },
            [](const Statement& statement, int column, Record* record) {
              if (auto* owner = dynamic_cast<Owner*>(record)) ReadMember(statement, column, &(owner->*member));
            }};
  }
}

// One that no record uses: NULL.
template <class Record>
constexpr RecordColumn<Record> MapUnused(const char* name, const char* type) {
  return {name, type, kEveryKind,
          [](Statement* statement, int index, const Record&) { return statement->BindNull(index); },
          [](const Statement&, int, Record*) {}};
}

// A number whose 0 is stored as NULL: an id that the database has yet to give, a state that few rows have.
template <class Record, auto member>
constexpr RecordColumn<Record> MapNumberOrNull(const char* name, const char* type, AccountKinds kinds = kEveryKind) {
  RecordColumn<Record> column = MapColumn<Record, member>(name, type, kinds);
  column.bind = [](Statement* statement, int index, const Record& record) {
    return record.*member == 0 ? statement->BindNull(index) : BindValue(statement, index, record.*member);
  };
  return column;
}

// A table of records. Its first column is the key. Statements name their columns, because files that were upgraded may
// have them in another order.
template <class Record>
class RecordTable : public SchemaTable {
 public:
  const Columns& columns() const { return columns_; }
  bool Has(std::string_view column) const { return std::ranges::find(columns_, column) != columns_.end(); }

  StatementPtr PrepareSelectRecords(std::string_view where) const { return PrepareSelect(columns_, where); }
  StatementPtr PrepareInsertRecord(InsertMode mode = InsertMode::kPlain) const { return PrepareInsert(columns_, mode); }

  // Rows of PrepareSelectRecords, values of PrepareInsertRecord.
  void ReadRecord(const Statement& statement, Record* record) const {
    for (size_t i = 0; i < mapping_.size(); ++i) mapping_[i]->read(statement, static_cast<int>(i), record);
  }
  // Into a list of records or of pointers to them. It is cleared first; after false it is empty. The values are those
  // of `where`.
  template <class Item, class... T>
  bool ReadRecords(std::string_view where, std::vector<Item>* records, const T&... values) const {
    records->clear();
    const StatementPtr statement = PrepareSelectRecords(where);
    const bool read =
        statement && BindValues(statement.get(), 0, values...) && ReadRows(statement.get(), [&](const Statement& row) {
          if constexpr (std::is_same_v<Item, Record>) {
            ReadRecord(row, &records->emplace_back());
          } else {
            ReadRecord(row, records->emplace_back(std::make_shared<Record>()).get());
          }
        });
    if (!read) records->clear();
    return read;
  }
  // Also replaces the row with the record's key.
  bool WriteRecord(const Record& record) {
    const StatementUse statement = write_.Use([this] { return PrepareInsertRecord(InsertMode::kReplace); });
    return statement && BindRecord(statement.get(), record) && statement->Run();
  }
  // Some columns only: behind the key begin the values of an update.
  bool BindRecord(Statement* statement, const Record& record, size_t first = 0, size_t count = SIZE_MAX) const {
    count = std::min(count, mapping_.size() - first);
    for (size_t i = 0; i < count; ++i) {
      if (!mapping_[first + i]->bind(statement, static_cast<int>(i), record)) return false;
    }
    return true;
  }

 protected:
  RecordTable(Connection2* connection, std::string name, entity::AccountKind account_kind,
              std::span<const RecordColumn<Record>> all)
      : SchemaTable(connection, std::move(name), all.front().name) {
    for (const RecordColumn<Record>& column : all) {
      if (account_kind > entity::kActiveSync || !(column.kinds >> account_kind & 1)) continue;
      mapping_.push_back(&column);
      columns_.push_back(column.name);
    }
  }

  // The same columns whatever the account.
  RecordTable(Connection2* connection, std::string name, std::span<const RecordColumn<Record>> all)
      : RecordTable(connection, std::move(name), entity::kWebmail, all) {}

  // False also for a kind of account that has no layout. `constraints` stand behind the columns.
  bool CreateColumns(const std::string& schema = "main", const std::string& constraints = {}) const {
    std::string declarations;
    for (const RecordColumn<Record>* column : mapping_) {
      declarations += (declarations.empty() ? "" : ",") + std::string(column->name) + " " + column->type;
    }
    return !mapping_.empty() && connection()->Execute("CREATE TABLE IF NOT EXISTS " + schema + "." + name() + "(" +
                                                      declarations + constraints + ")");
  }

  bool AddColumn(const std::string& declaration, const std::string& schema = "main") const {
    return connection()->Execute("ALTER TABLE " + schema + "." + name() + " ADD COLUMN " + declaration);
  }

 private:
  std::vector<const RecordColumn<Record>*> mapping_;
  Columns columns_;
  KeptStatement write_;
};

}  // namespace storage
