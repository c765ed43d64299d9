/*
 * Checks MainStorage, which keeps the list of accounts in app.db and opens a storage for each
 * account in that account's own folder. The tests add, deactivate, delete and import accounts,
 * closing and initialising again to play a restart. Between the two they move, copy or damage
 * files, limit the file size or kill a writing process. What must hold throughout is that the list
 * and the folders still fit together afterwards, and that no account is lost or deleted because
 * its files could not be reached.
 */
#include "storage/app/main_storage.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/ids.h"
#include "platform/files/files.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_removal.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/account_storage.h"
#include "tests/storage/damage.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class MainStorageTest : public testing::Test {
 protected:
  void SetUp() override {
    // Both calls must precede Initialize: it opens app.db below the registered data folder and
    // uses the encryptor for stored values.
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    shared::RegisterPathProvider(folder_ / "data");
    ASSERT_TRUE(main_->Initialize());
  }
  // The singleton stays the same object, so closing and initialising it stands for ending and
  // starting the client.
  void Restart() {
    main_->Close();
    ASSERT_TRUE(main_->Initialize());
  }
  // The folder follows from the address, so two accounts made with the same address ask for the
  // same folder.
  entity::AccountInfo MakeAccount(const std::string& email) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = email;
    account.meta.data_path = folder_ / email;
    return account;
  }
  // Reads the state from the list, whether or not the account is loaded: 1 is active, 2
  // deactivated, 0 deleted. -1 means that the row could not be read.
  int StateOf(int64_t id) {
    entity::AccountMeta account;
    account.id = id;
    return main_->account_meta_provider()->ReadById(&account) ? account.valid : -1;
  }

  test::TemporaryFolder folder_;
  platform::ExitManager exit_manager_;
  MainStorage* const main_ = MainStorage::GetInstance();
};

// It was loaded from the data of another client, say, and stays there.
TEST_F(MainStorageTest, AnAccountThatAnotherClientUsesIsLeftAlone) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  main_->Close();
  // A second storage on the same folder plays the other client. It holds the folder until it is
  // destroyed below, and only then can the account be activated.
  auto other = std::make_unique<AccountStorage>(entity::AccountKey{7, entity::kImap}, account.meta.data_path);
  ASSERT_TRUE(other->Initialize());
  // One account that is in use must not make the whole start fail.
  ASSERT_TRUE(main_->Initialize());
  EXPECT_FALSE(GetAccountStorage(account.meta.id));
  EXPECT_FALSE(main_->ActivateAccount(account.meta.id));
  other = nullptr;
  EXPECT_TRUE(main_->ActivateAccount(account.meta.id));
}

TEST_F(MainStorageTest, AccountsComeBackAndGo) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  const int64_t id = account.meta.id;
  // The object has its id by now, so adding it again returns the storage that is already open. The
  // second object below has the same address and folder but no id, and becomes an account of its
  // own in another folder.
  EXPECT_EQ(main_->AddAccount(&account), GetAccountStorage(id));
  entity::AccountInfo second = MakeAccount("li@example.com");  // a folder that is taken
  ASSERT_TRUE(main_->AddAccount(&second));
  EXPECT_NE(second.meta.data_path, account.meta.data_path);
  for (const std::string& path : {account.meta.data_path, folder_ / "data"}) {
    // The mask 077 covers the rights of group and others, none of which may be set on folders or
    // files.
    EXPECT_EQ(platform::GetFileInfo(path)->mode & 077, 0u);
    for (const auto& file : platform::ListFolder(path, true)) EXPECT_EQ(file.mode & 077, 0u) << file.name;
  }

  Restart();
  ASSERT_TRUE(GetAccountStorage(id));
  std::string email;
  EXPECT_TRUE(GetAccountStorage(id)->config_provider()->GetEmail(&email));
  EXPECT_EQ(email, "li@example.com");

  EXPECT_FALSE(main_->ActivateAccount(id));  // it is
  ASSERT_TRUE(main_->DeactivateAccount(id));
  // The restart shows that the deactivation was stored and not just kept in memory.
  Restart();
  EXPECT_EQ(GetAccountStorage(id), nullptr);
  EXPECT_TRUE(main_->ActivateAccount(id));
  EXPECT_TRUE(GetAccountStorage(id));

  ASSERT_TRUE(main_->DeleteAccount(id));
  EXPECT_FALSE(main_->ActivateAccount(id));
  // A deleted account stays listed here, also after a restart, so that its folder can still be
  // removed later.
  EXPECT_TRUE(main_->GetUnloadedAccounts().contains(id));
  Restart();
  EXPECT_TRUE(main_->GetUnloadedAccounts().contains(id));
  EXPECT_EQ(main_->GetInitializedAccountStorages(), std::vector{GetAccountStorage(second.meta.id)});
}

