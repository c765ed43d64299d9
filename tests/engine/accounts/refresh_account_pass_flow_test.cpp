/*
 * Runs RefreshAccountPassFlow on an account with an IMAP and an SMTP server and checks that one
 * new password or token reaches both. The refresh helper hands over a config with only the IMAP
 * server in it; expect_secrets then compares the cached config and the stored one with the same
 * text. Successful runs also announce the account as verified and set Authentication.
 */
#include "engine/accounts/refresh_account_pass_flow.h"

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "storage/account/account_config_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

template <class Config>
std::shared_ptr<const Config> MakeServer() {
  auto server = std::make_shared<Config>();
  server->user = "anna";
  server->pass = "old";
  server->refreshToken = "old token";
  return server;
}

// The last word is "password" or "token" when both servers log in the same way, and "both" when
// they differ, so a half-done update shows up.
std::string Secrets(const entity::AccountConfig& config) {
  const auto& imap = *config.IMAPServerConfig;
  const auto& smtp = *config.SMTPServerConfig;
  const char* const method = imap.verifyMethod != smtp.verifyMethod ? "both" : imap.verifyMethod ? "token" : "password";
  return imap.pass + ", " + imap.refreshToken + ", " + smtp.pass + ", " + smtp.refreshToken + ": " + method;
}

TEST(RefreshAccountPassFlowTest, BothServersGetTheNewSecret) {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  entity::AccountInfo info;
  info.meta.type = info.config.Type = entity::kImap;
  info.meta.email = info.config.Email = "anna@example.org";
  info.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>();
  info.config.SMTPServerConfig = MakeServer<entity::SMTPServerConfig>();
  info.config.Authentication = false;
  const int64_t account = client.AddAccount(info);
  int verified = 0;
  notify::AccountNotificationDelegate observer;
  // Adds 1 only for this account, as the comparison yields 0 for another id.
  observer.OnAccountVerified = [&](const entity::AccountMeta& meta) { verified += meta.id == account; };

  const auto refresh = [&](int64_t id, const std::string& value, bool is_token) {
    // Works on a copy, since the cached config is shared and must not change before the flow runs.
    auto server = std::make_shared<entity::IMAPServerConfig>(*cache::GetAccountConfig(account)->IMAPServerConfig);
    (is_token ? server->refreshToken : server->pass) = value;
    server->verifyMethod = is_token;
    entity::AccountConfig config;
    config.IMAPServerConfig = server;
    RefreshAccountPassFlow flow;
    const auto refreshed = client.Expect<std::function<void(bool)>>();
    flow.Run(id, config, refreshed);
    // Waiting here keeps the local flow alive until it has reported.
    return std::get<0>(refreshed.Wait());
  };
  const auto expect_secrets = [&](const std::string& secrets) {
    EXPECT_EQ(Secrets(*cache::GetAccountConfig(account)), secrets);
    EXPECT_EQ(client.OnDb([&] {
      entity::AccountConfig stored;
      EXPECT_TRUE(storage::GetAccountConfigProvider(account)->LoadAccountConfig(&stored));
      return Secrets(stored);
    }),
              secrets);
  };
  EXPECT_TRUE(refresh(account, "new", false));
  expect_secrets("new, old token, new, old token: password");
  EXPECT_TRUE(cache::GetAccountConfig(account)->Authentication);
  EXPECT_TRUE(refresh(account, "new token", true));
  // The password "new" stays beside the token; only the way to log in changes.
  expect_secrets("new, new token, new, new token: token");
  EXPECT_EQ(verified, 2);
  // An id without an account must fail and leave the count of verifications at 2.
  EXPECT_FALSE(refresh(account + 1, "new", false));
  EXPECT_EQ(verified, 2);
}

}  // namespace
}  // namespace qx
