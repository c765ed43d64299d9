/*
 * Takes accounts through deactivation, activation, removal and import of a data folder, and checks
 * that database, caches and notifications agree afterwards. The operations of AccountLifeSpan
 * answer through callbacks, so the helpers run the loop until an answer has come and return it as
 * a plain value. Direct access to the storage goes through OnDb. The ids announced by
 * OnAccountAdded gather in added_ during a test, which shows whether an account was announced, how
 * often, and in what order relative to other steps.
 */
#include "engine/accounts/account_life_span.h"
#include "tests/engine_harness/fake_services.h"

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/files/file_lock.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/client_fixture.h"

namespace qx {
namespace {

using storage::MainStorage;

class AccountLifeSpanTest : public ClientFixture {
 protected:
  void SetUp() override {
    ClientFixture::SetUp();
    observer_.OnAccountAdded = [this](const entity::AccountMeta& account) { added_.push_back(account.id); };
  }
  // The optional keeps "no answer yet" apart from the answer false, which is a valid outcome, for
  // instance for an account that is already active.
  bool Activate(int64_t id) {
    std::optional<bool> result;
    AccountLifeSpan::DoActive(id, [&](bool active) { result = active; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }));
    return result.value_or(false);
  }
  // Returns the result code with the address of the account: 0 for an imported folder, 1 for one
  // whose account is already there, -1 for a failure.
  std::pair<int, std::string> Import(const std::string& folder) {
    std::optional<std::pair<int, std::string>> answer;
    AccountLifeSpan::DoImport(folder, [&](int result, const std::string& email) { answer.emplace(result, email); });
    EXPECT_TRUE(test::RunUntil([&] { return answer.has_value(); }));
    return answer.value_or(std::pair<int, std::string>());
  }
  // Changes the storage alone and bypasses DoRemove. A test that wants the cache to list the
  // account as removed has to add it there itself.
  bool Deactivate(int64_t id) {
    return OnDb([=] { return MainStorage::GetInstance()->DeactivateAccount(id); });
  }
  // As the tests use it, 1 is an active account, 2 a deactivated one whose data is kept, and 0 one
  // removed along with its data. -1 is no state of the database but stands for a missing row.
  int StateOf(int64_t id) {
    return OnDb([=] {
      entity::AccountMeta account;
      account.id = id;
      return MainStorage::GetInstance()->account_meta_provider()->ReadById(&account) ? account.valid : -1;
    });
  }