TEST_F(MainStorageTest, AnAccountThatTheDiskCannotHoldLeavesNothingThere) {
  // A limit on the size of a file makes writes fail much like a full disk. The signal has to be
  // ignored, since by default it would end the process instead of letting the write return an
  // error.
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered. The hard one stays, so the process may raise the limit again
  // afterwards.
  const rlimit full = {20'000, usual.rlim_max};
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
  EXPECT_FALSE(main_->AddAccount(&account));
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &usual), 0);
  EXPECT_FALSE(platform::PathExists(folder_ / "li@example.com"));
  // With the limit gone the same object must work, so the failed attempt may leave nothing behind
  // that blocks the address or the folder.
  EXPECT_TRUE(main_->AddAccount(&account));
}

TEST_F(MainStorageTest, AMissingFolderIsNoDeletedAccount) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  const int64_t id = account.meta.id;
  main_->Close();
  // The folder vanishes as it does when a drive is not mounted. The account must stay active in
  // the list though it cannot be loaded.
  ASSERT_TRUE(platform::MovePath(account.meta.data_path, folder_ / "unmounted"));
  ASSERT_TRUE(main_->Initialize());
  EXPECT_EQ(GetAccountStorage(id), nullptr);
  EXPECT_TRUE(main_->GetUnloadedAccounts().empty());  // the cleaner would delete it
  EXPECT_EQ(StateOf(id), 1);
  // Nor may an empty folder be created in its place, which would be in the way when the real one
  // returns.
  EXPECT_FALSE(platform::PathExists(account.meta.data_path));
  entity::AccountInfo second = MakeAccount("li@example.com");  // must not take its place
  ASSERT_TRUE(main_->AddAccount(&second));
  EXPECT_NE(second.meta.data_path, account.meta.data_path);
  main_->Close();
  ASSERT_TRUE(platform::MovePath(folder_ / "unmounted", account.meta.data_path));
  ASSERT_TRUE(main_->Initialize());
  EXPECT_TRUE(GetAccountStorage(id));

  // One that cannot be opened stays as it was, too.
  ASSERT_TRUE(main_->DeactivateAccount(id));
  // The account was deactivated first, so the database is closed while its bytes are read and
  // replaced.
  const std::string database = account.meta.data_path + "/mail.db";
  const std::string content = test::ReadText(database);
  test::WriteText(database, std::string(8192, 'x'));
  EXPECT_FALSE(main_->ActivateAccount(id));
  // The failed activation changes neither the state nor the file, so putting the content back is
  // all it takes to open the account.
  EXPECT_EQ(StateOf(id), 2);
  EXPECT_EQ(test::ReadText(database), std::string(8192, 'x'));
  test::WriteText(database, content);
  EXPECT_TRUE(main_->ActivateAccount(id));
}

