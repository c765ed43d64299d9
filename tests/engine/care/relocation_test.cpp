/*
 * Moves an account's folder, and then the rest of the application data, in forked processes that
 * may be refused, cancelled, denied disk space or killed. The fixture stores one account with its
 * mails and part files and closes the databases before anything is forked. A child reports back
 * through its exit code alone, so the parent reopens the storage and judges by what lies on disk.
 * `folder_` carries the account's place from one HasAllMails to the next move, which is why the
 * tests that move an account call HasAllMails first.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "engine/application/run_modes.h"
#include "engine/care/enum_files.h"
#include "engine/care/moved_folder.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/ini_file.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "shared/thread_manager.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

constexpr int kMails = 40;

// Ties a stored mail to its index. The ids must differ, since HasAllMails expects exactly one row
// for each.
std::string MessageId(int i) {
  return "m" + std::to_string(i) + "@example.org";
}

void WriteFile(const std::string& path, const std::string& text) {
  platform::CreateFolder(platform::FolderOf(path));
  test::WriteText(path, text);
}

// A client's data in a folder of the test, and processes that move them. The test itself has no threads.
class RelocationTest : public testing::Test {
 protected:
  // The path provider and the key settings are in place before Open, because the databases are
  // created under the registered path.
  RelocationTest() {
    setenv("XDG_DATA_HOME", profile_.path().c_str(), 1);
    shared::RegisterPathProvider(data_);
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    EXPECT_TRUE(Open());
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = "anna@example.org";
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = account.meta.email;
    server->pass = "secret";
    account.config.IMAPServerConfig = server;
    EXPECT_TRUE(account.meta.SetDataPathUnder(data_));
    storage::AccountStorage* const storage = storage::MainStorage::GetInstance()->AddAccount(&account);
    account_ = account.meta.id;
    std::vector<std::shared_ptr<entity::MailMeta>> mails;
    for (int i = 0; i < kMails; ++i) {
      auto mail = std::make_shared<entity::MailMeta>();
      mail->RemoteId = std::to_string(i + 1);
      mail->Mailbox = "INBOX";
      mail->MessageId = MessageId(i);
      mails.push_back(mail);
      // Ten folders, 00 to 09, get four files each; mail 23 lies in parts/03/23. HasAllMails
      // builds the same path and expects the same 50,000 bytes, so the two places must change
      // together.
      WriteFile(account.meta.data_path + "/parts/0" + std::to_string(i % 10) + "/" + std::to_string(i),
                std::string(50'000, 'x'));
    }
    EXPECT_TRUE(storage->mailmeta_provider()->InsertMailMetas(mails));
    // A fork would copy open database handles into the child, so the parent keeps the storage
    // closed except while it checks something.
    Close();
    WriteFile(data_ + "/images/a.png", "picture");
  }
  ~RelocationTest() override {
    // `other_disk_` is a plain path and not a TemporaryFolder, so nothing else removes it.
    platform::DeletePath(other_disk_, true);
    shared::RegisterPathProvider("");
  }

  bool Open() { return storage::MainStorage::GetInstance()->Initialize(); }
  void Close() { storage::MainStorage::GetInstance()->Close(); }

  // Everything that belongs to the account, where the client looks for it. Sets `folder_`.
  bool HasAllMails() {
    if (!Open()) return false;
    entity::AccountMeta meta{.id = account_};
    storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
    bool whole = storage && storage::MainStorage::GetInstance()->account_meta_provider()->ReadById(&meta);
    folder_ = meta.data_path;
    // The first mail that is missing ends the loop, but Close still runs. A size of one for `ids`
    // rules out both a lost and a doubled row.
    for (int i = 0; whole && i < kMails; ++i) {
      std::vector<int64_t> ids;
      const auto part = platform::GetFileInfo(folder_ + "/parts/0" + std::to_string(i % 10) + "/" + std::to_string(i));
      whole = storage->mailmeta_provider()->GetMailIdsByMessageId(MessageId(i), &ids) && ids.size() == 1 && part &&
              part->size == 50'000;
    }
    Close();
    return whole;
  }
  // Runs the query in the parent after a kill; the half that lost must have no mail.db afterwards.
  // The relocation storage is closed again so that the next child does not inherit it.
  bool Settle() {
    const storage::RelocationInfo info = QueryRelocation();
    storage::RelocationStorage::GetInstance()->Close();
    return info.accounts.size() == 1;
  }

  // Runs it in a process of its own, with the client's threads.
  pid_t Fork(const std::function<bool()>& work) {
    // The child works on copies of the fixture's members as they were at the fork. What it writes
    // to them does not reach the parent.
    const pid_t child = fork();
    if (child != 0) return child;
    // If the test itself dies, the child dies with it and moves no files behind its back.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    platform::PlainLoop loop;
    shared::ThreadManager::GetInstance()->Start();
    // _exit skips destructors and exit handlers. A normal return would let the child run the
    // remainder of the test and delete folders that the parent still uses.
    _exit(work() ? 0 : 1);
  }
  bool MoveAccount(const std::string& destination, bool stop = false) {
    bool ended = false, moved = false;
    shared::PostTaskForResult(shared::QX_DB, QueryRelocation, [&](const storage::RelocationInfo&) { ended = true; });
    // The exchange sets `ended` back to false, so the same flag can serve for the move below.
    if (!test::RunUntil([&] { return std::exchange(ended, false); })) return false;
    EnumFiles mover;
    mover.SetPaths(account_, folder_, destination);
    const auto finish = [&](bool result) {
      ended = true;
      moved = result;
    };
    mover.MoveAccountData([](int64_t) {}, finish);
    if (stop) mover.Cancel();
    // A finish with false and a finish that does not come in time both count as failure.
    return test::RunUntil([&] { return ended; }) && moved;
  }
  // Reaps the child, so it is called once for each. Death by a signal counts as failure, too.
  static bool Succeeded(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
  }

  // Members are initialised in the order of their declaration, so `profile_` must stand before the
  // paths made from it.
  const test::TemporaryFolder profile_;
  const std::string data_ = profile_ / "data", same_disk_ = profile_ / "new",
                    other_disk_ = platform::CreateTemporaryFolder("/dev/shm", "relocation-");
  platform::ExitManager exit_manager_;
  int64_t account_ = 0;
  std::string folder_;
};

TEST_F(RelocationTest, EveryMailComesAlong) {
  ASSERT_TRUE(HasAllMails());
  // The second round starts where the first ended: `data_` to `other_disk_`, then `other_disk_` to
  // `same_disk_`.
  for (const std::string& destination : {other_disk_, same_disk_}) {
    const std::string before = folder_;
    EXPECT_TRUE(Succeeded(Fork([&] { return MoveAccount(destination); })));
    EXPECT_TRUE(HasAllMails());
    EXPECT_EQ(folder_, platform::JoinPath(destination, platform::NameOf(before)));
    EXPECT_FALSE(platform::PathExists(before));
  }
}

TEST_F(RelocationTest, StoppedRefusedOrWithoutRoomItChangesNothing) {
  ASSERT_TRUE(HasAllMails());
  const std::string before = folder_, name = platform::NameOf(folder_);
  EXPECT_FALSE(Succeeded(Fork([&] { return MoveAccount(other_disk_, true); })));
  EXPECT_FALSE(Succeeded(Fork([&] { return MoveAccount(folder_ + "/inside"); })));
  EXPECT_FALSE(Succeeded(Fork([&] { return MoveAccount(other_disk_ + "/two\nlines"); })));
  // The disk takes no more in the middle of the databases.
  EXPECT_FALSE(Succeeded(Fork([&] {
    // No file may grow beyond 40,000 bytes, less than the 50,000 of a part. With SIGXFSZ ignored
    // the write returns an error instead of killing the child, and the limit ends with the child.
    const rlimit limit{40'000, 40'000};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &limit);
    return MoveAccount(other_disk_);
  })));
  EXPECT_TRUE(platform::ListFolder(other_disk_).empty());
  // A file of somebody else stands where the account's database would go. It must survive, and the
  // move must fail.
  WriteFile(other_disk_ + "/" + name + "/mail.db", "somebody's");
  EXPECT_FALSE(Succeeded(Fork([&] { return MoveAccount(other_disk_); })));
  EXPECT_EQ(test::ReadText(other_disk_ + "/" + name + "/mail.db"), "somebody's");
  EXPECT_TRUE(HasAllMails());
  EXPECT_EQ(folder_, before);
}

TEST_F(RelocationTest, KilledAtAnyMomentItIsBeforeOrAfter) {
  constexpr int64_t kMoments = 50;  // also when a busy computer takes seconds for it
  ASSERT_TRUE(HasAllMails());
  const int64_t begin = platform::TicksMs();
  EXPECT_TRUE(Succeeded(Fork([&] { return MoveAccount(other_disk_); })));
  const int64_t whole = platform::TicksMs() - begin;
  ASSERT_TRUE(HasAllMails());
  // Later and later, until it is done in time: before that there was every kind of middle.
  for (int64_t ms = 0, moved = 0; moved < 4; ms += std::max<int64_t>(whole / kMoments, 4)) {
    // The delay grows by a fiftieth of the measured time, at least 4 ms: 1000 ms give steps of 20,
    // 100 ms give steps of 4. Ten times the measured time without four completed moves is a
    // failure.
    ASSERT_LT(ms, 10 * whole);
    const std::string before = folder_;
    const std::string destination = platform::IsInside(folder_, other_disk_) ? same_disk_ : other_disk_;
    const pid_t child = Fork([&] { return MoveAccount(destination); });
    usleep(static_cast<useconds_t>(ms * 1000));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // The account must be whole even before Settle tidies up, and again afterwards, so that
    // tidying cannot take the good copy.
    ASSERT_TRUE(HasAllMails()) << ms;
    ASSERT_TRUE(Settle());
    ASSERT_TRUE(HasAllMails()) << ms;
    // The place where the account is not: the destination if it stayed, its former folder if it
    // moved.
    const std::string other = folder_ == before ? platform::JoinPath(destination, platform::NameOf(before)) : before;
    EXPECT_FALSE(platform::PathExists(other + "/mail.db")) << ms;
    moved += folder_ != before;
  }
}

// The account is there already, and something of it could not be deleted where it was.
TEST_F(RelocationTest, WhatIsTakenBackOfTheRestHoldsNoAccount) {
  const std::string account = other_disk_ + "/1";
  WriteFile(account + "/mail.db", "all mails");
  WriteFile(data_ + "/1/mail.db", "left over");
  // A cut copy of the "picture" that the constructor wrote; the whole one in `data_` must win.
  WriteFile(other_disk_ + "/images/a.png", "pict");
  WriteFile(shared::GetRootDir() + "/relocation.ini", "From=" + data_ + "\r\nTo=" + other_disk_ + "\r\n");
  SettleBrokenMove({data_, account});
  EXPECT_EQ(test::ReadText(account + "/mail.db"), "all mails");
  EXPECT_FALSE(platform::PathExists(other_disk_ + "/images"));
  EXPECT_EQ(test::ReadText(data_ + "/images/a.png"), "picture");
}

TEST_F(RelocationTest, TheRestFollowsWithItsProfile) {
  ASSERT_TRUE(HasAllMails());
  const std::string profile = shared::GetPath(shared::paths::FILE_PROFILE_INI);
  const std::string account = folder_;
  EXPECT_TRUE(Succeeded(Fork([&] {
    EnumFiles measure, mover;
    int64_t size = 0;
    measure.SetPaths(EnumFiles::kAppData, data_, other_disk_, {account});
    measure.CalcSize([&](int64_t bytes) { size = bytes; });
    // The account's parts alone make 40 times 50,000, that is 2,000,000 bytes. A larger sum would
    // mean that the excluded account was counted.
    if (!test::RunUntil([&] { return size > 0; }) || size > 2'000'000) return false;
    // Minus one means no answer yet, 0 a failed move and 1 a completed one.
    int result = -1;
    mover.SetPaths(EnumFiles::kAppData, data_, other_disk_, {account});
    mover.MoveAppData([](int64_t) {}, [&](bool moved) { result = moved; });
    return test::RunUntil([&] { return result >= 0; }) && result == 1;
  })));
  EXPECT_EQ(test::ReadText(other_disk_ + "/images/a.png"), "picture");
  EXPECT_FALSE(platform::PathExists(data_ + "/app.db"));
  shared::IniFile ini;
  EXPECT_TRUE(ini.Load(profile));
  EXPECT_EQ(ini.GetValue("DataPath"), other_disk_);
  // Open looks under the registered path, and app.db has gone to `other_disk_`. The account's own
  // folder has stayed and is found through its row.
  shared::RegisterPathProvider(other_disk_);
  EXPECT_TRUE(HasAllMails());
}

}  // namespace
}  // namespace qx
