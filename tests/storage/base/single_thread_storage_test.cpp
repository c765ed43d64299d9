/*
 * Exercises SingleThreadStorage through a small derived class: upgrades in steps, damaged files, a
 * full disk and nested transactions. Notes passes OpenDatabase a function that upgrades the file
 * and creates the table; if that fails, the file must be as before or be put aside and begun anew.
 * StorageTest prepares and inspects the file through connections of its own, so that what it sees
 * is what was really written.
 */
#include "storage/base/single_thread_storage.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include "platform/files/files.h"
#include "storage/base/savepoint.h"
#include "storage/base/statement_values.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

// Version 3 has a column more than 1 and 2.
class Notes final : public SingleThreadStorage {
 public:
  // The upgrade comes before the CREATE, which therefore matters just for a new file. Count()
  // reads the table while the file is still being opened, so that damage outside the header is
  // noticed here and not at the first query.
  bool Open(const std::string& path, int target = 3) {
    return OpenDatabase(path, 10, [&] {
      return Upgrade(target, "notes.db") &&
             connection_->Execute("CREATE TABLE IF NOT EXISTS Notes(Text TEXT, Colour INTEGER)") && Count() >= 0;
    });
  }
  bool Add(const std::string& text) {
    return RunWith(connection_->Prepare("INSERT INTO Notes(Text) VALUES(?)").get(), text);
  }
  // Stays -1 if the statement cannot be prepared or read, which tells an unreadable table from an
  // empty one with 0.
  int Count() {
    int count = -1;
    ReadFirstValue(connection_->Prepare("SELECT COUNT(*) FROM Notes").get(), &count);
    return count;
  }
  Connection2* connection() { return connection_.get(); }

  bool last_step_works = true;

 private:
  // From version 1 both steps are pushed, 1 to 2 and 2 to 3; from 2 just the last; from 3 none.
  // Each step reports the version it leads to through reached, and false from a step makes the
  // whole upgrade fail.
  void GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) override {
    if (version == 1) {
      steps->push_back([this](int* reached) {
        *reached = 2;
        return connection_->Execute("ALTER TABLE Notes ADD COLUMN Colour INTEGER");
      });
    }
    if (version <= 2) {
      steps->push_back([this](int* reached) {
        *reached = 3;
        return last_step_works;
      });
    }
  }
};

class StorageTest : public testing::Test {
 protected:
  // Builds the table without Colour, the column that the step from version 1 adds.
  void MakeOldFile(int version) {
    Connection2 connection;
    ASSERT_TRUE(connection.Open(path_) && connection.SetUserVersion(version) &&
                connection.Execute("CREATE TABLE Notes(Text TEXT); INSERT INTO Notes VALUES('old')"));
  }
  int VersionOfFile() {
    Connection2 connection;
    int version = -1;
    EXPECT_TRUE(connection.Open(path_, Connection2::kFail, Connection2::kExisting) &&
                connection.GetUserVersion(&version));
    return version;
  }

  test::TemporaryFolder folder_;
  const std::string path_ = folder_ / "notes.db";
};

TEST_F(StorageTest, UpgradesOrLeavesTheFileAsItWas) {
  MakeOldFile(1);
  {
    Notes notes;
    // The first step adds Colour and succeeds, then the last one fails. Version and column must
    // both go back, or the next attempt would meet a column that exists already.
    notes.last_step_works = false;
    EXPECT_FALSE(notes.Open(path_));
  }
  EXPECT_EQ(VersionOfFile(), 1);
  {
    Notes notes;
    ASSERT_TRUE(notes.Open(path_));  // would fail if the column of the first attempt were there
    EXPECT_EQ(notes.Count(), 1);
  }
  EXPECT_EQ(VersionOfFile(), 3);
  EXPECT_FALSE(Notes().Open(path_, 2));  // written by a newer client
  EXPECT_FALSE(Notes().Open(path_, 4));  // no step leads there
  EXPECT_EQ(VersionOfFile(), 3);
}