TEST_F(MainStorageTest, AccountsFollowADataFolderThatWasBroughtAlong) {
  entity::AccountInfo inside = MakeAccount("li@example.com"), other = MakeAccount("bo@example.com");
  // This account lies inside the data folder and moves along with it, while the other one lies
  // outside and does not.
  inside.meta.data_path = folder_ / "data/li@example.com_0";
  ASSERT_TRUE(main_->AddAccount(&inside) && main_->AddAccount(&other));
  main_->Close();
  ASSERT_TRUE(platform::MovePath(folder_ / "data", folder_ / "new"));
  ASSERT_TRUE(platform::MovePath(other.meta.data_path, folder_ / "unmounted"));
  // What has the name of the other one there is a folder of somebody else.
  platform::CreateFolder(folder_ / "new/bo@example.com");
  shared::RegisterPathProvider(folder_ / "new");
  ASSERT_TRUE(main_->Initialize());
  ASSERT_TRUE(GetAccountStorage(inside.meta.id));
  EXPECT_EQ(GetAccountStorage(inside.meta.id)->folder(), folder_ / "new/li@example.com_0");
  // A folder of the same name is not enough for a match: the stored place of this account was
  // outside the data folder.
  EXPECT_EQ(GetAccountStorage(other.meta.id), nullptr);

  // A copy leaves the accounts of the original alone.
  main_->Close();
  std::filesystem::copy(folder_ / "new", folder_ / "copy", std::filesystem::copy_options::recursive);
  shared::RegisterPathProvider(folder_ / "copy");
  ASSERT_TRUE(main_->Initialize());
  ASSERT_TRUE(GetAccountStorage(inside.meta.id));
  // The stored path still exists in the folder copied from, so existence alone cannot decide. The
  // account below the current data folder has to win, or both copies would write to the same
  // files.
  EXPECT_EQ(GetAccountStorage(inside.meta.id)->folder(), folder_ / "copy/li@example.com_0");

  // Also what one of them still has to delete, and where new accounts go.
  ASSERT_TRUE(main_->DeleteAccount(inside.meta.id));
  // Points to the current data folder. After the next copy it would name the folder of somebody
  // else's data, and so it must read as empty.
  main_->app_config_provider()->SetDataPath(folder_ / "copy");
  main_->Close();
  std::filesystem::copy(folder_ / "copy", folder_ / "second", std::filesystem::copy_options::recursive);
  shared::RegisterPathProvider(folder_ / "second");
  ASSERT_TRUE(main_->Initialize());
  // With the old path, cleaning up after the copy would delete the account from the folder it was
  // copied from.
  EXPECT_EQ(main_->GetUnloadedAccounts()[inside.meta.id].data_path, folder_ / "second/li@example.com_0");
  EXPECT_EQ(main_->app_config_provider()->GetDataPath(), "");
}

TEST_F(MainStorageTest, AnAccountIsAddedWholeOrNotAtAll) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  test::WriteText(folder_ / "file", "");
  // No folder can be created below a regular file, so adding fails at the files. The id must then
  // still be 0 and the list empty.
  account.meta.data_path = folder_ / "file/below";
  EXPECT_EQ(main_->AddAccount(&account), nullptr);
  EXPECT_EQ(account.meta.id, 0);
  std::vector<entity::AccountMeta> rows;
  EXPECT_TRUE(main_->account_meta_provider()->ReadAll(&rows) && rows.empty());
}

TEST_F(MainStorageTest, Import) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  // Closes the databases first, so that the copy is taken from files at rest.
  main_->CloseAccountStorage(account.meta.id);
  const std::string copy = folder_ / "copy";
  ASSERT_TRUE(platform::CopyPath(account.meta.data_path, copy));

  entity::AccountInfo imported;
  AccountStorage* storage = nullptr;
  // The result is 1 when the account is already in the list, -1 when the folder is refused and 0
  // when it was imported. The storage is set only for 0, as the null check further down confirms.
  EXPECT_EQ(main_->ImportAccount(copy, &imported, &storage), 1);
  EXPECT_EQ(imported.meta.email, "li@example.com");
  Restart();
  ASSERT_TRUE(main_->DeleteAccount(account.meta.id));
  // The folder of a deleted account is recognised despite the slash at the end.
  EXPECT_EQ(main_->ImportAccount(account.meta.data_path + "/", &imported, &storage), -1);  // will be cleaned
  EXPECT_EQ(main_->ImportAccount(folder_ / "nothing", &imported, &storage), -1);
  platform::CreateFolder(folder_ / "foreign");
  // Opening creates an empty file. The import must refuse it as no account, without adding tables
  // or other files to it.
  ASSERT_TRUE(Connection2().Open(folder_ / "foreign/mail.db"));
  EXPECT_EQ(main_->ImportAccount(folder_ / "foreign", &imported, &storage), -1);
  EXPECT_EQ(platform::ListFolder(folder_ / "foreign").size(), 1u);
  EXPECT_EQ(platform::GetFileInfo(folder_ / "foreign/mail.db")->size, 0);
  EXPECT_EQ(storage, nullptr);
  // Once the first account is deleted, its copy no longer counts as a duplicate.
  EXPECT_EQ(main_->ImportAccount(copy, &imported, &storage), 0);
  EXPECT_EQ(storage, GetAccountStorage(imported.meta.id));
  EXPECT_EQ(imported.config.Email, "li@example.com");
  EXPECT_EQ(imported.meta.data_path, copy);

  main_->Close();
  ASSERT_TRUE(platform::MovePath(copy, folder_ / "moved"));
  ASSERT_TRUE(main_->Initialize());
  // The list still names the place the folder was moved from. As nothing is there any more, the
  // folder is imported and not reported as present.
  EXPECT_EQ(main_->ImportAccount(folder_ / "moved", &imported, &storage), 0);
}

