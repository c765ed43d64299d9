#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/sql/statement.h"

struct sqlite3;
struct sqlite3_context;
struct sqlite3_value;

namespace platform::sql {

// One argument or the result of an own function. Lives during the call.
class Value {
 public:
  explicit Value(sqlite3_value* argument) : argument_(argument) {}
  explicit Value(sqlite3_context* result) : result_(result) {}

  int64_t GetInt64() const;
  std::string_view GetText() const;
  const void* GetPointer(const char* type) const;  // null: another type, or none

  void SetInt64(int64_t value);
  void SetText(std::string_view text);
  void SetNull();

 private:
  sqlite3_value* argument_ = nullptr;
  sqlite3_context* result_ = nullptr;
};

// One SQLite database. It and its statements belong to one thread at a time. Double-quoted texts are names, never
// strings; a busy database is waited for up to 5 s. Every failure is logged here.
class Connection {
 public:
  Connection();
  virtual ~Connection();
  Connection(const Connection&) = delete;

  enum Mode { kCreate, kExisting, kReadOnly };
  bool Open(const std::string& path, Mode mode = kCreate);
  void Close();
  bool is_open() const { return handle_ != nullptr; }

  bool Execute(const std::string& sql);                        // one or more statements without values
  std::unique_ptr<Statement> Prepare(const std::string& sql);  // exactly one; null
  bool Attach(const std::string& path, const std::string& schema);
  // Of a text or blob `size` bytes from `begin` on, or those that there are, without what lies before them.
  bool ReadPart(const std::string& table, const std::string& column, int64_t rowid, size_t begin, size_t size,
                std::string* part);
  int64_t last_insert_id() const;
  int changed_rows() const;     // by the last statement
  bool in_transaction() const;  // some failures, as a full disk, end one by themselves and undo it

  // Of the last failure since Open.
  int error_code() const { return error_code_; }      // SQLite's, extended; 0 none
  int system_error() const { return system_error_; }  // errno, when a file operation failed; else 0
  const std::string& error_text() const { return error_text_; }

  void Interrupt();  // any thread: what runs fails

  using Function = std::function<void(const std::vector<Value>& arguments, Value* result)>;
  bool AddFunction(const std::string& name, int argument_count, bool deterministic, Function function);  // -1: any

 protected:
  // Called for every failure; `code` is the primary one: 11 damaged, 26 no database. It may close the connection.
  virtual void OnError(int code, const std::string& sql) {}

 private:
  friend class Statement;
  friend class FullTextApi;
  sqlite3_stmt* TakeKept(const std::string& sql);  // null: none
  void Keep(sqlite3_stmt* statement);
  // False. `reason`: what SQLite does not know.
  bool Fail(int code, const std::string& sql, const char* reason = nullptr);

  std::mutex lock_;  // of `handle_` between Close and Interrupt
  sqlite3* handle_ = nullptr;
  Mode mode_ = kCreate;
  std::set<Statement*> statements_;
  std::list<sqlite3_stmt*> kept_;  // the last ones that were done with, newest first: reading SQL costs more than a row
  int error_code_ = 0, system_error_ = 0;
  std::string error_text_;
};

}  // namespace platform::sql
