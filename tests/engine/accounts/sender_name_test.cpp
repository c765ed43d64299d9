/*
 * Saves sender names through SaveSenderName and checks that an address keeps a single entry, that
 * other settings survive, and that cache and storage agree. A hook in place of the webmail sync
 * records what the cache holds at the moment the sync is asked for.
 */
#include "engine/accounts/sender_name.h"

#include "engine/downlink/sync_downlink_flow.h"
#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "storage/account/account_config_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

// An asterisk after the address marks an entry whose modified flag is set.
std::string Names(const std::shared_ptr<const entity::WebMailSettings>& settings) {
  std::string text;
  for (const entity::SenderEntry& sender : settings->senders) {
    text += sender.address.Format() + (sender.modified ? "* " : " ");
  }
  return text;
}

TEST(SenderNameTest, EachAddressHasOneNameAndTheOtherSettingsStay) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  test::Client client(profile.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  const auto save = [&](int64_t id, const std::string& name, const std::string& address) {
    const auto saved = client.Expect<std::function<void(bool)>>();
    SaveSenderName(id, name, address, saved);
    return std::get<0>(saved.Wait());
  };
  EXPECT_TRUE(save(account, "Anna", "anna@example.org"));
  // Written straight to storage, behind the cache, so a later save that wrote back only its cached
  // copy would lose this value.
  EXPECT_TRUE(client.OnDb([&] {
    entity::WebMailSettings changed;
    changed.defaultAddress = "set meanwhile";
    return storage::GetAccountConfigProvider(account)->SetWebMailSettings(
        std::make_shared<const entity::WebMailSettings>(changed));
  }));
  EXPECT_TRUE(save(account, "Info", "info@example.org"));
  std::string synced;
  SyncDownlinkHooks::GetInstance()->sync_webmail_settings = [&](int64_t id, DoneCallback done) {
    synced = Names(cache::GetAccountConfig(id)->WebMailSettings);
    done(nullptr);
  };
  EXPECT_TRUE(save(account, "  Anna B  ", "Anna@example.org"));

  const std::string names = "Anna B <anna@example.org>* Info <info@example.org>* ";
  EXPECT_EQ(Names(cache::GetAccountConfig(account)->WebMailSettings), names);
  // The new name must be in the cache before the sync starts.
  EXPECT_EQ(synced, names);
  std::shared_ptr<const entity::WebMailSettings> stored;
  EXPECT_TRUE(client.OnDb([&] { return storage::GetAccountConfigProvider(account)->GetWebMailSettings(&stored); }));
  EXPECT_EQ(Names(stored), names);
  EXPECT_EQ(stored->defaultAddress, "set meanwhile");
  EXPECT_FALSE(save(account + 1, "Nobody", "nobody@example.org"));
}

}  // namespace
}  // namespace qx
