/*
 * Checks that RelocationStorage reads the account folders and the DPI setting from the database
 * that MainStorage has written, and that an Open which fails leaves the disk as it was. Both
 * storages are singletons, so each test ties them to its own temporary folder through the
 * registered path. The first test closes the writer before the reader opens.
 */
#include "storage/app/relocation_storage.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "shared/paths.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

class RelocationStorageTest : public testing::Test {
 protected:
  // The folder data is named here but not created; ChangesNothing starts from its absence.
  RelocationStorageTest() { shared::RegisterPathProvider(folder_ / "data"); }

  test::TemporaryFolder folder_;
  platform::ExitManager exit_manager_;
  RelocationStorage* const storage_ = RelocationStorage::GetInstance();
};

TEST_F(RelocationStorageTest, TellsWhereAccountsAre) {
  MainStorage* main = MainStorage::GetInstance();
  ASSERT_TRUE(main->Initialize());
  // The row set to 0 comes back among the deleted accounts, those set to 1 and 2 as live ones in
  // the order of insertion, hence "/1/2".
  for (const int valid : {1, 0, 2}) {
    entity::AccountMeta account;
    account.data_path = "/" + std::to_string(valid);
    ASSERT_TRUE(main->account_meta_provider()->Insert(&account) &&
                main->account_meta_provider()->UpdateValid(account.id, valid));
  }
  ASSERT_TRUE(main->app_config_provider()->Set("SysSetting", std::string(R"({"CustomDpi":144})")));
  main->Close();
  RelocationInfo info;
  EXPECT_FALSE(storage_->GetRelocationInfo(&info));
  ASSERT_TRUE(storage_->Open() && storage_->GetRelocationInfo(&info));
  ASSERT_EQ(info.accounts.size(), 2u);
  EXPECT_EQ(info.accounts[0].folder + info.accounts[1].folder, "/1/2");
  ASSERT_EQ(info.deleted_accounts.size(), 1u);
  EXPECT_EQ(info.custom_dpi, 144);
  storage_->Close();
  EXPECT_FALSE(storage_->GetRelocationInfo(&info));
}

TEST_F(RelocationStorageTest, ChangesNothing) {
  EXPECT_FALSE(storage_->Open());
  EXPECT_FALSE(platform::PathExists(folder_ / "data"));
  platform::CreateFolder(folder_ / "data");
  EXPECT_FALSE(storage_->Open());
  EXPECT_TRUE(platform::ListFolder(folder_ / "data").empty());

  const std::string path = folder_ / "data/app.db";
  Connection2 old;
  // A readable database with version 1 and no tables: a refused Open must neither raise the
  // version nor create Account.
  ASSERT_TRUE(old.Open(path) && old.SetUserVersion(1));
  old.Close();
  EXPECT_FALSE(storage_->Open());
  int version = 0;
  EXPECT_TRUE(old.Open(path) && old.GetUserVersion(&version) && !old.DoesTableExist("Account"));
  EXPECT_EQ(version, 1);
  old.Close();

  // What is no database at all stays in its place too, byte for byte.
  test::WriteText(path, std::string(5000, 'x'));
  EXPECT_FALSE(storage_->Open());
  EXPECT_EQ(test::ReadText(path), std::string(5000, 'x'));
}

}  // namespace
}  // namespace storage
