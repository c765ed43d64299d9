#include "engine/accounts/setup_account_flow.h"

#include "engine/accounts/account_config_detect_flow.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "protocol/base/error_code.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class SetupAccountFlowTest : public testing::Test {
 protected:
  SetupAccountFlowTest() {
    server_.AddUser("anna@example.org", "secret");
    server_.Deliver("anna@example.org", "Work/Done", "Subject: x\r\n\r\nx\r\n");
    Restart();
  }
  void Restart() {
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }

  template <class Config>
  std::shared_ptr<const Config> MakeServer(uint16_t port, const std::string& password) {
    auto config = std::make_shared<Config>();
    config->host = "127.0.0.1";
    config->port = port;
    config->sslType = entity::ConnectionSecurity::Clear;
    config->user = "anna@example.org";
    config->pass = password;
    return config;
  }
  entity::AccountInfo MakeAccount(entity::AccountKind kind, const std::string& password = "secret") {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = kind;
    account.meta.email = account.meta.name = account.config.Email = "anna@example.org";
    if (kind == 2)
      account.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>(server_.imap_port(), password);
    if (kind == 3) account.config.POPServerConfig = MakeServer<entity::POPServerConfig>(server_.pop3_port(), password);
    return account;
  }
  std::pair<shared::ErrorPtr, int64_t> AddAccount(const entity::AccountInfo& account) {
    const auto set_up = client_->Expect<SetupAccountFlow::Callback>();
    std::make_shared<SetupAccountFlow>()->Start(account, set_up);
    const auto& [error, key] = set_up.Wait();
    EXPECT_EQ(key.kind, key.id ? account.meta.type : 0);
    return {error, key.id};
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
};

TEST_F(SetupAccountFlowTest, AnAddressAndAPasswordBringTheMailsHome) {
  client_->StartBackgroundWorks();
  ServerConfig servers;
  servers.imap_server = servers.smtp_server = "127.0.0.1";
  servers.imap_port = server_.imap_port();
  servers.imap_count = 1;
  AccountConfigDetectFlow detection;
  detection.SetAccount("anna@example.org", "secret", &servers);
  entity::AccountInfo found;
  detection.Start(false, [&](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
    EXPECT_FALSE(error) << shared::ToText(error);
    found = *account;
  });
  ASSERT_TRUE(test::RunUntil([&] { return found.meta.type != 0; }));
  found.meta.email = found.meta.name = found.config.Email = "anna@example.org";
  const int64_t account = AddAccount(found).second;
  EXPECT_TRUE(test::Becomes([&] { return client_->ReadStoredMails(account, "Work/Done").size(); }, 1));
}

TEST_F(SetupAccountFlowTest, ANewAccountIsThereWithItsFoldersAndStays) {
  std::vector<int64_t> added;
  {
    notify::AccountNotificationDelegate observer;
    observer.OnAccountAdded = [&](const entity::AccountMeta& meta) { added.push_back(meta.id); };
    const auto [error, account] = AddAccount(MakeAccount(entity::kImap));
    EXPECT_FALSE(error) << shared::ToText(error);
    EXPECT_EQ(added, std::vector{account});
    EXPECT_EQ(cache::GetMailboxById(account, "Work/Done").DisplayName, "Done");
    EXPECT_EQ(cache::GetAccountConfig(account)->WebMailSettings->localSignature, "#QX_DefaultSignature#");
  }
  Restart();
  ASSERT_TRUE(cache::GetAccount(added.front()));
  EXPECT_EQ(cache::GetMailboxById(added.front(), "Work/Done").DisplayName, "Done");
  EXPECT_EQ(cache::GetMailboxByType(added.front(), -10).Type, -10);
}

TEST_F(SetupAccountFlowTest, AKnownAddressBringsItsNewPassword) {
  const int64_t account = AddAccount(MakeAccount(entity::kImap)).second;
  server_.AddUser("anna@example.org", "new");
  EXPECT_EQ(mail::CodeOf(AddAccount(MakeAccount(entity::kImap, "wrong")).first), mail::ErrorCode::Authentication);
  EXPECT_EQ(cache::GetAccountConfig(account)->GetPassword(), "secret");
  int verified = 0;
  notify::AccountNotificationDelegate observer;
  observer.OnAccountVerified = [&](const entity::AccountMeta&) { ++verified; };
  const auto [error, known] = AddAccount(MakeAccount(entity::kImap, "new"));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(known, account);
  EXPECT_EQ(verified, 1);
  EXPECT_EQ(cache::GetAccountCount(), 1);
  EXPECT_EQ(cache::GetAccountConfig(account)->GetPassword(), "new");
}

// The provider has moved the mails elsewhere, and now wants a token.
TEST_F(SetupAccountFlowTest, AKnownAddressBringsItsNewServerAndWayToLogIn) {
  const int64_t account = AddAccount(MakeAccount(entity::kImap)).second;
  test::Dovecot second;
  second.AddUser("anna@example.org", "secret");
  server_.Kill();
  entity::AccountInfo moved = MakeAccount(entity::kImap);
  moved.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>(second.imap_port(), "secret");
  auto sending = std::make_shared<entity::SMTPServerConfig>();
  sending->host = "127.0.0.1";
  sending->port = 26;
  sending->user = "anna@example.org";
  sending->verifyMethod = 1;
  sending->refreshToken = "token";
  moved.config.SMTPServerConfig = sending;
  EXPECT_EQ(AddAccount(moved).second, account);
  for (const bool restarted : {false, true}) {
    if (restarted) Restart();
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    EXPECT_EQ(config->IMAPServerConfig->port, second.imap_port());
    ASSERT_TRUE(config->SMTPServerConfig);
    EXPECT_EQ(config->SMTPServerConfig->port, 26);
    EXPECT_EQ(config->SMTPServerConfig->verifyMethod, 1);
    EXPECT_EQ(config->SMTPServerConfig->refreshToken, "token");
  }
}

TEST_F(SetupAccountFlowTest, WhatCannotBeStoredLeavesNothing) {
  entity::AccountInfo account = MakeAccount(entity::kPop);
  auto server = std::make_shared<entity::POPServerConfig>(*account.config.POPServerConfig);
  server->user.clear();
  account.config.POPServerConfig = server;
  EXPECT_TRUE(AddAccount(account).first);
  EXPECT_TRUE(AddAccount(MakeAccount(entity::kActiveSync)).first);
  EXPECT_EQ(cache::GetAccountCount(), 0);
  EXPECT_TRUE(
      client_->OnDb([] { return storage::MainStorage::GetInstance()->GetInitializedAccountStorages().empty(); }));

  const auto [error, added] = AddAccount(MakeAccount(entity::kPop));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(cache::GetMailboxByType(added, 1).Id, "1");
}

}  // namespace
}  // namespace qx
