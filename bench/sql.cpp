// Writes and reads 100,000 rows through our classes and through the bare C interface.
// Links: platform_sql sqlite3
#include <sqlite3.h>
#include <stdlib.h>

#include "bench/support.h"
#include "platform/sql/connection.h"

namespace {

// Runs the same work twice, through the project's connection class and through plain SQLite calls:
// create the table, insert all rows in one transaction, read them back. Both use one database file
// in turn, and both must arrive at the sum that main works out beforehand, which shows that every
// column was really read. The ratio is then the cost of the wrapper.
constexpr int kRows = 100'000;
// Dropping the table lets every round start from an empty one in the same file. With synchronous
// off, SQLite does not wait for the disk, whose pace would hide the difference between the two
// sides.
constexpr char kCreate[] =
    "PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; DROP TABLE IF EXISTS Mail; "
    "CREATE TABLE Mail(Id INTEGER PRIMARY KEY, Time INTEGER, Sender TEXT, Subject TEXT, Header BLOB)";
constexpr char kInsert[] = "INSERT INTO Mail VALUES(?, ?, ?, ?, ?)";
constexpr char kSelect[] = "SELECT Id, Time, Sender, Subject, Header FROM Mail";
const std::string sender = "Somebody <somebody@example.com>", subject = "A subject of the usual length, no more";
const std::string header(200, 'h');
// What was read, so that nothing can be left out.
int64_t expected = 0;

void Expect(bool right) {
  if (right) return;
  fprintf(stderr, "A statement failed or gave something else\n");
  exit(1);
}

void Ours(const std::string& path) {
  platform::sql::Connection connection;
  Expect(connection.Open(path) && connection.Execute(kCreate) && connection.Execute("BEGIN"));
  auto insert = connection.Prepare(kInsert);
  for (int i = 0; i < kRows; ++i) {
    // Parameters count from 0 here, but from 1 in the C interface that Bare uses.
    Expect(insert->BindInt64(0, i) && insert->BindInt64(1, i * 1000) && insert->BindText(2, sender) &&
           insert->BindText(3, subject) && insert->BindBlob(4, header) && insert->Run());
    // A statement that has run must be reset before it can be bound and run again.
    insert->Reset();
  }
  Expect(connection.Execute("COMMIT"));
  int64_t sum = 0;
  auto select = connection.Prepare(kSelect);
  while (select->Step()) {
    sum += select->GetInt64(0) + select->GetInt64(1) + select->GetText(2).size() + select->GetText(3).size() +
           select->GetText(4).size();
  }
  // Step ends the loop on an error as well as after the last row, so ok() has to tell the two
  // apart.
  Expect(select->ok() && sum == expected);
}

void Bare(const std::string& path) {
  sqlite3* connection = nullptr;
  Expect(sqlite3_open_v2(path.c_str(), &connection, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX,
                         nullptr) == SQLITE_OK);
  Expect(sqlite3_exec(connection, kCreate, nullptr, nullptr, nullptr) == SQLITE_OK);
  Expect(sqlite3_exec(connection, "BEGIN", nullptr, nullptr, nullptr) == SQLITE_OK);
  sqlite3_stmt* insert = nullptr;
  sqlite3_prepare_v2(connection, kInsert, -1, &insert, nullptr);
  for (int i = 0; i < kRows; ++i) {
    sqlite3_bind_int64(insert, 1, i);
    sqlite3_bind_int64(insert, 2, i * 1000);
    sqlite3_bind_text(insert, 3, sender.data(), static_cast<int>(sender.size()), SQLITE_TRANSIENT);
    sqlite3_bind_text(insert, 4, subject.data(), static_cast<int>(subject.size()), SQLITE_TRANSIENT);
    sqlite3_bind_blob(insert, 5, header.data(), static_cast<int>(header.size()), SQLITE_TRANSIENT);
    Expect(sqlite3_step(insert) == SQLITE_DONE);
    sqlite3_reset(insert);
  }
  sqlite3_finalize(insert);
  Expect(sqlite3_exec(connection, "COMMIT", nullptr, nullptr, nullptr) == SQLITE_OK);
  int64_t sum = 0;
  sqlite3_stmt* select = nullptr;
  sqlite3_prepare_v2(connection, kSelect, -1, &select, nullptr);
  // The text is fetched first, so that the size is that of its UTF-8 form and the value is really
  // read, as on our side.
  const auto length = [select](int column) {
    sqlite3_column_text(select, column);
    return sqlite3_column_bytes(select, column);
  };
  while (sqlite3_step(select) == SQLITE_ROW) {
    sqlite3_column_blob(select, 4);
    sum += sqlite3_column_int64(select, 0) + sqlite3_column_int64(select, 1) + length(2) + length(3) +
           sqlite3_column_bytes(select, 4);
  }
  sqlite3_finalize(select);
  sqlite3_close(connection);
  Expect(sum == expected);
}

}  // namespace

int main() {
  // The texts have 31, 38 and 200 bytes, so row 2 adds 2 + 2000 + 269 = 2271. The total is about 5
  // * 10^12 and needs 64 bits.
  for (int64_t i = 0; i < kRows; ++i) expected += i + i * 1000 + sender.size() + subject.size() + header.size();
  std::string folder = "/tmp/quorvane-bench-XXXXXX";
  Expect(mkdtemp(folder.data()));
  const std::string path = folder + "/mail.db";
  const auto times = bench::Compare(
      15, [&] { Ours(path); }, [&] { Bare(path); });
  remove(path.c_str());
  // Works on an empty folder only. SQLite removes its WAL files when the last connection closes,
  // so the database was all that was left.
  remove(folder.c_str());
  bench::Report("sql", 1.1, times, 1000, "ms");
}
