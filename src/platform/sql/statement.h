#pragma once

#include <cstdint>
#include <string_view>

struct sqlite3_stmt;

namespace platform::sql {

class Connection;

// A prepared statement, made by Connection::Prepare. Indexes of values and columns begin at 0. On the connection's
// thread; it dies before its connection, and fails once that is closed.
class Statement {
 public:
  ~Statement();
  Statement(const Statement&) = delete;

  bool BindInt64(int index, int64_t value);
  bool BindDouble(int index, double value);
  bool BindText(int index, std::string_view text);  // with its length: zero bytes count
  bool BindBlob(int index, std::string_view data);
  bool BindNull(int index);
  bool BindPointer(int index, const void* object, const char* type);  // for own functions; SQL cannot make one
  // The text or data must live and stay until Reset: for large bodies.
  bool BindTextInPlace(int index, std::string_view text);
  bool BindBlobInPlace(int index, std::string_view data);

  bool Step();                     // true: there is a row
  bool Run();                      // steps to the end; false: failed, or it was at its end already
  bool ok() const { return ok_; }  // no step has failed since Reset
  void Reset();                    // for the next use; forgets the values

  enum Type { kNull, kInt64, kDouble, kText, kBlob };
  int column_count() const;
  Type GetType(int column) const;
  int64_t GetInt64(int column) const;  // also from a text that is a number
  double GetDouble(int column) const;
  std::string_view GetText(int column) const;  // text or blob, until the next Step or Reset

 private:
  friend class Connection;
  Statement(Connection* connection, sqlite3_stmt* handle) : connection_(connection), handle_(handle) {}
  bool Check(int code, const char* reason = nullptr);

  Connection* connection_;
  sqlite3_stmt* handle_;  // null once the connection is closed
  bool ended_ = false;    // SQLite would start anew at the next step
  bool ok_ = true;
};

}  // namespace platform::sql
