// Portraits and advertising, with the services that know them.
#include <gmock/gmock.h>

#include "engine/application/store_config.h"
#include "engine/frame/flow_manager.h"
#include "engine/people/portrait_service.h"
#include "engine/people/promotion_filter.h"
#include "engine/people/promotion_sync.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/notify/delegates.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/sys_setting.h"
#include "platform/base/time.h"
#include "platform/sockets/network_monitor.h"
#include "platform/window/image.h"
#include "protocol/channel/session_manager.h"
#include "protocol/services/head_portrait.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr char kAnna[] = "anna@mail.example";

// Each Computer has a profile folder of its own below folder_, so what one learns from another has
// to travel through services_. The fixture's members outlive the Computers, which are locals of
// the tests.
class MakerServicesTest : public testing::Test {
 protected:
  // A run of the client on one of the user's computers.
  class Computer {
   public:
    // The name picks the profile. A name that was used before therefore means a restart with the
    // stored data, and a new name means a fresh installation.
    Computer(const MakerServicesTest& test, const std::string& name) : client((test.folder_ / name)) {
      shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
      // A profile that was used before already has its account. Adding it again would leave two.
      const std::vector<int64_t> known = cache::GetAccountIds();
      account = known.empty() ? client.AddAccount(MakeAccount()) : known.front();
    }
    // Runs before the client member is destroyed, so the mail thread is still there to take the
    // task.
    ~Computer() {
      shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    }
    // "ok", or the error.
    template <class... Arguments>
    std::string Sync(void (SyncPromotionFlowScheduler::*what)(std::type_identity_t<Arguments>..., DoneCallback),
                     Arguments... arguments) {
      // The same object is the callback and the thing waited for, so Sync returns after the
      // scheduler has reported. Callers name the argument types themselves, because the method
      // pointer takes no part in deducing them.
      const auto done = client.Expect<DoneCallback>();
      (FlowManager::GetInstance()->Get<SyncPromotionFlowScheduler>()->*what)(arguments..., done);
      const shared::ErrorPtr error = std::get<0>(done.Wait());
      return error ? shared::ToText(error) : "ok";
    }
    std::string SyncLists() { return Sync<int64_t>(&SyncPromotionFlowScheduler::SyncUserLists, account); }
    // Judges a mail made up on the spot from an account and a sender, so the answer rests on the
    // lists and the rule alone.
    bool IsAdvertising(const std::string& sender) const {
      auto mail = std::make_shared<entity::MailMeta>();
      mail->account_id = account;
      mail->Froms.mail = sender;
      return PromotionFilter::GetInstance()->CheckMail(mail);
    }

    test::Client client;
    int64_t account = 0;
  };

  // Both settings must stand before a Computer is made, as its constructor already starts the
  // session manager.
  MakerServicesTest() {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
  }

  static entity::AccountInfo MakeAccount() { return test::MakeWebmailAccount(kAnna, "anna"); }

  test::ChannelServices services_;
  const test::TemporaryFolder folder_;
};

