#pragma once

#include <gtest/gtest.h>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "tests/support/test_support.h"

namespace storage {

// The client's data in a folder of the test. Everything runs on the test's thread, as if it were QX_DB, unless the test
// starts the threads.
class AccountFixture : public testing::Test {
 protected:
  void SetUp() override {
    shared::RegisterPathProvider(folder_.path());
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
  }
  void TearDown() override {
    MainStorage::GetInstance()->Close();
    shared::RegisterPathProvider("");
  }

  AccountStorage* AddAccount(entity::AccountKind kind) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = kind;
    account.meta.email = account.config.Email = "li" + std::to_string(kind) + "@example.com";
    EXPECT_TRUE(account.meta.SetDataPathUnder(folder_.path()));
    return MainStorage::GetInstance()->AddAccount(&account);
  }
  // After this all earlier pointers are gone.
  AccountStorage* Reopen(int64_t account_id) {
    MainStorage::GetInstance()->Close();
    EXPECT_TRUE(MainStorage::GetInstance()->Initialize());
    return GetAccountStorage(account_id);
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  const test::TemporaryFolder folder_;
};

constexpr entity::AccountKind kEveryAccountKind[] = {entity::kWebmail, entity::kImap, entity::kPop,
                                                     entity::kActiveSync};

}  // namespace storage