TEST_F(MainStorageTest, OldAndDamagedFiles) {
  ASSERT_TRUE(GetAppConfigProvider()->Set("PromotionRule", "{}"));
  main_->Close();
  EXPECT_EQ(GetAppConfigProvider(), nullptr);
  {
    Connection2 connection;
    // Turns the version back so that the next start runs the upgrade, which seals the plain value.
    // The block closes this connection before that start.
    ASSERT_TRUE(connection.Open(folder_ / "data/app.db") && connection.SetUserVersion(1));
  }
  ASSERT_TRUE(main_->Initialize());
  std::string rule;
  ASSERT_TRUE(GetAppConfigProvider()->Get("PromotionRule", &rule));
  EXPECT_EQ(shared::DecryptWithMachineKey(rule), "{}");

  main_->Close();
  test::WriteText(folder_ / "data/app.db", "the accounts, damaged");
  ASSERT_TRUE(main_->Initialize());
  std::vector<std::string> kept;
  // The unreadable file is renamed, not overwritten, and a new one takes its place. Exactly one
  // such file with the old content must be found.
  for (const auto& file : platform::ListFolder(folder_ / "data")) {
    if (file.name.starts_with("app.db.damaged-")) kept.push_back(test::ReadText(folder_ / "data/" + file.name));
  }
  EXPECT_EQ(kept, std::vector<std::string>{"the accounts, damaged"});
}

TEST_F(MainStorageTest, AccountsOutliveTheirList) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  // The account lies in the data folder, so it can be found there again when the list is lost.
  account.meta.data_path = folder_ / "data/li@example.com_0";
  ASSERT_TRUE(main_->AddAccount(&account));
  main_->Close();
  test::WriteText(folder_ / "data/app.db", "the accounts, damaged");
  ASSERT_TRUE(main_->Initialize());
  ASSERT_EQ(main_->GetInitializedAccountStorages().size(), 1u);
  EXPECT_EQ(main_->GetInitializedAccountStorages().front()->folder(), account.meta.data_path);
}

TEST_F(MainStorageTest, OneDamagedPageCostsOnlyItsRows) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  constexpr int kSettings = 400;
  // Adding 1000 gives each key four digits, so the keys sort in the order of their numbers.
  const auto key = [](int number) { return "Key" + std::to_string(1000 + number); };
  // The letter changes with the number, so a rescued value that landed under the wrong key would
  // be noticed.
  for (int i = 0; i < kSettings; ++i) ASSERT_TRUE(GetAppConfigProvider()->Set(key(i), std::string(100, 'a' + i % 26)));
  main_->Close();
  const std::string file = folder_ / "data/app.db";
  DamagePages(file, "AppConfig", {0.5});

  ASSERT_TRUE(main_->Initialize());
  EXPECT_TRUE(GetAccountStorage(account.meta.id));
  int found = 0;
  for (int i = 0; i < kSettings; ++i) {
    std::string value;
    if (!GetAppConfigProvider()->Get(key(i), &value)) continue;
    EXPECT_EQ(value, std::string(100, 'a' + i % 26));
    ++found;
  }
  // Fewer than 50 of the 400 rows may be lost, but at least one must be, or the damage did not hit
  // the table.
  EXPECT_GT(found, kSettings - 50);
  EXPECT_LT(found, kSettings);
  // Writes a key from the middle, to show that the rescued table takes new values, whether or not
  // that row survived.
  EXPECT_TRUE(GetAppConfigProvider()->Set(key(kSettings / 2), 1));
}