TEST_F(MakerServicesTest, WhatTheUserSaysOfASenderHoldsOnAllOfHisComputers) {
  constexpr char kShop[] = "news@shop.example", kGreen[] = "letter@green.example", kBank[] = "info@offers.example";
  {
    Computer office(*this, "office");
    EXPECT_EQ(office.Sync<>(&SyncPromotionFlowScheduler::SyncRule), "ok");
    EXPECT_EQ(office.Sync<>(&SyncPromotionFlowScheduler::SyncSysList), "ok");
    // The starting point, before the user has said anything: shop and bank count as advertising
    // and green does not. By the end all three are the other way round.
    EXPECT_TRUE(office.IsAdvertising(kShop) && office.IsAdvertising(kBank));
    EXPECT_FALSE(office.IsAdvertising(kGreen));
    UnmarkPromotion(office.account, {kShop});
    EXPECT_EQ(office.SyncLists(), "ok");
  }
  {
    Computer home(*this, "home");
    int told = 0;
    notify::MailNotificationDelegate events;
    // Counts the announcements. The list that the office sent up must be told of once at home.
    events.OnPromotionListChanged = [&](int64_t) { ++told; };
    EXPECT_EQ(home.SyncLists(), "ok");
    EXPECT_EQ(told, 1);
    EXPECT_FALSE(home.IsAdvertising(kShop));
    MarkPromotion(home.account, {kGreen});  // and off it goes
  }
  {
    // The office runs again on its old profile and has not heard of the mark on green yet. Its own
    // change has to join that one and not replace it.
    Computer office(*this, "office");
    UnmarkPromotion(office.account, {kBank});
    EXPECT_EQ(office.SyncLists(), "ok");
  }
  // The home computer has yet to learn of bank and the office of green. Both must end with the
  // same lists, whichever of them spoke last.
  for (const char* name : {"home", "office"}) {
    Computer computer(*this, name);
    EXPECT_EQ(computer.SyncLists(), "ok");
    EXPECT_TRUE(computer.IsAdvertising(kGreen)) << name;
    EXPECT_FALSE(computer.IsAdvertising(kShop) || computer.IsAdvertising(kBank)) << name;
    // An empty flag means that nothing is left to send up.
    EXPECT_EQ(PromotionFilter::GetInstance()->GetUserUpSyncFlag(computer.account), "");
  }
  // A refusal changes nothing, and is tried again.
  Computer home(*this, "home");
  UnmarkPromotion(home.account, {kGreen});
  // Makes the service answer its next request with code 500.
  services_.Order(R"({"do":"next","service":139,"body":{"code":500}})");
  EXPECT_NE(home.SyncLists(), "ok");
  // The flag stays set, so the change is still known to be unsent. While it is, fetching the lists
  // alone must fail too; the full sync after it sends the change and succeeds.
  EXPECT_NE(PromotionFilter::GetInstance()->GetUserUpSyncFlag(home.account), "");
  EXPECT_NE(home.Sync<int64_t>(&SyncPromotionFlowScheduler::SyncUserDownlink, home.account), "ok");
  EXPECT_EQ(home.SyncLists(), "ok");
  EXPECT_FALSE(home.IsAdvertising(kGreen));
}

TEST_F(MakerServicesTest, AListOfManyMailsAsksForItsSendersTogether) {
  Computer computer(*this, "office");
  PortraitService* const service = PortraitService::GetInstance();
  // A multiset, so that an address asked for twice would show in the size.
  std::multiset<std::string> asked;
  int requests = 0;
  // Wraps the real query to count what goes through it. The capture copies the old function before
  // the new one takes its place, so the call inside does not run into itself.
  service->query_addresses = [&, query = service->query_addresses](const auto& addresses, auto callback) {
    ++requests;
    asked.insert(addresses.begin(), addresses.end());
    query(addresses, std::move(callback));
  };
  const auto image = platform::Image::Make(600, 300);
  const std::string picture = platform::EncodeImage(*image, platform::ImageType::kPng);
  // Gives a portrait to user7 and to nobody else. The upload must be finished before the list
  // asks, or the answer would have no picture for him.
  const auto upload = std::make_shared<xqp::HeadPortraitRequest>(2, R"([{"email":"user7@far.example"}])",
                                                                 platform::NowSeconds(), picture);
  upload->SetResponse(std::make_shared<xqp::HeadPortraitResponse>());
  bool uploaded = false;
  upload->Start([&](xqp::RequestStatus, const auto&) { uploaded = true; });
  ASSERT_TRUE(test::RunUntil([&] { return uploaded; }));

  // A thousand rows with 50 senders, each of them 20 times. The names begin with a capital, while
  // the announcements are looked up in small letters.
  const auto scroll = [] {
    for (int row = 0; row < 1000; ++row) {
      cache::GetPhotoCache()->RequestContactPhoto("User" + std::to_string(row % 50) + "@far.example");
    }
  };
  std::map<std::string, std::string> photos;
  notify::PhotoNotificationDelegate events;
  events.OnPhotoReady = [&](const std::string& address, const std::string& path) { photos[address] = path; };
  config::SysSettingConfigValue flags = config::GetSysSetting();
  flags.ShowMailPhoto = false;
  config::StoreSysSetting(flags);
  scroll();
  // With portraits switched off the wait has to run out without a request.
  EXPECT_FALSE(test::RunUntil([&] { return requests > 0; }, 500));
  flags.ShowMailPhoto = true;
  config::StoreSysSetting(flags);
  services_.Order(R"({"do":"clock","seconds":9000})");  // its clock counts
  scroll();
  // Each sender gets an announcement, also the 49 without a portrait, whose path is empty.
  ASSERT_TRUE(test::Becomes([&] { return photos.size(); }, 50));
  EXPECT_EQ(asked.size(), 50u);
  // Fifty addresses in five requests at most means ten or more to a request on average.
  EXPECT_LE(requests, 5);
  const platform::Animation photo = platform::DecodeImage(test::ReadText(photos["user7@far.example"]));
  ASSERT_EQ(photo.frames.size(), 1u);
  // The picture was 600 by 300. With the ratio of 2 to 1 kept, a sum of 300 means 200 by 100.
  EXPECT_EQ(photo.frames[0]->width() + photo.frames[0]->height(), 300);  // small enough for a list
  EXPECT_EQ(photos["user8@far.example"], "");
}

