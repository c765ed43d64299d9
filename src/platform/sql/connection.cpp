#include "platform/sql/connection.h"

#include <errno.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include "platform/base/log.h"

namespace platform::sql {
namespace {

constexpr int kBusyTimeoutMs = 5000;
constexpr size_t kMostKept = 16;

// SQLite would make the file readable by everybody. Not opened here: closing it would drop the locks that another
// connection of this process holds on it.
void CreatePrivateFile(const std::string& path) {
  if (!path.empty() && path[0] != ':') mknod(path.c_str(), S_IFREG | 0600, 0);
}

// Each connection would begin with room for twenty pages, and a client with a few accounts has a dozen of them that are
// hardly read. To count the memory, all threads would wait for one lock at each piece of it. To be called before SQLite
// does anything else.
void SetUpMemory() {
  static const int code =
      sqlite3_config(SQLITE_CONFIG_PAGECACHE, nullptr, 0, 0) | sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  (void)code;  // whatever it is, everything works
}

// Nothing but blanks, comments and semicolons is left of `sql`.
bool IsAtEnd(sqlite3* handle, const char* sql) {
  while (*sql) {
    sqlite3_stmt* next = nullptr;
    const char* rest = sql;
    const int code = sqlite3_prepare_v2(handle, sql, -1, &next, &rest);
    sqlite3_finalize(next);
    if (code != SQLITE_OK || next || rest == sql) return false;
    sql = rest;
  }
  return true;
}

// The reason behind a failure, if it is one of files.
int SystemErrorOf(sqlite3* handle, int primary_code) {
  if (primary_code == SQLITE_FULL) return ENOSPC;  // which SQLite does not keep
  if (primary_code != SQLITE_IOERR && primary_code != SQLITE_CANTOPEN) return 0;
  int error = sqlite3_system_errno(handle);
  // A write that fails at the commit is known to the file only.
  if (error == 0) sqlite3_file_control(handle, "main", SQLITE_FCNTL_LAST_ERRNO, &error);
  return error;
}

void CallFunction(sqlite3_context* context, int count, sqlite3_value** arguments) {
  const std::vector<Value> values(arguments, arguments + count);
  Value result(context);
  (*static_cast<const Connection::Function*>(sqlite3_user_data(context)))(values, &result);
}

}  // namespace

int64_t Value::GetInt64() const {
  return sqlite3_value_int64(argument_);
}

std::string_view Value::GetText() const {
  // The text first: asking for it may change the length.
  const void* data =
      sqlite3_value_type(argument_) == SQLITE_BLOB ? sqlite3_value_blob(argument_) : sqlite3_value_text(argument_);
  return {static_cast<const char*>(data), data ? static_cast<size_t>(sqlite3_value_bytes(argument_)) : 0};
}

const void* Value::GetPointer(const char* type) const {
  return sqlite3_value_pointer(argument_, type);
}

void Value::SetInt64(int64_t value) {
  sqlite3_result_int64(result_, value);
}

void Value::SetText(std::string_view text) {
  sqlite3_result_text64(result_, text.data() ? text.data() : "", text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void Value::SetNull() {
  sqlite3_result_null(result_);
}

Connection::Connection() = default;

Connection::~Connection() {
  Close();
}

bool Connection::Open(const std::string& path, Mode mode) {
  Close();
  error_code_ = system_error_ = 0;
  error_text_.clear();
  mode_ = mode;
  if (mode == kCreate) CreatePrivateFile(path);
  SetUpMemory();
  constexpr int flags[] = {SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, SQLITE_OPEN_READWRITE, SQLITE_OPEN_READONLY};
  sqlite3* handle = nullptr;
  const int code =
      sqlite3_open_v2(path.c_str(), &handle,
                      flags[mode] | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_PRIVATECACHE | SQLITE_OPEN_EXRESCODE, nullptr);
  {
    std::lock_guard guard(lock_);
    handle_ = handle;
  }
  if (code != SQLITE_OK) {
    Fail(code, "open " + path);
    Close();
    return false;
  }
  if (mode != kReadOnly && sqlite3_db_readonly(handle, "main") == 1) {
    Fail(SQLITE_READONLY, "open " + path, "the file cannot be written");
    Close();
    return false;
  }
  sqlite3_busy_timeout(handle, kBusyTimeoutMs);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
  return true;
}

void Connection::Close() {
  for (Statement* statement : statements_) sqlite3_finalize(std::exchange(statement->handle_, nullptr));
  statements_.clear();
  for (sqlite3_stmt* const statement : std::exchange(kept_, {})) sqlite3_finalize(statement);
  sqlite3* handle;
  {
    std::lock_guard guard(lock_);
    handle = std::exchange(handle_, nullptr);
  }
  sqlite3_close_v2(handle);  // may take long: the journal is written back
}

bool Connection::Execute(const std::string& sql) {
  const int code = sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr);
  return code == SQLITE_OK || Fail(code, sql);
}

std::unique_ptr<Statement> Connection::Prepare(const std::string& sql) {
  sqlite3_stmt* handle = TakeKept(sql);
  if (!handle) {
    const char* rest = nullptr;
    const int code = sqlite3_prepare_v2(handle_, sql.c_str(), static_cast<int>(sql.size() + 1), &handle, &rest);
    if (code != SQLITE_OK) {
      Fail(code, sql);
      return nullptr;
    }
    if (!handle || !IsAtEnd(handle_, rest)) {
      sqlite3_finalize(handle);
      Fail(SQLITE_MISUSE, sql, "not exactly one statement");
      return nullptr;
    }
  }
  std::unique_ptr<Statement> statement(new Statement(this, handle));
  statements_.insert(statement.get());
  return statement;
}

sqlite3_stmt* Connection::TakeKept(const std::string& sql) {
  const auto kept = std::ranges::find_if(kept_, [&](sqlite3_stmt* one) { return sql == sqlite3_sql(one); });
  if (kept == kept_.end()) return nullptr;
  sqlite3_stmt* const statement = *kept;
  kept_.erase(kept);
  return statement;
}

void Connection::Keep(sqlite3_stmt* statement) {
  // A PRAGMA may do its work when it is read, and would do nothing the next time.
  if (sqlite3_strnicmp(sqlite3_sql(statement), "PRAGMA", 6) == 0) return static_cast<void>(sqlite3_finalize(statement));
  sqlite3_reset(statement);  // so that it holds no lock
  sqlite3_clear_bindings(statement);
  kept_.push_front(statement);
  if (kept_.size() <= kMostKept) return;
  sqlite3_finalize(kept_.back());
  kept_.pop_back();
}

bool Connection::Attach(const std::string& path, const std::string& schema) {
  if (mode_ == kCreate) CreatePrivateFile(path);
  auto statement = Prepare("ATTACH DATABASE ? AS ?");
  return statement && statement->BindText(0, path) && statement->BindText(1, schema) && statement->Run();
}

bool Connection::ReadPart(const std::string& table, const std::string& column, int64_t rowid, size_t begin, size_t size,
                          std::string* part) {
  sqlite3_blob* blob = nullptr;
  int code = sqlite3_blob_open(handle_, "main", table.c_str(), column.c_str(), rowid, 0, &blob);
  if (code == SQLITE_OK) {
    const size_t whole = sqlite3_blob_bytes(blob);
    begin = std::min(begin, whole);
    part->resize(std::min(size, whole - begin));
    code = sqlite3_blob_read(blob, part->data(), static_cast<int>(part->size()), static_cast<int>(begin));
  }
  sqlite3_blob_close(blob);
  return code == SQLITE_OK || Fail(code, "read a part of " + table + "." + column);
}

int64_t Connection::last_insert_id() const {
  return handle_ ? sqlite3_last_insert_rowid(handle_) : 0;
}

int Connection::changed_rows() const {
  return handle_ ? sqlite3_changes(handle_) : 0;
}

bool Connection::in_transaction() const {
  return handle_ && !sqlite3_get_autocommit(handle_);
}

void Connection::Interrupt() {
  std::lock_guard guard(lock_);
  if (handle_) sqlite3_interrupt(handle_);
}

bool Connection::AddFunction(const std::string& name, int argument_count, bool deterministic, Function function) {
  const std::string what = "function " + name;
  if (!handle_) return Fail(SQLITE_MISUSE, what);
  // SQLite owns the function, also when it refuses it.
  const int code = sqlite3_create_function_v2(handle_, name.c_str(), argument_count,
                                              SQLITE_UTF8 | (deterministic ? SQLITE_DETERMINISTIC : 0),
                                              new Function(std::move(function)), CallFunction, nullptr, nullptr,
                                              [](void* data) { delete static_cast<Function*>(data); });
  return code == SQLITE_OK || Fail(code, what);
}

bool Connection::Fail(int code, const std::string& sql, const char* reason) {
  const int primary = code & 0xFF;
  error_code_ = code;
  system_error_ = handle_ ? SystemErrorOf(handle_, primary) : 0;
  error_text_ = !handle_ ? "the database is closed" : reason ? reason : sqlite3_errmsg(handle_);
  LOG(ERROR) << "SQL error " << code << ", " << error_text_ << ": " << sql;
  OnError(primary, sql);  // last, because it may close the connection
  return false;
}

}  // namespace platform::sql
