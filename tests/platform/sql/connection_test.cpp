/*
 * Runs the SQL connection and statement classes against real SQLite databases: values, refusals,
 * reuse, open modes, damaged files, a full disk, two processes, interruption and own functions.
 * The fixture opens a database file in a temporary folder and makes the empty tables T and U; a
 * test that needs another state closes the connection and opens the same path again. Failures come
 * back both as return values and through a callback that records their codes. Work that needs a
 * second process runs in a forked child, which opens its own connection and answers by its exit
 * status.
 */
#include "platform/sql/connection.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/time.h"
#include "platform/files/files.h"
#include "tests/support/test_support.h"

namespace platform::sql {
namespace {

class TestConnection : public Connection {
 public:
  std::vector<int> errors;
  bool close_on_error = false;

 private:
  // With close_on_error set, the connection is closed from inside its own callback, while the
  // failed call is still on the stack.
  void OnError(int code, const std::string& sql) override {
    errors.push_back(code);
    if (close_on_error) Close();
  }
};

class SqlTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(connection_.Open(path_));
    // Value has no declared type, so SQLite stores each value as it is bound and converts nothing.
    // Id is an alias of the row's number, so inserts that leave it out count 1, 2, 3.
    ASSERT_TRUE(connection_.Execute("CREATE TABLE T(Id INTEGER PRIMARY KEY, Value); CREATE TABLE U(Id)"));
  }
  // The first column of the first row.
  static std::string Ask(Connection& connection, const std::string& sql) {
    // The text is copied into a string before the statement goes out of scope. A failed Prepare
    // and an empty result look the same here: both give "no row".
    auto statement = connection.Prepare(sql);
    return statement && statement->Step() ? std::string(statement->GetText(0)) : "no row";
  }

  test::TemporaryFolder folder_;
  // Built from folder_, which therefore has to be declared first. The connection comes last, so it
  // is gone before the folder is.
  const std::string path_ = folder_ / "test.db";
  TestConnection connection_;
};

TEST_F(SqlTest, ValuesComeBackAsTheyWere) {
  // The lengths are given because of the zero bytes: without them the first text would end at once
  // and be empty.
  const std::string text("\0a\0", 3), blob("\xff\0\n", 3);
  auto insert = connection_.Prepare("INSERT INTO T(Value) VALUES(?)");
  const std::function<bool()> binds[] = {
      [&] { return insert->BindText(0, text); },
      [&] { return insert->BindText(0, {}); },
      [&] { return insert->BindBlob(0, blob); },
      [&] { return insert->BindBlob(0, {}); },
      [&] { return insert->BindInt64(0, INT64_MIN); },
      [&] { return insert->BindDouble(0, 0.1); },
      [&] { return insert->BindNull(0); },
      [&] { return insert->BindTextInPlace(0, text); },
      [&] { return insert->BindBlobInPlace(0, blob); },
      [&] { return insert->BindText(0, "12 apples"); },
      [] { return true; },  // Reset forgot the last value
  };
  for (const auto& bind : binds) {
    // Every round inserts one row. Reset has to follow, since a statement that has run refuses to
    // run again without it.
    EXPECT_TRUE(bind() && insert->Run());
    insert->Reset();
  }
  // Eleven binds make eleven rows, numbered 1 to 11. The changed rows are those of the last insert
  // alone.
  EXPECT_EQ(connection_.last_insert_id(), 11);
  EXPECT_EQ(connection_.changed_rows(), 1);

  using S = Statement;
  // In the order of the binds above. Empty text and empty blob have to keep their types and not
  // turn into null; the number and the fraction are compared by their text.
  const std::pair<S::Type, std::string> expected[] = {
      {S::kText, text},    {S::kText, ""}, {S::kBlob, blob}, {S::kBlob, ""},   {S::kInt64, "-9223372036854775808"},
      {S::kDouble, "0.1"}, {S::kNull, ""}, {S::kText, text}, {S::kBlob, blob}, {S::kText, "12 apples"},
      {S::kNull, ""}};
  auto select = connection_.Prepare("SELECT Value FROM T ORDER BY Id;  -- all");
  ASSERT_TRUE(select);
  EXPECT_EQ(select->column_count(), 1);
  for (const auto& [type, value] : expected) {
    ASSERT_TRUE(select->Step());
    // Asked before the getters, because SQLite leaves a column's type undefined once its value has
    // been converted.
    EXPECT_EQ(select->GetType(0), type);
    // Holds trivially for the other rows. For this one SQLite takes the leading digits of the
    // text, which gives 12.
    EXPECT_TRUE(value != "12 apples" || select->GetInt64(0) == 12);
    EXPECT_EQ(select->GetText(0), value);
  }
  EXPECT_FALSE(select->Step());
  EXPECT_FALSE(select->Step());  // does not begin anew
  EXPECT_TRUE(select->ok());
  EXPECT_TRUE(connection_.errors.empty());
}