TEST_F(MakerServicesTest, AStartBringsWhatTheMakerHasChanged) {
  Computer computer(*this, "office");
  computer.client.StartBackgroundWorks();
  const auto* const filter = PromotionFilter::GetInstance();
  ASSERT_TRUE(test::RunUntil([&] {
    return filter->GetRuleSyncKey() == "1" && filter->GetSysListSyncKey() == "1" &&
           !config::GetAppString("SignatureTemplates").empty();
  }));
  EXPECT_TRUE(config::GetAppBool("RemoveWebmailAdTail"));
  const auto read = [] {
    return std::to_string(config::GetAppInt("SignatureMaxNum")) +
           (config::GetAppBool("RemoveWebmailAdTail") ? " " : "-") + config::GetAppString("SignatureTemplates") +
           (config::GetAppBool("EnableQuestionnaire") ? "+" : "-") + config::GetAppString("QuestionnaireUrl");
  };
  const std::string signatures = "store_key_signature_config", tail = "store_key_remove_webmail_ad_tail",
                    questions = "store_key_questionnaire_config";
  // The cases build on each other, each starting from what the one before has left. A failed load
  // changes nothing. In the third, maxNew becomes 6 but the templates stay, and values of the
  // wrong type, such as the text "true" or the number 1, are passed over. An empty questionnaire
  // object, however, clears both the switch and the URL.
  const std::tuple<bool, protocol::StoreValues, std::string> cases[] = {
      {true,
       {{signatures, shared::JsonRead(R"({"maxNew":5,"template":[1]})")},
        {tail, false},
        {questions, shared::JsonRead(R"({"enable":true,"url":"https://a"})")}},
       "5-[1]+https://a"},
      {false, {{tail, true}}, "5-[1]+https://a"},
      {true, {{signatures, shared::JsonRead(R"({"maxNew":6})")}, {tail, "true"}, {questions, 1}}, "6-[1]+https://a"},
      {true, {{signatures, shared::JsonRead(R"({"template":[]})")}, {tail, true}}, "6 []+https://a"},
      {true, {{questions, shared::JsonRead("{}")}}, "6 []-"},
  };
  for (const auto& [success, values, expected] : cases) {
    DidLoadStoreConfig(success, values);
    EXPECT_EQ(read(), expected);
  }
}

}  // namespace
}  // namespace qx
