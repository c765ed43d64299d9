#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/sql/statement.h"

namespace storage {

using platform::sql::Statement;
using StatementPtr = std::unique_ptr<Statement>;  // null: it could not be prepared

// Numbers, bools, enumerations and texts as themselves, nullptr and an empty optional as NULL.
template <class T>
bool BindValue(Statement* statement, int index, const T& value) {
  if constexpr (std::is_null_pointer_v<T>) {
    return statement->BindNull(index);
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return statement->BindInt64(index, static_cast<int64_t>(value));
  } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    return statement->BindText(index, value);
  } else {
    return value ? BindValue(statement, index, *value) : statement->BindNull(index);
  }
}

// From `first` on. Stops at the first that fails.
template <class... T>
bool BindValues([[maybe_unused]] Statement* statement, int first, const T&... values) {
  return (BindValue(statement, first++, values) && ...);
}

// By the wanted type, not by the cell's: a column declared TEXT keeps numbers as texts.
template <class T>
void ReadColumn(const Statement& statement, int column, T* value) {
  if constexpr (std::is_same_v<T, bool>) {
    *value = statement.GetInt64(column) != 0;
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    *value = static_cast<T>(statement.GetInt64(column));
  } else {
    *value = T(statement.GetText(column));
  }
}

// From `first` on. False, and nothing is read, when the row has fewer columns.
template <class... T>
bool ReadColumns(const Statement& statement, int first, T*... values) {
  if (statement.column_count() < first + static_cast<int>(sizeof...(values))) return false;
  (ReadColumn(statement, first++, values), ...);
  return true;
}

// One step, and the first column of its row. False: no row.
template <class T>
bool ReadFirstValue(Statement* statement, T* value) {
  if (!statement || !statement->Step()) return false;
  ReadColumn(*statement, 0, value);
  return true;
}

// Calls `read` for each row. False: a step failed, or the statement is null.
template <class Read>
bool ReadRows(Statement* statement, Read read) {
  while (statement && statement->Step()) read(*statement);
  return statement && statement->ok();
}

// Binds the values from 0 on and runs to the end. False also for a null statement.
template <class... T>
bool RunWith(Statement* statement, const T&... values) {
  return statement && BindValues(statement, 0, values...) && statement->Run();
}

struct StatementResetter {
  void operator()(Statement* statement) const { statement->Reset(); }
};
using StatementUse = std::unique_ptr<Statement, StatementResetter>;

// A statement that is prepared at its first use and kept. Each use resets it at its end, or an unfinished one would
// hold its lock on the database. One use at a time.
//   auto statement = by_id_.Use([&] { return table_.PrepareSelectByKey({}); });
class KeptStatement {
 public:
  template <class Prepare>
  StatementUse Use(Prepare prepare) {
    if (!statement_) statement_ = prepare();
    return StatementUse(statement_.get());
  }

 private:
  StatementPtr statement_;
};

}  // namespace storage