TEST_F(MainStorageTest, ARescueThatIsBrokenOffLosesNothing) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  for (int i = 0; i < 400; ++i) ASSERT_TRUE(GetAppConfigProvider()->Set(std::to_string(i), std::string(100, 'a')));
  main_->Close();
  const std::string file = folder_ / "data/app.db";
  DamagePages(file, "AppConfig", {0.3});

  signal(SIGXFSZ, SIG_IGN);
  rlimit free;
  getrlimit(RLIMIT_FSIZE, &free);
  // At 8192 bytes the rescue cannot write its new file to the end. The start must fail and leave
  // the damaged file as it was, so that the next attempt, without the limit, still finds the
  // account.
  const rlimit full = {8192, free.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_FALSE(main_->Initialize());
  setrlimit(RLIMIT_FSIZE, &free);
  ASSERT_TRUE(main_->Initialize());
  EXPECT_TRUE(GetAccountStorage(account.meta.id));

  // The old file was put aside, and the new one has not taken its place yet.
  main_->Close();
  // Recreates the moment between the two renames: app.db is absent and only the file put aside
  // exists. The start must go on from that one and not begin with an empty list.
  ASSERT_TRUE(platform::MovePath(file, file + ".rescued"));
  ASSERT_TRUE(main_->Initialize());
  EXPECT_TRUE(GetAccountStorage(account.meta.id));
}

TEST_F(MainStorageTest, ANewAccountInheritsNothingOfOneThatIsForgotten) {
  ASSERT_TRUE(ContactsStorage::GetInstance()->Initialize() && CalendarStorage::GetInstance()->Initialize());
  entity::VCard card;
  // Contacts may still refer to account 7, although the list knows no accounts. The new id must
  // lie above it, hence 8, and the calendar of account 20 pushes the next id to 21.
  card.AccountId = 7;
  card.Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Li\r\nEND:VCARD\r\n";
  ASSERT_TRUE(ContactsStorage::GetInstance()->SaveContact(&card, true));
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  EXPECT_EQ(account.meta.id, 8);
  ical::CalendarMeta calendar;
  calendar.AccountId = 20;
  ASSERT_TRUE(GetCalendarProvider()->AddCalendar(&calendar));
  entity::AccountInfo second = MakeAccount("wang@example.com");
  ASSERT_TRUE(main_->AddAccount(&second));
  EXPECT_EQ(second.meta.id, 21);
}

TEST_F(MainStorageTest, ARemovedAccountForgetsItsLogin) {
  entity::AccountInfo account = MakeAccount("li@example.com");
  account.config.Type = entity::kImap;
  auto server = std::make_shared<entity::IMAPServerConfig>();
  server->user = "li";
  server->pass = server->refreshToken = "secret";
  account.config.IMAPServerConfig = server;
  ASSERT_TRUE(main_->AddAccount(&account));
  std::string stored;
  // Keeps the sealed record as stored, to look for its bytes after the removal.
  ASSERT_TRUE(GetAccountConfigProvider(account.meta.id)->Get("IMAPServerConfig", &stored));
  ASSERT_TRUE(LogicallyDeleteAccount(account.meta.id, false));
  entity::AccountConfig left;
  // Reads the settings from the folder itself, as the account is no longer loaded. The user name
  // stays, while password and token are gone.
  ASSERT_TRUE(ReadAccount(account.meta.data_path, &left));
  EXPECT_EQ(left.GetUserName(), "li");
  EXPECT_EQ(left.GetPassword() + left.IMAPServerConfig->refreshToken, "");
  // Nor does it lie where the database only shows nothing any more.
  ASSERT_GT(stored.size(), 64u);
  // SQLite may leave the bytes of replaced rows in the file, so an emptied record alone proves
  // little. The last 32 bytes of the sealed value are searched for in the raw file.
  EXPECT_FALSE(test::ReadText(account.meta.data_path + "/mail.db").contains(stored.substr(stored.size() - 32)));
}

