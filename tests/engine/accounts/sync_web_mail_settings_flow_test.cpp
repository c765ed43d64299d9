/*
 * Syncs the settings of a webmail account with a test server and checks both directions: the
 * server's settings arrive in the cache, and sender names changed locally are pushed. The tests
 * read the cached settings through Get() and count the requests that services_ recorded. The
 * signature test also runs SignatureSyncer before and after the settings are there.
 */
#include "engine/accounts/sync_web_mail_settings_flow.h"

#include "engine/accounts/sender_name.h"
#include "engine/cloud/signature_syncer.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "entity/signature.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "tests/engine/webmail/webmail_test.h"

namespace qx {
namespace {

class SyncWebMailSettingsTest : public WebmailServerTest {
 protected:
  // Starts two syncs before waiting for either. Both callbacks must report no error, and the first
  // test expects a single getUserInfo request for the pair.
  void Sync() {
    const auto first = client_.Expect<DoneCallback>(), second = client_.Expect<DoneCallback>();
    auto* const flows = FlowManager::GetInstance()->Get<SyncWebMailSettingsFlowScheduler>();
    flows->Sync(account_, first);
    flows->Sync(account_, second);
    EXPECT_FALSE(std::get<0>(first.Wait()));
    EXPECT_FALSE(std::get<0>(second.Wait()));
  }
  // The closing quote is part of the pattern, so a longer name with the same beginning is not
  // counted.
  int CountRequests(const std::string& name) { return services_.Count(R"("kind":"request","name":")" + name + "\""); }
  std::shared_ptr<const entity::WebMailSettings> Get() const {
    return cache::GetAccountConfig(account_)->WebMailSettings;
  }
};

TEST_F(SyncWebMailSettingsTest, TheServersSettingsComeHomeAndChangedNamesGoThere) {
  Sync();
  EXPECT_EQ(CountRequests("xqpm:getUserInfo"), 1);
  ASSERT_TRUE(Get());
  EXPECT_FALSE(Get()->firstTimeSync);
  EXPECT_EQ(Get()->defaultAddress, kAnna);
  ASSERT_FALSE(Get()->senders.empty());
  EXPECT_EQ(Get()->signature.size(), 1);
  EXPECT_NE(Get()->localSignature, "");

  const auto saved = client_.Expect<std::function<void(bool)>>();
  SaveSenderName(account_, "Anna B.", kAnna, saved);
  // Neither the missing callback nor an address foreign to this account may cause trouble; no
  // modified mark may stay behind either, or the wait below would fail.
  SaveSenderName(account_, "Stranger", "unknown@mail.example", {});
  EXPECT_TRUE(std::get<0>(saved.Wait()));
  Sync();
  const auto is_marked = [&] { return std::ranges::any_of(Get()->senders, &entity::SenderEntry::modified); };
  // The push may still be under way when the sync has called back, so the marks are awaited.
  EXPECT_TRUE(test::RunUntil([&] { return !is_marked(); }));
  const int pushed = CountRequests("xqpm:setSenderName");
  EXPECT_GT(services_.Count(R"("kind":"request","name":"xqpm:setSenderName","body":{"type":"true_name"})"), 0);
  Sync();  // the server tells the new name itself, and nothing goes there again
  EXPECT_EQ(CountRequests("xqpm:setSenderName"), pushed);
  const auto own = std::ranges::find(Get()->senders, kAnna, [](const auto& sender) { return sender.address.mail; });
  ASSERT_NE(own, Get()->senders.end());
  EXPECT_EQ(own->address.name, "Anna B.");
}

TEST_F(SyncWebMailSettingsTest, TheSignatureOnTheServerIsUsedInTheFirstRunToo) {
  cache::GetSignatureCache()->SetReady();
  SignatureSyncer::SyncOnce();  // the first listing is there before the settings
  // The webmail settings have not arrived yet, so this first run cannot choose the server's
  // signature.
  EXPECT_EQ(cache::GetAccountConfig(account_)->SignatureInfo, "");
  Sync();
  SignatureSyncer::SyncOnce();
  // The second run makes the choice: the stored value is the webmail prefix followed by the
  // address.
  EXPECT_EQ(cache::GetAccountConfig(account_)->SignatureInfo, std::string(entity::SignatureData::kFromWebmail) + kAnna);
}

}  // namespace
}  // namespace qx