TEST_F(SqlTest, RefusesWhatWouldGoWrongSilently) {
  // SQLite itself compiles the first statement only and leaves the rest to the caller, so the
  // second DELETE would be lost without a word.
  EXPECT_FALSE(connection_.Prepare("DELETE FROM T; DELETE FROM U"));
  EXPECT_FALSE(connection_.Prepare("-- nothing"));
  EXPECT_FALSE(connection_.Prepare("SELECT \"no such column\" FROM T"));  // no string
  EXPECT_FALSE(connection_.Execute("INSERT INTO T VALUES(1, 2); nonsense"));
  auto insert = connection_.Prepare("INSERT INTO T VALUES(?, 0)");
  // Parameters count from 0, so 1 is already past the only one.
  EXPECT_FALSE(insert->BindInt64(1, 5));
  EXPECT_TRUE(insert->BindInt64(0, 5) && insert->Run());
  // The statement has run and was not reset. This also turns ok() false, until Reset.
  EXPECT_FALSE(insert->Run());
  EXPECT_FALSE(insert->ok());
  insert->Reset();
  EXPECT_TRUE(insert->BindInt64(0, 5));
  EXPECT_FALSE(insert->Run());  // the key is taken
  EXPECT_EQ(connection_.errors.back(), 19);
  // 19 + 6 * 256 = 1555, SQLite's extended code for a primary key that exists already. The
  // callback gets the low byte, 19, and error_code() the whole.
  EXPECT_EQ(connection_.error_code(), 19 | 6 << 8);

  auto select = connection_.Prepare("SELECT Id FROM T");
  ASSERT_TRUE(select->Step());
  // Both statements outlive the connection here. From now on they must fail quietly: getters give
  // 0, Step and Run give false, and Reset does nothing harmful.
  connection_.Close();
  EXPECT_EQ(select->GetInt64(0), 0);
  EXPECT_FALSE(select->Step());
  EXPECT_FALSE(select->ok());
  select->Reset();
  // The first call that succeeded would end the chain and fail the test, so each of them has to be
  // refused.
  EXPECT_FALSE(insert->BindInt64(0, 6) || insert->Run() || connection_.Execute("SELECT 1") ||
               connection_.Prepare("SELECT 1") || connection_.AddFunction("f", 0, true, {}));
}

TEST_F(SqlTest, AStatementServesAgainAsANewOne) {
  const std::string sql = "SELECT * FROM T WHERE Id>=?";
  ASSERT_TRUE(connection_.Execute("INSERT INTO T VALUES(1, 'a'), (2, 'b')"));
  auto select = connection_.Prepare(sql);
  ASSERT_TRUE(select->BindInt64(0, 1) && select->Step());
  // The statement stands on a row. If giving it up did not end the read, SQLite would refuse to
  // drop the table.
  select.reset();
  EXPECT_TRUE(connection_.Execute("DROP TABLE T")) << "somebody still reads it";
  ASSERT_TRUE(connection_.Execute("CREATE TABLE T(Id, Value, Third); INSERT INTO T VALUES(1, 2, 3)"));
  select = connection_.Prepare(sql);
  // The parameter is null again, and Id>=NULL is true for no row. A remembered 1 would find the
  // new row.
  EXPECT_FALSE(select->Step()) << "it remembers the value";
  select->Reset();
  ASSERT_TRUE(select->BindInt64(0, 1) && select->Step());
  // The old table had two columns. The same text now has to give the third one too.
  EXPECT_EQ(select->GetInt64(2), 3);

  // Some settings are made while they are read.
  for (const int size : {100, 200, 100}) connection_.Prepare("PRAGMA cache_size=" + std::to_string(size));
  // The loop only prepares, and its third text equals its first. A kept statement handed out again
  // would not be compiled anew, and 200 would remain.
  EXPECT_EQ(Ask(connection_, "PRAGMA cache_size"), "100");
}

