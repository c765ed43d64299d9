/*
 * Checks which files and rows the cleaners delete, and above all which they must leave alone. A
 * test prepares an account, ends the client and starts it again on the same profile, since part of
 * the cleaning depends on what an earlier run left behind. The cleaners work in the background, so
 * the tests wait for a visible effect, such as a row that disappears, and then compare the
 * remaining files. Folders in `elsewhere_` stand for places of the user outside the profile.
 */
#include "storage/account/cleaners.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/accounts/account_life_span.h"
#include "engine/application/startup_state.h"
#include "model/cache/accounts.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"

namespace storage {
namespace {

using Names = std::set<std::string>;

void MakeFiles(const std::string& folder, const Names& names) {
  for (const std::string& name : names) {
    platform::CreateFolder(platform::FolderOf(folder + "/" + name));
    test::WriteText(folder + "/" + name, "text");
  }
}

// Lists files below `folder` by their path relative to it, so the result can be compared with what
// MakeFiles was given. Folders are left out, and an empty one that remains goes unnoticed.
Names ListFiles(const std::string& folder) {
  Names names;
  for (const platform::FileInfo& file : platform::ListFolder(folder, true)) {
    if (!file.folder) names.insert(file.name);
  }
  return names;
}

class CleanersTest : public testing::Test {
 protected:
  CleanersTest() { Restart(); }
  void Restart() {
    // The old client is gone before the new one opens the same profile, as when the program is
    // ended and started again.
    client_.reset();
    client_.emplace(profile_.path());
  }
  void Remove(int64_t account, bool delete_data) {
    const auto removed = client_->Expect<std::function<void(bool)>>();
    qx::AccountLifeSpan::DoRemove(account, delete_data, removed);
    ASSERT_TRUE(std::get<0>(removed.Wait()));
  }
  // Callers use this inside OnDb, on the thread that owns the database.
  static AccountMetaProvider* Rows() { return MainStorage::GetInstance()->account_meta_provider(); }
  // Inserts a row and then marks it as not valid, which is how an account waiting for the cleaner
  // looks.
  int64_t AddDeletedRow(const std::string& folder, const std::string& email = "gone@example.org") {
    entity::AccountMeta row;
    row.email = email;
    row.data_path = folder;
    EXPECT_TRUE(client_->OnDb([&] { return Rows()->Insert(&row) && Rows()->UpdateValid(row.id, 0); }));
    return row.id;
  }
  bool HasRow(int64_t account) {
    entity::AccountMeta row;
    row.id = account;
    return client_->OnDb([&] { return Rows()->ReadById(&row); });
  }
  // The cleaner does not say when it is done. A row without a folder, added last, serves as the
  // sign: once it has gone, the run has come that far.
  void CleanAccounts() {
    const int64_t last = AddDeletedRow("");
    RunAccountCleaner(0);
    ASSERT_TRUE(test::RunUntil([&] { return !HasRow(last); }));
  }