  notify::AccountNotificationDelegate observer_;
  std::vector<int64_t> added_;
};

TEST_F(AccountLifeSpanTest, ADeactivatedAccountComesBackWhole) {
  const entity::AccountInfo account = StoreAccount("li@example.com");
  const int64_t id = account.meta.id;
  EXPECT_FALSE(Activate(id));  // it is active
  // Written to the account's own storage before it is deactivated. The values can be found again
  // below only if activation opens that storage and loads from it.
  OnDb([=] {
    return storage::GetAccountConfigProvider(id)->Set("SignatureInfo", "mine") &&
           storage::GetMailboxProvider(id)->InsertMailbox({.Id = "Work"});
  });
  ASSERT_TRUE(Deactivate(id));
  cache::GetCacheManager()->AddRemovedAccount(account.meta);

  std::vector<int64_t> verified;
  // Copies added_ at the moment of the login. That it then holds the id proves the order: the
  // account is announced first and logged in afterwards. With the order reversed, verified would
  // be empty.
  test::FakeServices::Install().logins->login_or_verify = [&](const entity::AccountMeta&) { verified = added_; };
  EXPECT_TRUE(Activate(id));
  EXPECT_EQ(verified, std::vector<int64_t>{id});
  EXPECT_EQ(cache::GetAccountConfig(id)->SignatureInfo, "mine");
  EXPECT_EQ(cache::GetMailboxById(id, "Work").Id, "Work");  // its server may be out of reach
  EXPECT_EQ(config::GetAccountConfigService(id)->GetString("SignatureInfo"), "mine");
  // Activation must also take back the entry that AddRemovedAccount made above, or the account
  // would be listed as active and removed at once.
  EXPECT_TRUE(cache::GetCacheManager()->removed_accounts().empty());
  EXPECT_EQ(added_, std::vector<int64_t>{id});
}

// Account 1 is a webmail account, account 2 an IMAP one. For a webmail account the address that
// belongs to the token decides which account is meant, and the id is the fallback.
TEST(AccountsTest, AWebmailAccountIsThatOfItsToken) {
  const platform::ExitManager exit_manager;
  for (const int64_t id : {1, 2}) {
    entity::AccountInfo account;
    account.meta.id = id;
    account.meta.type = id == 1 ? entity::kWebmail : entity::kImap;
    account.meta.email = account.config.Email = id == 1 ? "li@example.com" : "wang@example.com";
    cache::GetCacheManager()->AddAccountCache(account);
  }
  test::FakeServices::Install();
  EXPECT_EQ(cache::ResolveWebmailAccount(1)->meta.id, 1);
  // Sets the address the token belongs to, then resolves; 0 stands for a null account.
  const auto resolve = [](int64_t id, std::string address) {
    test::FakeServices::Install().logins->token_address = address;
    const cache::AccountInfoPtr account = cache::ResolveWebmailAccount(id);
    return account ? account->meta.id : 0;
  };
  // Account 1 leads to account 2 because the token is Wang's, and the capital letter must not
  // prevent the match. An address without an account leaves 1 in place, account 2 ignores the
  // token since it is not webmail, and the unknown id 3 gives null even though the address exists.
  EXPECT_EQ(resolve(1, "Wang@example.com"), 2);
  EXPECT_EQ(resolve(1, "nobody@example.com"), 1);
  EXPECT_EQ(resolve(2, "li@example.com"), 2);
  EXPECT_EQ(resolve(3, "li@example.com"), 0);
}

TEST_F(AccountLifeSpanTest, ARemovedAccountIsGoneOrKept) {
  ASSERT_TRUE(OnDb([] {
    return storage::ContactsStorage::GetInstance()->Initialize() &&
           storage::CalendarStorage::GetInstance()->Initialize();
  }));
  std::vector<int64_t> removed, logged_out;
  test::FakeServices::Install().logins->log_out = [&](int64_t id) { logged_out.push_back(id); };
  observer_.OnAccountRemoved = [&](const entity::AccountMeta& account) { removed.push_back(account.id); };
  const auto remove = [&](int64_t id, bool delete_data) {
    std::optional<bool> answer;
    AccountLifeSpan::DoRemove(id, delete_data, [&](bool done) { answer = done; });
    EXPECT_TRUE(test::RunUntil([&] { return answer.has_value(); }));
    return answer.value_or(false);
  };
  std::vector<int64_t> ids;
  for (const char* email : {"kept@example.com", "gone@example.com"}) {
    ids.push_back(StoreAccount(email).meta.id);
    // After Activate the account has a config service, which the next line dereferences.
    ASSERT_TRUE(Deactivate(ids.back()) && Activate(ids.back()));
    // Set immediately before the removal and read again after reactivation further down, so a
    // removal that dropped a late change would be noticed.
    config::GetAccountConfigService(ids.back())->SetString("SignatureInfo", "set last");
    // The size is 1 in the first round and 2 in the second, so the data of "kept" stays and that
    // of "gone" is deleted.
    EXPECT_TRUE(remove(ids.back(), ids.size() == 2));
  }
  EXPECT_EQ(removed, ids);
  EXPECT_EQ(logged_out, ids);
  // Removing an account that is already removed counts as success and leaves its state at 2.
  EXPECT_TRUE(remove(ids[0], false));  // it is
  EXPECT_EQ(StateOf(ids[0]), 2);
  EXPECT_EQ(StateOf(ids[1]), 0);
  EXPECT_EQ(cache::GetAccountCount(), 0);
  EXPECT_EQ(config::GetAccountConfigService(ids[0]), nullptr);
  // Of the two, the kept account alone is offered for a return; the one removed with its data can
  // no longer be activated, as checked below.
  ASSERT_EQ(cache::GetCacheManager()->removed_accounts().size(), 1u);
  EXPECT_TRUE(Activate(ids[0]));
  EXPECT_EQ(config::GetAccountConfigService(ids[0])->GetString("SignatureInfo"), "set last");
  EXPECT_FALSE(Activate(ids[1]));
  // Applies to deactivated accounts only. The same call leaves state 1 untouched here and turns
  // state 2 into 0 after the next removal.
  AccountLifeSpan::DoRemoveDeactive(ids[0]);  // by somebody who has not heard that it is back
  EXPECT_EQ(StateOf(ids[0]), 1);

  EXPECT_TRUE(remove(ids[0], false));
  AccountLifeSpan::DoRemoveDeactive(ids[0]);
  EXPECT_EQ(StateOf(ids[0]), 0);
  EXPECT_TRUE(cache::GetCacheManager()->removed_accounts().empty());

  const entity::AccountMeta shared = StoreAccount("shared@example.com").meta;
  ASSERT_TRUE(Deactivate(shared.id));
  // Plays a second client that uses the same data folder. While it holds the lock, the row has to
  // vanish altogether (-1) instead of being set to 0.
  platform::FileLock other_client;
  ASSERT_EQ(other_client.TakeFolder(shared.data_path), platform::FileLock::kTaken);
  AccountLifeSpan::DoRemoveDeactive(shared.id);
  EXPECT_EQ(StateOf(shared.id), -1) << "its data would be deleted when the other client ends";
}

TEST_F(AccountLifeSpanTest, AnAccountWithoutLoginStaysAsItWas) {
  const int64_t id = StoreAccount("li@example.com").meta.id;
  // Without a server configuration there is nothing to log in with. The failed activation must
  // leave no trace: the state stays 2, the cache has no account and nobody is notified.
  OnDb([=] { return storage::GetAccountConfigProvider(id)->Remove("IMAPServerConfig"); });
  ASSERT_TRUE(Deactivate(id));
  EXPECT_FALSE(Activate(id));
  EXPECT_EQ(StateOf(id), 2);
  EXPECT_EQ(cache::GetAccount(id), nullptr);
  EXPECT_TRUE(added_.empty());
}

TEST_F(AccountLifeSpanTest, AFolderIsImportedOnce) {
  const entity::AccountInfo account = StoreAccount("li@example.com");
  // The account is still in the database, so the folder is recognised and the answer is 1 with its
  // address.
  EXPECT_EQ(Import(account.meta.data_path), std::pair(1, std::string("li@example.com")));
  EXPECT_EQ(Import(folder_ / "nothing").first, -1);

  // As if it came from another computer.
  OnDb([&] {
    // The storage is closed before the row goes, and the folder stays on disk. What remains is
    // data that no account refers to, so the same import now answers 0.
    MainStorage::GetInstance()->CloseAccountStorage(account.meta.id);
    return MainStorage::GetInstance()->account_meta_provider()->DeleteById(account.meta.id);
  });
  EXPECT_EQ(Import(account.meta.data_path), std::pair(0, std::string("li@example.com")));
  ASSERT_EQ(added_.size(), 1u);
  // Goes by the announced id, as the imported account need not have the id it had before.
  EXPECT_EQ(cache::GetAccountConfig(added_[0])->GetUserName(), "li@example.com");
}

TEST_F(AccountLifeSpanTest, AnImportWithoutLoginLeavesNoAccount) {
  const entity::AccountInfo account = StoreAccount("li@example.com");
  OnDb([&] {
    // Has to happen while the account's storage is still open; the closed folder is then imported
    // without its login.
    storage::GetAccountConfigProvider(account.meta.id)->Remove("IMAPServerConfig");
    MainStorage::GetInstance()->CloseAccountStorage(account.meta.id);
    return MainStorage::GetInstance()->account_meta_provider()->DeleteById(account.meta.id);
  });
  // The second round checks what the first left behind: a remaining account would make it answer 1
  // instead of -1. The folder itself must survive both failures.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Import(account.meta.data_path).first, -1);
  EXPECT_TRUE(OnDb([] {
    std::vector<entity::AccountMeta> accounts;
    return MainStorage::GetInstance()->account_meta_provider()->ReadAll(&accounts) && accounts.empty();
  }));
  EXPECT_TRUE(std::filesystem::exists(account.meta.data_path));
}

}  // namespace
}  // namespace qx
