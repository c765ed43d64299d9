/*
 * Runs one prepared SQLite statement: values are bound, Step or Run moves through the rows, the
 * Get methods read the current one, and Reset makes it ready for new values. Results of binding
 * and stepping go through Check, which hands failures to the connection. SQLite counts parameters
 * from 1 but columns from 0, so only the bind methods add 1 to the index.
 */
#include "platform/sql/statement.h"

#include <sqlite3.h>

#include "platform/sql/connection.h"

namespace platform::sql {
namespace {

// SQLite takes a null pointer for NULL.
const char* DataOf(std::string_view data) {
  return data.data() ? data.data() : "";
}

}  // namespace

Statement::~Statement() {
  if (!handle_) return;
  connection_->statements_.erase(this);
  connection_->Keep(handle_);
}

bool Statement::Check(int code, const char* reason) {
  if (code == SQLITE_OK) [[likely]]
    return true;
  const char* sql = sqlite3_sql(handle_);
  // Fail gets its own copy of the SQL, because OnError may close the connection and free the text
  // along with this statement.
  return connection_->Fail(code, sql ? sql : "", reason);
}

bool Statement::BindInt64(int index, int64_t value) {
  return Check(sqlite3_bind_int64(handle_, index + 1, value));
}

bool Statement::BindDouble(int index, double value) {
  return Check(sqlite3_bind_double(handle_, index + 1, value));
}

bool Statement::BindText(int index, std::string_view text) {
  return Check(sqlite3_bind_text64(handle_, index + 1, DataOf(text), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

bool Statement::BindBlob(int index, std::string_view data) {
  return Check(sqlite3_bind_blob64(handle_, index + 1, DataOf(data), data.size(), SQLITE_TRANSIENT));
}

bool Statement::BindNull(int index) {
  return Check(sqlite3_bind_null(handle_, index + 1));
}

bool Statement::BindPointer(int index, const void* object, const char* type) {
  return Check(sqlite3_bind_pointer(handle_, index + 1, const_cast<void*>(object), type, nullptr));
}

bool Statement::BindTextInPlace(int index, std::string_view text) {
  return Check(sqlite3_bind_text64(handle_, index + 1, DataOf(text), text.size(), SQLITE_STATIC, SQLITE_UTF8));
}

bool Statement::BindBlobInPlace(int index, std::string_view data) {
  return Check(sqlite3_bind_blob64(handle_, index + 1, DataOf(data), data.size(), SQLITE_STATIC));
}

bool Statement::Step() {
  // Without this, a Step after the end would execute the statement again, an INSERT included.
  if (ended_) return false;
  const int code = sqlite3_step(handle_);
  if (code == SQLITE_ROW) return true;
  ended_ = true;
  ok_ = code == SQLITE_DONE;
  if (!ok_) Check(code);
  return false;
}

bool Statement::Run() {
  if (ended_) {
    ok_ = false;
    return Check(SQLITE_MISUSE, "run again without Reset");
  }
  while (Step()) {
  }
  return ok_;
}

void Statement::Reset() {
  ended_ = false;
  ok_ = true;
  if (!handle_) return;
  sqlite3_reset(handle_);
  // This also drops the pointers to data bound in place, so the caller may free that data
  // afterwards.
  sqlite3_clear_bindings(handle_);
}

int Statement::column_count() const {
  return sqlite3_column_count(handle_);
}

Statement::Type Statement::GetType(int column) const {
  switch (sqlite3_column_type(handle_, column)) {
    case SQLITE_INTEGER:
      return kInt64;
    case SQLITE_FLOAT:
      return kDouble;
    case SQLITE_TEXT:
      return kText;
    case SQLITE_BLOB:
      return kBlob;
    default:
      return kNull;
  }
}

int64_t Statement::GetInt64(int column) const {
  return sqlite3_column_int64(handle_, column);
}

double Statement::GetDouble(int column) const {
  return sqlite3_column_double(handle_, column);
}

std::string_view Statement::GetText(int column) const {
  // The text first: asking for it may change the length.
  const void* data = sqlite3_column_type(handle_, column) == SQLITE_BLOB ? sqlite3_column_blob(handle_, column)
                                                                         : sqlite3_column_text(handle_, column);
  // NULL gives an empty view with null data, and so does a blob of no bytes; GetType tells them
  // apart.
  return {static_cast<const char*>(data), data ? static_cast<size_t>(sqlite3_column_bytes(handle_, column)) : 0};
}

}  // namespace platform::sql