TEST_F(SqlTest, ModesAndFiles) {
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  ASSERT_TRUE(connection_.Execute("INSERT INTO T VALUES(1, 'main')"));

  TestConnection other;
  EXPECT_FALSE(other.Open(folder_ / "missing.db", Connection::kExisting));
  // 14 is SQLite's code for a file that cannot be opened. The reason is in system_error(), and the
  // same object can be opened again afterwards.
  EXPECT_EQ(other.errors, std::vector{14});
  EXPECT_EQ(other.system_error(), ENOENT);
  EXPECT_FALSE(other.is_open());
  ASSERT_TRUE(other.Open(path_, Connection::kReadOnly));
  EXPECT_EQ(Ask(other, "SELECT Value FROM T"), "main");
  EXPECT_FALSE(other.Execute("DELETE FROM T"));

  // Serves as file name and as schema name. Pasted into the SQL between single quotes, it would
  // end the string and drop T; the last check shows that T is still there.
  const std::string hostile = "x'; DROP TABLE T; --";
  ASSERT_TRUE(connection_.Attach(folder_ / hostile, hostile));
  ASSERT_TRUE(connection_.Execute("CREATE TABLE \"" + hostile + "\".Far(Id)"));
  EXPECT_EQ(GetFileInfo(folder_ / hostile)->mode & 0777, 0600u);
  EXPECT_EQ(Ask(connection_, "SELECT Value FROM T"), "main");
}

TEST_F(SqlTest, DamagedFiles) {
  test::WriteText(folder_ / "text.db", std::string(5000, 'x'));
  TestConnection text;
  // SQLite reads the file at the first access, so opening succeeds and the first statement reports
  // 26, not a database.
  EXPECT_TRUE(text.Open(folder_ / "text.db"));
  EXPECT_FALSE(text.Execute("CREATE TABLE T(Id)"));
  EXPECT_EQ(text.errors, std::vector{26});

  // 5000 rows of 100 random bytes make at least 500,000 bytes, so the second half of the file is
  // sure to hold rows. The header and the schema at its start stay whole, and Prepare still works.
  ASSERT_TRUE(
      connection_.Execute("WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N LIMIT 5000) INSERT INTO T SELECT I, "
                          "randomblob(100) FROM N"));
  connection_.Close();
  std::string data = test::ReadText(path_);
  for (size_t i = data.size() / 2; i < data.size(); ++i) data[i] = 'x';
  test::WriteText(path_, data);
  ASSERT_TRUE(connection_.Open(path_));
  connection_.errors.clear();
  connection_.close_on_error = true;  // in the middle of a statement
  auto select = connection_.Prepare("SELECT sum(length(Value)) FROM T");
  ASSERT_TRUE(select);
  // The callback closes the connection while Step is still running, and the statement has to come
  // out of it with a plain failure.
  EXPECT_FALSE(select->Step());
  EXPECT_FALSE(select->ok());
  EXPECT_EQ(connection_.errors, std::vector{11});
  EXPECT_FALSE(connection_.is_open());
}