TEST_F(StorageTest, ADamagedFileIsPutAside) {
  {
    Notes notes;
    ASSERT_TRUE(notes.Open(path_) && notes.Add("text"));
  }
  std::string damaged_table = test::ReadText(path_);
  // Two pages of 4096 bytes: the first holds the header and the schema, the second the rows of
  // Notes. With the second overwritten, the file still looks like a database and fails when the
  // table is read.
  ASSERT_EQ(damaged_table.size(), 8192u);
  damaged_table.replace(4096, 4096, 4096, 'x');
  // One file that is no database and one with a broken table. Each content found again under a
  // damaged name is struck off, so an empty set at the end proves that both were kept.
  std::set<std::string> contents = {std::string(8192, 'x'), damaged_table};
  for (const std::string& content : contents) {
    test::WriteText(path_, content);
    Notes notes;
    ASSERT_TRUE(notes.Open(path_));
    EXPECT_EQ(notes.Count(), 0);
    EXPECT_TRUE(notes.Add("new"));
  }
  // The file made in place of the damaged one is for its owner alone.
  EXPECT_EQ(platform::GetFileInfo(path_)->mode & 0777, 0600u);
  for (const platform::FileInfo& file : platform::ListFolder(folder_.path())) {
    if (file.name.starts_with("notes.db.damaged-")) contents.erase(test::ReadText(folder_ / file.name));
  }
  EXPECT_TRUE(contents.empty());
}

// Files of this process cannot grow beyond that while it lives.
class FullDisk {
 public:
  // SIGXFSZ would end the process at the first write beyond the limit; ignored, it lets that write
  // fail with an error. Just the soft limit is lowered, because a process without privileges could
  // not raise the hard one again in the destructor.
  explicit FullDisk(rlim_t bytes) {
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &old_);
    const rlimit limit = {bytes, old_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &old_); }

 private:
  rlimit old_;
};

TEST_F(StorageTest, AFullDiskLosesNothing) {
  Notes notes;
  ASSERT_TRUE(notes.Open(path_) && notes.Add("kept"));
  const std::string large(200000, 'x');
  {
    // The row of 200000 bytes cannot fit below a limit of 100000.
    const FullDisk disk(100000);
    EXPECT_FALSE(notes.ExecuteInTransaction([&] { return notes.Add(large); }));
    ASSERT_TRUE(notes.GetLastError());
    EXPECT_EQ(notes.GetLastError()->category, shared::Error::kDatabase);
    // The engine has undone everything by itself; what small pieces still fit must not stay alone.
    EXPECT_FALSE(notes.ExecuteInTransaction([&] {
      // Both results are dropped and the outer function returns true, so the storage itself has to
      // remember the failure and refuse the outer transaction.
      notes.ExecuteInTransaction([&] { return notes.Add(large); });
      notes.ExecuteInTransaction([&] { return notes.Add("small"); });
      return true;
    }));
    EXPECT_EQ(notes.Count(), 1);
  }
  // With the limit lifted the same row goes in, so the failures have left no transaction open.
  EXPECT_TRUE(notes.ExecuteInTransaction([&] { return notes.Add(large); }));
  EXPECT_EQ(notes.Count(), 2);
}

TEST_F(StorageTest, SavepointsNest) {
  Notes notes;
  ASSERT_TRUE(notes.Open(path_));
  EXPECT_TRUE(notes.ExecuteInTransaction([&] {
    notes.Add("outer");
    // False from the inner function undoes "inner" alone; "outer" is committed, which makes one
    // row.
    EXPECT_FALSE(notes.ExecuteInTransaction([&] { return notes.Add("inner") && false; }));
    return true;
  }));
  EXPECT_EQ(notes.Count(), 1);
  {
    ScopedSavepoint savepoint(notes.connection());
    EXPECT_TRUE(savepoint.Release());  // never begun
    // Begun but not released: the end of the block rolls the row back.
    ASSERT_TRUE(savepoint.Begin() && notes.Add("forgotten"));
  }
  EXPECT_EQ(notes.Count(), 1);
}

}  // namespace
}  // namespace storage
