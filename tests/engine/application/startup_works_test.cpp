/*
 * Checks what StartBackgroundWorks sets going, and what a new client finds left over from the one
 * before. Fakes of the cloud, calendar and update services write their calls into story_, so a
 * single string shows who was called and in which order, and GetTokens adds the tokens held at
 * that moment. The last test carries stored migration contexts into StartupState by restarting the
 * client on the same profile.
 */
#include "engine/application/startup_state.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/notify/delegates.h"
#include "model/settings/services.h"
#include "platform/base/time.h"
#include "protocol/cloud/token_registry.h"
#include "shared/version.h"
#include "storage/app/app_config_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/fake_services.h"

namespace qx {
namespace {

// "tavik,qun,own,common,"
std::string GetTokens() {
  // A service without a token leaves just its comma. Ids other than 0 and 1 cannot simply be added
  // to the list: for 2 and -1 the registry returns null, which would be dereferenced below.
  protocol::TokenRegistry* const registry = protocol::TokenRegistry::GetInstance();
  std::string tokens;
  for (const protocol::CloudCommandService* service :
       {registry->GetTavikService(), registry->GetQunService(), registry->GetProvider(0), registry->GetProvider(1)}) {
    tokens += service->GetContext()->token + ",";
  }
  return tokens;
}

class StartupWorksTest : public testing::Test {
 protected:
  // The hook writes into the fixture itself, so it must not be called once the test object is
  // gone.
  std::function<void()> Record(const std::string& name) {
    return [this, name] { story_ += name + " "; };
  }

  const std::string common_token_ = "COMMON_TOKEN_e8d61c04-5b3f-4e97-9c1a-0f6b5d2e7a49";
  const test::TemporaryFolder profile_;
  std::string story_;
};

TEST_F(StartupWorksTest, EveryOwnerIsCalledInItsTurn) {
  test::Client client(profile_.path());
  // With the binding and the token in place before the works begin, the first three services carry
  // mine by the time of the login. The fourth keeps the common token.
  cache::GetAppCloudCache()->SetBinding(1, {"13800000000"});
  cache::GetAppCloudCache()->SetCloudToken("mine");
  const test::FakeServices services = test::FakeServices::Install();
  const auto record = [&](const std::string& what) { story_ += what + " "; };
  services.cloud->sync_settings = Record("settings");
  services.cloud->after_login = [&] { story_ += GetTokens() + " "; };
  services.calendars->other = record;
  services.calendars->sync = [&](int64_t account) { story_ += "calendars" + std::to_string(account) + " "; };
  services.updater->schedule = Record("update");
  const int64_t begin = platform::TicksMs();
  client.StartBackgroundWorks();
  // The exchange empties the story, so the next comparison sees only what comes later. In
  // calendars-1 the account is -1.
  EXPECT_EQ(std::exchange(story_, ""), "mine,mine,mine," + common_token_ + ", update calendars-1 ");
  EXPECT_TRUE(test::RunUntil([&] { return !story_.empty(); }, 60000));
  // Alerts and reminders come some five seconds after the start. The bound is a little lower, for
  // a timer measured by another clock.
  EXPECT_GE(platform::TicksMs() - begin, 4900);
  EXPECT_TRUE(cache::GetSignatureCache()->IsReady());
  EXPECT_TRUE(cache::GetMailTemplateCache(0)->IsReady() && cache::GetMailTemplateCache(1)->IsReady());
  EXPECT_EQ(std::exchange(story_, ""), "alerts reminders ");

  notify::CloudNotificationDelegate observer;
  observer.OnRelatedEmailsRemoved = [&](const std::vector<std::string>& emails) { story_ += emails.at(0) + " "; };
  // Calls the handlers as the service would: removed addresses are passed on to the observer, and
  // both kinds of changed settings lead to a new sync_settings.
  services.cloud->handlers.deleted_emails({"li@example.com"});
  services.cloud->handlers.global_settings({});
  services.cloud->handlers.account_settings({});
  EXPECT_EQ(story_, "li@example.com settings settings ");
}

TEST_F(StartupWorksTest, WithoutACloudAccountThereIsOnlyTheCommonToken) {
  test::Client client(profile_.path());
  // No binding is set here, so a story that stays empty proves that there was no login, while the
  // common token is in place all the same.
  test::FakeServices::Install().cloud->after_login = Record("login");
  client.StartBackgroundWorks();
  EXPECT_EQ(story_, "");
  EXPECT_EQ(GetTokens(), ",,," + common_token_ + ",");
  protocol::TokenRegistry* const registry = protocol::TokenRegistry::GetInstance();
  const cloud::CloudContext* const context = registry->GetProvider(1)->GetContext();
  EXPECT_EQ(context->device_id, shared::ClientId::GetInstance()->Get());
  EXPECT_EQ(context->version_number + " " + context->app_id, "10020030004 10");
  EXPECT_FALSE(registry->GetProvider(2) || registry->GetProvider(-1));
}

TEST_F(StartupWorksTest, AnImportThatHasNotFinishedIsPending) {
  // Type 10 counts as finished unless losses are listed with it, and type 8 is still pending. An
  // empty appPath or a text that cannot be parsed counts as no import.
  const std::pair<const char*, bool> cases[] = {
      {R"({"appPath":"/old","currentMigrationType":8})", true},
      {R"({"appPath":"/old","currentMigrationType":10})", false},
      {R"({"appPath":"/old","currentMigrationType":10,"losses":[{"name":"not shown yet"}]})", true},
      {R"({"appPath":"","currentMigrationType":0})", false},
      {"broken", false},
  };
  auto client = std::make_unique<test::Client>(profile_.path());
  EXPECT_FALSE(StartupState::GetInstance()->migration_pending);
  for (const auto& stored : cases) {
    EXPECT_TRUE(client->OnDb([&] { return storage::GetAppConfigProvider()->SetMigrationContext(stored.first); }));
    // The old client must be gone before another opens the same profile; a plain assignment would
    // build the new one first. The restart is needed because the pending state is worked out when
    // a client starts.
    client.reset();
    client = std::make_unique<test::Client>(profile_.path());
    EXPECT_EQ(StartupState::GetInstance()->migration_pending, stored.second) << stored.first;
  }
}

}  // namespace
}  // namespace qx