TEST_F(SqlTest, FullDiskFailsAndKeepsWhatWasThere) {
  ASSERT_TRUE(connection_.Execute("INSERT INTO T VALUES(1, 'kept')"));
  // An SQLite connection must not be carried across a fork, so the child opens its own.
  connection_.Close();
  const pid_t child = fork();
  if (child == 0) {
    // Writing past the limit raises this signal, which would end the child. Ignored, it lets the
    // write fail with EFBIG instead.
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {100'000, 100'000};
    TestConnection connection;
    // The value of 1,000,000 bytes cannot fit below the limit of 100,000. The limit counts for the
    // whole process, hence the child.
    const bool failed = setrlimit(RLIMIT_FSIZE, &limit) == 0 && connection.Open(path_) &&
                        !connection.Execute("UPDATE T SET Value = zeroblob(1000000)") &&
                        connection.system_error() == EFBIG;
    // Leaves without destructors, which would otherwise delete the folder that the parent still
    // needs.
    _exit(failed ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  ASSERT_TRUE(connection_.Open(path_));
  EXPECT_EQ(Ask(connection_, "SELECT Value FROM T"), "kept");
  EXPECT_EQ(Ask(connection_, "PRAGMA integrity_check"), "ok");
}

TEST_F(SqlTest, TwoProcessesWaitForEachOther) {
  connection_.Close();
  // Called after the fork on either side, so that no connection is shared. The keys 0 to 49 and
  // 1000 to 1049 never meet, and 100 rows show that no insert was lost.
  const auto work = [this](int first) {
    TestConnection connection;
    if (!connection.Open(path_)) return false;
    for (int i = 0; i < 50; ++i) {
      // Takes the lock at once: a reader who wants to write later would be refused and not wait.
      if (!connection.Execute("BEGIN IMMEDIATE; INSERT INTO T VALUES(" + std::to_string(first + i) + ", 0); COMMIT")) {
        return false;
      }
    }
    return true;
  };
  const pid_t child = fork();
  if (child == 0) _exit(work(1000) ? 0 : 1);
  // Does not leave the test on failure, so the child is still waited for.
  EXPECT_TRUE(work(0));
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  ASSERT_TRUE(connection_.Open(path_));
  EXPECT_EQ(Ask(connection_, "SELECT count(*) FROM T"), "100");
}

TEST_F(SqlTest, InterruptEndsWhatRuns) {
  std::atomic<bool> done = false;
  std::thread other([&] {
    while (!done) {
      usleep(20'000);
      // Repeated, because an interrupt that comes before Step has begun finds nothing to end.
      connection_.Interrupt();
    }
  });
  const int64_t start = TicksMs();
  auto endless = connection_.Prepare("WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N) SELECT sum(I) FROM N");
  // The recursion has no LIMIT, so the sum is not ready before an interrupt. Until the join
  // nothing here may leave the test early: destroying a running std::thread ends the program.
  EXPECT_FALSE(endless->Step());
  EXPECT_LT(TicksMs() - start, 10'000);
  EXPECT_EQ(connection_.errors, std::vector{9});
  connection_.Close();  // while the other one still interrupts
  done = true;
  other.join();
  ASSERT_TRUE(connection_.Open(path_));
  EXPECT_EQ(Ask(connection_, "SELECT 7"), "7");
}

TEST_F(SqlTest, OwnFunctionsSeeObjectsThatSqlCannotMake) {
  // Counts the copies of the function: one more while the connection holds it, and none after
  // Close.
  auto held = std::make_shared<int>();
  const std::set<int64_t> odd = {1, 3};
  ASSERT_TRUE(connection_.AddFunction("InSet", 2, true, [held](const std::vector<Value>& arguments, Value* result) {
    // A pointer bound under another type name comes back as null. The function then gives null,
    // which WHERE takes as no match and not as an error.
    const auto* set = static_cast<const std::set<int64_t>*>(arguments[0].GetPointer("set"));
    if (!set) return result->SetNull();
    result->SetInt64(set->contains(arguments[1].GetInt64()));
  }));
  // -1 takes any number of arguments.
  ASSERT_TRUE(connection_.AddFunction("Glue", -1, true, [](const std::vector<Value>& arguments, Value* result) {
    std::string text;
    for (const Value& value : arguments) text += value.GetText();
    result->SetText(text);
  }));
  ASSERT_TRUE(connection_.Execute("INSERT INTO T(Value) VALUES('a'), ('b'), ('c')"));
  auto select = connection_.Prepare("SELECT Glue(Value, x'00', 5) FROM T WHERE InSet(?, Id)");
  // Only the address is bound, so odd has to outlive the steps. It holds 1 and 3, so row 2 is left
  // out.
  ASSERT_TRUE(select->BindPointer(0, &odd, "set"));
  ASSERT_TRUE(select->Step());
  // The zero byte comes from the blob x'00' and the 5 from a number. In the literal, \000 is one
  // octal escape, which makes three bytes.
  EXPECT_EQ(select->GetText(0), std::string_view("a\0005", 3));
  ASSERT_TRUE(select->Step());
  EXPECT_EQ(select->GetText(0), std::string_view("c\0005", 3));
  EXPECT_FALSE(select->Step());
  select->Reset();
  ASSERT_TRUE(select->BindPointer(0, &odd, "another type"));
  EXPECT_FALSE(select->Step());
  EXPECT_TRUE(select->ok());
  EXPECT_EQ(held.use_count(), 2);
  connection_.Close();
  EXPECT_EQ(held.use_count(), 1);
}

}  // namespace
}  // namespace platform::sql