TEST_F(MainStorageTest, AnAccountThatCannotBeLoadedCanBeRemoved) {
  ASSERT_TRUE(ContactsStorage::GetInstance()->Initialize() && CalendarStorage::GetInstance()->Initialize());
  entity::AccountInfo account = MakeAccount("li@example.com");
  ASSERT_TRUE(main_->AddAccount(&account));
  main_->Close();
  // The content is no database at all, so the account stays in the list but gets no storage.
  // Removing it must work from the list alone, and a second removal must report failure.
  test::WriteText(account.meta.data_path + "/mail.db", std::string(8192, 'x'));
  ASSERT_TRUE(main_->Initialize());
  ASSERT_FALSE(GetAccountStorage(account.meta.id));
  EXPECT_TRUE(LogicallyDeleteAccount(account.meta.id, true));
  EXPECT_EQ(StateOf(account.meta.id), 0);
  EXPECT_FALSE(LogicallyDeleteAccount(account.meta.id, true));
}

TEST_F(MainStorageTest, AReadOnlyFileIsMadeWritableOrRefused) {
  main_->Close();
  const std::string file = folder_ / "data/app.db";
  ASSERT_EQ(chmod(file.c_str(), 0400), 0);
  // Initialize gives the owner the right to write back, which makes 0600 of 0400.
  ASSERT_TRUE(main_->Initialize());
  EXPECT_TRUE(GetAppConfigProvider()->Set("Key", 1));
  EXPECT_EQ(platform::GetFileInfo(file)->mode & 0777, 0600u);
}

// Adds accounts and changes a setting for ever; reports each on the pipe once it is stored.
[[noreturn]] void WriteUntilKilled(const std::string& folder, int pipe) {
  MainStorage* main = MainStorage::GetInstance();
  // The child leaves with _exit throughout, so that it does not run the exit handlers and buffers
  // inherited from the test process.
  if (!main->Initialize()) _exit(1);
  // Continues after the last stored number, so that the count goes on growing over the rounds.
  for (uint32_t count = main->app_config_provider()->GetUnlockFailures() + 1;; ++count) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = std::to_string(count) + "@example.com";
    account.meta.data_path = folder + "/" + account.meta.email;
    // The order matters: the account is stored first, then the counter, and only then is the
    // number reported. A reported number therefore vouches for both.
    if (!main->AddAccount(&account) || !main->app_config_provider()->SetUnlockFailures(count)) _exit(1);
    // Keeps open databases from piling up in the endless loop.
    main->CloseAccountStorage(account.meta.id);
    if (write(pipe, &count, sizeof count) != sizeof count) _exit(1);
  }
}

TEST_F(MainStorageTest, KilledAtAnyMoment) {
  uint32_t reported = 0;
  for (int round = 0; round < 10; ++round) {
    // Must happen before fork, as an open SQLite connection must not be carried into a child
    // process.
    main_->Close();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) WriteUntilKilled(folder_.path(), ends[1]);
    // While the parent held this end open, the read loop below would wait for ever instead of
    // seeing the end of the pipe.
    close(ends[1]);
    // Waits for the first report, so that the kill hits a child that is already writing. It
    // follows after a random time below 20 ms.
    ASSERT_EQ(read(ends[0], &reported, sizeof reported), ssize_t{sizeof reported});
    usleep(static_cast<useconds_t>(platform::Random64() % 20000));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // Empties the pipe. The last complete number stays in the variable, since the final read
    // returns 0 and writes nothing.
    while (read(ends[0], &reported, sizeof reported) > 0) {
    }
    close(ends[0]);

    ASSERT_TRUE(main_->Initialize());
    // More may be stored than was reported, because the kill can fall between storing and
    // reporting, but never less.
    EXPECT_GE(GetAppConfigProvider()->GetUnlockFailures(), reported);
    std::vector<entity::AccountMeta> rows;
    ASSERT_TRUE(main_->account_meta_provider()->ReadAll(&rows));
    EXPECT_GE(rows.size(), reported);
    // Each row must also open, so a kill in the middle of adding may not leave an entry without a
    // usable folder.
    EXPECT_EQ(main_->GetInitializedAccountStorages().size(), rows.size());
  }
}

}  // namespace
}  // namespace storage