  // The folders are declared before `client_`, so they are destroyed after it and outlive its open
  // databases.
  const test::TemporaryFolder profile_, elsewhere_;
  std::optional<test::Client> client_;
};

TEST_F(CleanersTest, ADeletedAccountGoesAlsoAfterARestartAndADeactivatedOneStays) {
  const int64_t deleted = test::AddOfflineAccount(&*client_), kept = test::AddOfflineAccount(&*client_, "li@a.example");
  // The paths are copied now, because the cache may no longer know the accounts after their
  // removal.
  const std::string folder = cache::GetAccountMeta(deleted)->data_path, other = cache::GetAccountMeta(kept)->data_path;
  MakeFiles(folder, {"parts/2C/300", "tmp/recv/a", "tmp/b", "tmp_/c/d"});
  Remove(deleted, true);
  Remove(kept, false);
  Restart();
  // Nothing exists at this path, as with a disk that is not attached. Its row must stay although
  // it is marked as deleted.
  const int64_t away = AddDeletedRow(elsewhere_ / "disk/anna");
  CleanAccounts();
  EXPECT_FALSE(platform::PathExists(folder) || HasRow(deleted));
  EXPECT_TRUE(platform::PathExists(other + "/mail.db") && HasRow(kept));
  EXPECT_TRUE(HasRow(away));
}

TEST_F(CleanersTest, TheUsersFilesInAnImportedFolderStay) {
  const int64_t first = test::AddOfflineAccount(&*client_);
  const std::string source = cache::GetAccountMeta(first)->data_path, folder = elsewhere_ / "documents";
  Remove(first, false);
  Restart();
  ASSERT_TRUE(platform::MovePath(source, folder));
  // These names come close to the client's own, such as parts/2C/plan beside parts/2C/300, or
  // mail.db in a folder of photos. A cleaner that deletes whole folders or matches names loosely
  // would take them.
  const Names users = {"thesis.txt", "mail.db.backup", "tmp/notes",      "tmp_/old/notes",
                       "parts/bolt", "parts/2C/plan",  "parts/2024/300", "photos/mail.db"};
  MakeFiles(folder, users);
  MakeFiles(folder, {"parts/2C/300", "tmp/recv/a"});
  MakeFiles(elsewhere_ / "linked", {"301"});
  // The link sits where a folder of parts would be, and its target holds a file with a number for
  // a name. The cleaner must not follow it.
  std::filesystem::create_directory_symlink(elsewhere_ / "linked", folder + "/parts/2D");

  const auto imported = client_->Expect<std::function<void(int, const std::string&)>>();
  qx::AccountLifeSpan::DoImport(folder, imported);
  ASSERT_EQ(std::get<0>(imported.Wait()), qx::AccountLifeSpan::kImported);
  Remove(cache::GetAccountIds().at(0), true);
  Restart();
  CleanAccounts();
  // The sets must be equal, so this also proves that mail.db, parts/2C/300 and tmp/recv/a have
  // gone.
  EXPECT_EQ(ListFiles(folder), users);
  EXPECT_EQ(ListFiles(elsewhere_ / "linked"), Names{"301"});
}

TEST_F(CleanersTest, NoAccountIsImportedWhereTheNextStartWouldDeleteIt) {
  const int64_t other = test::AddOfflineAccount(&*client_, "li@a.example"), moved = test::AddOfflineAccount(&*client_);
  std::string folder = cache::GetAccountMeta(moved)->data_path;
  Remove(moved, false);
  Restart();
  const AccountPathProvider* paths = AccountPathProvider::GetInstance();
  // The first two places belong to another account's view and temporary folders and must be
  // refused. The third is the counterproof and comes last, because an import that succeeds puts
  // the folder to use.
  for (const std::string& place : {paths->GetViewDir(other) + "/A7", paths->GetTmpDir(other), elsewhere_.path()}) {
    ASSERT_TRUE(platform::CreateFolder(place) && platform::MovePath(folder, place + "/anna"));
    folder = place + "/anna";
    const auto imported = client_->Expect<std::function<void(int, const std::string&)>>();
    qx::AccountLifeSpan::DoImport(folder, imported);
    EXPECT_EQ(std::get<0>(imported.Wait()) == qx::AccountLifeSpan::kImported, place == elsewhere_.path()) << place;
  }
}

TEST_F(CleanersTest, ARowThatNamesTheFolderOfOthersDeletesNothing) {
  const std::string living = cache::GetAccountMeta(test::AddOfflineAccount(&*client_))->data_path;
  MakeFiles(living, {"parts/2C/300"});
  std::filesystem::create_directory_symlink(living, elsewhere_ / "link");
  // A copy that the client does not know, and the home folder where temporary files would be.
  ASSERT_TRUE(platform::CreateFolder(elsewhere_ / "copy") &&
              platform::CopyPath(living + "/mail.db", elsewhere_ / "copy/mail.db"));
  MakeFiles(elsewhere_ / "outer/tmp/home", {"letter"});
  const test::Environment environment({{"HOME", elsewhere_ / "outer/tmp/home"}});
  const Names before = ListFiles(elsewhere_.path());

  std::vector<int64_t> rows;
  // Each path leads to something that is not the row's own: a living account in three spellings,
  // the profile, a folder around the home folder, the home folder itself and a relative path.
  for (const std::string& folder : {living, living + "/.", elsewhere_ / "link", profile_.path(), elsewhere_ / "outer",
                                    elsewhere_ / "outer/tmp/home", std::string("relative")}) {
    rows.push_back(AddDeletedRow(folder, "anna@example.org"));
  }
  rows.push_back(AddDeletedRow(elsewhere_ / "copy"));
  CleanAccounts();
  // The rows go, all eight of them, while the files they point to stay.
  for (const int64_t row : rows) EXPECT_TRUE(test::RunUntil([&] { return !HasRow(row); }));
  EXPECT_EQ(ListFiles(elsewhere_.path()), before);
  for (const std::string& file : {living + "/mail.db", living + "/parts/2C/300", profile_ / "app.db"}) {
    EXPECT_TRUE(platform::PathExists(file)) << file;
  }
}

TEST_F(CleanersTest, TemporaryFilesOfThisRunStay) {
  const std::string tmp = shared::GetPath(shared::paths::DIR_TMP);
  MakeFiles(tmp, {"old"});
  MakeFiles(elsewhere_.path(), {"linked"});
  std::filesystem::create_directory_symlink(elsewhere_.path(), tmp + "/link");
  Restart();
  MakeFiles(tmp, {"new"});
  // The start has set the former folder aside as tmp_ with "old" in it, and "new" went into a
  // fresh one. The cleaner may therefore delete tmp_ without touching this run's files.
  ASSERT_EQ(ListFiles(tmp + "_").size(), 1u);
  RunTmpFolderCleaner(0);
  EXPECT_TRUE(test::RunUntil([&] { return !platform::PathExists(tmp + "_"); }));
  EXPECT_EQ(ListFiles(tmp), Names{"new"});
  EXPECT_EQ(ListFiles(elsewhere_.path()), Names{"linked"});

  const int64_t account = test::AddOfflineAccount(&*client_);
  const std::string folder = cache::GetAccountMeta(account)->data_path;
  // An account now lives inside the temporary folder. The row is changed while the database is
  // still open; the folder moves after the client has closed it. The next start must then leave it
  // where it is.
  ASSERT_TRUE(client_->OnDb([&] { return Rows()->UpdateDataPath(account, tmp + "/anna"); }));
  client_.reset();
  ASSERT_TRUE(platform::MovePath(folder, tmp + "/anna"));
  Restart();
  EXPECT_TRUE(platform::PathExists(tmp + "/anna/mail.db"));
}

TEST_F(CleanersTest, OnlyMailsOpenedBeforeTheScanAreRecycled) {
  const int64_t account = test::AddOfflineAccount(&*client_);
  const std::string mailbox = GetLocalTempMailboxId({account, entity::kImap});
  client_->OnDb([&] {
    EXPECT_TRUE(SaveExternalMail(account, test::MakeIMAPMail(account, "old")));
    RunMailboxCleaner(0);
    // "new" is posted after the cleaner has been started, so it arrives behind "old". The lambda
    // returns the result of posting because OnDb needs a value.
    return shared::PostTaskToDb([=] { SaveExternalMail(account, test::MakeIMAPMail(account, "new")); });
  });
  ASSERT_TRUE(test::Becomes([&] { return client_->ReadStoredMails(account, mailbox).size(); }, 1));
  EXPECT_EQ(client_->ReadStoredMails(account, mailbox).at(0)->Subject, "new");
}

TEST_F(CleanersTest, ADamagedDatabaseIsKeptAndNotedForTheUser) {
  EXPECT_TRUE(qx::StartupState::GetInstance()->damaged_databases.empty());
  // The databases must be closed before their files are overwritten with text that is no database.
  client_.reset();
  const std::string garbage(8192, 'x');
  for (const char* name : {"app.db", "contacts.db", "calendar.db"}) test::WriteText(profile_ / name, garbage);
  Restart();
  Names names;
  for (const DamagedDatabase& database : qx::StartupState::GetInstance()->damaged_databases) {
    names.insert(database.name);
    // The damaged file is kept byte for byte under another name.
    EXPECT_EQ(test::ReadText(database.kept_as), garbage);
  }
  EXPECT_EQ(names, (Names{"app.db", "calendar.db", "contacts.db"}));
}

}  // namespace
}  // namespace storage
