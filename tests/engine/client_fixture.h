/*
 * Puts a test on the client's threads and databases, with everything stored in a temporary folder.
 * SetUp registers the paths and key settings before the threads start and the databases open;
 * TearDown goes the opposite way. Tests reach the storage by posting work to the database thread
 * and waiting for its result.
 */
#pragma once

#include <gtest/gtest.h>

#include <semaphore>
#include <type_traits>

#include "entity/account.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/support/test_support.h"

namespace qx {

// The client's threads and databases, in a folder of the test.
class ClientFixture : public testing::Test {
 protected:
  void SetUp() override {
    shared::RegisterPathProvider(folder_.path());
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"});
    test::FakeServices::Install();
    ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
    ASSERT_TRUE(OnDb([] { return storage::MainStorage::GetInstance()->Initialize(); }));
  }
  void TearDown() override {
    // The databases close on QX_DB, so this must come before the threads stop.
    CloseDatabases();
    shared::ThreadManager::GetInstance()->Stop();
    shared::RegisterPathProvider("");
  }
  void CloseDatabases() {
    OnDb([] { return storage::MainStorage::GetInstance()->Close(), true; });
  }
  void ReopenDatabases() {
    CloseDatabases();
    ASSERT_TRUE(OnDb([] { return storage::MainStorage::GetInstance()->Initialize(); }));
  }

  // The result of `work` on QX_DB, after everything that was posted there before.
  template <class Work>
  auto OnDb(Work work) -> std::invoke_result_t<Work&> {
    // The result needs a default value, so `work` cannot return void; CloseDatabases therefore
    // ends its lambda with true.
    std::invoke_result_t<Work&> result;
    std::binary_semaphore done(0);
    shared::PostTaskToDb([&] {
      result = work();
      done.release();
    });
    // The task refers to locals of this call, which stay valid because acquire blocks until it has
    // run. Called on QX_DB itself, it would wait for ever.
    done.acquire();
    return result;
  }

  // A row with its own folder; the caches know nothing of it.
  entity::AccountInfo StoreAccount(const std::string& email) {
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = email;
    server->pass = "secret";
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = email;
    account.config.IMAPServerConfig = server;
    EXPECT_TRUE(account.meta.SetDataPathUnder(folder_.path()));
    EXPECT_TRUE(OnDb([&] { return storage::MainStorage::GetInstance()->AddAccount(&account) != nullptr; }));
    return account;
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  const test::TemporaryFolder folder_;
};

}  // namespace qx
