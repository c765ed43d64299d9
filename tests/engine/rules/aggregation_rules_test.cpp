/*
 * Adds aggregation rules through one client, closes it, and opens a second one on the same profile
 * folder to see what was stored. The first half counts how often the observer and the cloud
 * settings sync are called; the second reads the rules back, checks that the stored cloud state
 * still asks for an upload, then looks up and removes a rule by its key.
 */
#include "engine/rules/aggregation_rules.h"
#include "tests/engine_harness/fake_services.h"

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_sync_state.h"
#include "model/notify/delegates.h"
#include "model/settings/services.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

TEST(AggregationRules, AreThereAfterARestart) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser("anna@example.org", "secret");
  int64_t account = 0;
  {
    test::Client client(profile.path());
    account = client.AddPOPAccount(server, "anna@example.org", "secret");
    notify::MailNotificationDelegate observer;
    int told = 0, syncs = 0;
    test::FakeServices::Install().cloud->sync_settings = [&] { ++syncs; };
    observer.OnMailManageRulesChanged = [&](int64_t) { ++told; };
    AddSenderAggregationRule(account, "li@example.org");
    AddSubjectAggregationRule(account, "Report");
    // Neither an empty subject nor an account that does not exist may notify or sync, so four
    // calls leave both counters at 2.
    AddSubjectAggregationRule(account, "");
    AddSubjectAggregationRule(account + 1, "of nobody");
    EXPECT_EQ(told, 2);
    EXPECT_EQ(syncs, 2);
  }
  test::Client client(profile.path());
  const std::vector<MailManageRule> rules = cache::GetMailManageRulesCache(account)->GetRules();
  ASSERT_EQ(rules.size(), 2u);
  const shared::Json cloud = shared::JsonRead(cache::GetAccountConfig(account)->CloudSyncData);
  ASSERT_TRUE(cloud.Find("MailManageRules"));
  cache::CloudSyncState state;
  state.Read(*cloud.Find("MailManageRules"));
  EXPECT_TRUE(state.MustUpload());
  EXPECT_EQ(GetMailManageRule(account, rules[0].key).Value, rules[0].Value);
  // A key that no rule has yields a rule of Type 0.
  EXPECT_EQ(GetMailManageRule(account, "").Type, 0);
  RemoveAggregationRule(account, rules[0].key);
  EXPECT_EQ(cache::GetMailManageRulesCache(account)->Count(), 1);
}

}  // namespace
}  // namespace qx
