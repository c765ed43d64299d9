#include "platform/base/time.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "protocol/push/push_service.h"
#include "protocol/rorav/core.h"
#include "tests/peers/proxy_server.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

namespace xqp {
namespace {

constexpr char kAnna[] = "anna@mail.example", kBen[] = "ben@mail.example";

class PushTest : public test::ServicesTest {
 protected:
  PushTest() {
    bool started = false;
    shared::PostTaskAndReply(
        shared::QX_MAIL, [] { service().Startup("device"); }, [&] { started = true; });
    EXPECT_TRUE(test::RunUntil([&] { return started; }));
    service().RegisterClassifier(std::make_unique<PushMessageClassifierForEmail>(
        [this](const std::vector<std::string>& uids) { told_.insert(told_.end(), uids.begin(), uids.end()); }));
  }
  ~PushTest() override {
    shared::PostTaskToMail([] { service().Shutdown(); });
  }

  void Subscribe(int64_t account, const char* user, const char* password) {
    bool logged_in = false;
    rorav::Core::GetInstance()->Login(account, user, password, [&](const auto&, const auto&) { logged_in = true; });
    EXPECT_TRUE(test::RunUntil([&] { return logged_in; }));
    const int before = CountBinds();
    service().Subscribe(SubscribeType::kEmail, account);
    EXPECT_TRUE(WaitForBinds(before + 1));
  }
  int CountBinds() { return services_.Count(R"("kind":"answer","service":3,"status":200)"); }
  testing::AssertionResult WaitForBinds(int count) {
    return test::Becomes([&] { return CountBinds(); }, testing::Ge(count));
  }
  void SendMail(const char* user) { services_.Order(R"({"do":"mail","user":")" + std::string(user) + "\"}"); }
  // Once for each of them, and of nobody else.
  bool IsTold(const std::vector<std::string>& users) {
    return test::RunUntil([&] { return told_.size() >= users.size(); }) && std::exchange(told_, {}) == users;
  }
  bool HearsOfMail(const char* user) {
    SendMail(user);
    return IsTold({user});
  }
  static PushServiceHolder& service() { return *PushServiceHolder::GetInstance(); }

  std::vector<std::string> told_;
};

TEST_F(PushTest, NewMailIsToldAtOnceAndThatOfABreakAfterwards) {
  Subscribe(1, kAnna, "anna");
  Subscribe(2, kBen, "ben");
  EXPECT_TRUE(HearsOfMail(kBen));
  EXPECT_TRUE(HearsOfMail(kAnna));

  // Half of a push has come when the line breaks: the next is whole again. What else has come, nobody knows.
  services_.Order(R"({"do":"next","service":3,"name":"push","chunk":20,"cut":70})");
  SendMail(kAnna);
  EXPECT_TRUE(IsTold({kAnna, kBen}));
  EXPECT_TRUE(HearsOfMail(kAnna));

  const int binds = CountBinds();
  rorav::Core::GetInstance()->Logout(1);  // as when the account is removed
  service().Unsubscribe(SubscribeType::kEmail, 1);
  EXPECT_TRUE(WaitForBinds(binds + 2));
  SendMail(kAnna);
  EXPECT_TRUE(HearsOfMail(kBen));
}

TEST_F(PushTest, WhatTheCloudToldWhileTheLineWasBrokenIsAskedForAfterwards) {
  int changes = 0;
  service().RegisterClassifier(std::make_unique<PushMessageClassifierForQXCloud>(
      PushMessageClassifierForQXCloud::Callbacks{.global_settings = [&](const auto&) { ++changes; }}));
  Subscribe(1, kAnna, "anna");
  EXPECT_TRUE(HearsOfMail(kAnna));
  EXPECT_EQ(changes, 0);
  services_.Order(R"({"do":"close_lines"})");
  EXPECT_TRUE(test::Becomes([&] { return changes; }, testing::Ge(1)));
}

TEST_F(PushTest, AfterAnHourOfSleepMailIsToldOnce) {
  Subscribe(1, kAnna, "anna");
  const int binds = CountBinds();
  platform::SetClockForTests(platform::NowMs() + int64_t{3600} * 1000);
  services_.Order(R"({"do":"close_lines"})");
  EXPECT_TRUE(IsTold({kAnna}));
  EXPECT_TRUE(HearsOfMail(kAnna));
  EXPECT_TRUE(HearsOfMail(kAnna));
  EXPECT_EQ(CountBinds(), binds + 1);
  platform::SetClockForTests({});
}

TEST_F(PushTest, AServerThatForgotThisClientLearnsOfItAgain) {
  Subscribe(1, kAnna, "anna");
  services_.Order(R"({"do":"close_lines"})");  // first: a heartbeat on its way would be refused, too
  services_.Order(R"({"do":"forget_push"})");
  EXPECT_TRUE(WaitForBinds(3));  // the first of these is refused
  EXPECT_TRUE(IsTold({kAnna}));
  EXPECT_TRUE(HearsOfMail(kAnna));
}

TEST_F(PushTest, ASubscriptionThatEndsWhileTheServerIsAwayIsEndedLater) {
  Subscribe(1, kAnna, "anna");
  Subscribe(2, kBen, "ben");
  const int binds = CountBinds();
  services_.Order(R"({"do":"next","service":0,"status":496,"times":12})");
  services_.Order(R"({"do":"close_lines"})");
  service().Unsubscribe(SubscribeType::kEmail, 1);
  EXPECT_TRUE(WaitForBinds(binds + 2));
  EXPECT_TRUE(IsTold({kBen}));
  SendMail(kAnna);
  EXPECT_TRUE(HearsOfMail(kBen));
}

TEST_F(PushTest, AnotherNetworkOrProxyGetsALineOfItsOwnAndTheOldOneEnds) {
  const auto all_closed = [this](int lines) {
    return test::RunUntil([&] {
      int closed = 0;
      for (int line = 1; line <= lines; ++line) {
        closed += services_.Count(R"("kind":"close","line":)" + std::to_string(line));
      }
      return closed == lines;
    });
  };
  Subscribe(1, kAnna, "anna");

  int opened = services_.Count(R"("kind":"open")");
  platform::NetworkObservers().Notify(
      [](auto& observer) { observer.OnNetworkChanged(platform::ConnectionType::kWifi); });
  EXPECT_TRUE(IsTold({kAnna}));
  EXPECT_TRUE(all_closed(opened));
  EXPECT_TRUE(HearsOfMail(kAnna));

  opened = services_.Count(R"("kind":"open")");
  test::ProxyServer server(test::ProxyServer::kSocks5, "", "");
  const proxy::CustomProxy proxy = {.type = proxy::CustomProxy::kSocks5, .server = "127.0.0.1", .port = server.port()};
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(proxy), true);
  EXPECT_TRUE(IsTold({kAnna}));
  EXPECT_TRUE(all_closed(opened));
  EXPECT_TRUE(HearsOfMail(kAnna));
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(PushTest, ARefusedPasswordIsNotTriedAgainAndAgainWhileOthersAreBound) {
  bool refused = false;
  rorav::Core::GetInstance()->Login(1, kAnna, "wrong", [&](const auto&, const auto& error) { refused = !!error; });
  EXPECT_TRUE(test::RunUntil([&] { return refused; }));
  service().Subscribe(SubscribeType::kEmail, 1);
  service().Subscribe(SubscribeType::kCloud, -1);
  EXPECT_TRUE(WaitForBinds(1));
  const int64_t end = platform::TicksMs() + 4000;
  EXPECT_TRUE(test::RunUntil([&] { return platform::TicksMs() > end; }));
  EXPECT_LE(services_.Count(R"("kind":"request","service":4)"), 7);
}

TEST(PushBindRequestTest, SaysWhoWantsToHearWhat) {
  PushBindParam param;
  param.device_type = "Windows";
  EXPECT_EQ(BuildDeviceTokenRequest(param), R"({"deviceType":"Windows"})");
  param.device_token = "d";
  param.token = "p";
  param.bind = {{SubscribeType::kEmail, "u", "a", "t"}, {SubscribeType::kCloud, "", "", ""}};
  param.unbind = {{SubscribeType::kEmail, "v", "b", ""}};
  EXPECT_EQ(BuildDeviceTokenRequest(param),
            R"({"bind":[{"auth":{"aid":"a","token":"t","uid":"u"},"authType":2,"subscribeType":"email","uid":"u"},)"
            R"({"subscribeType":"quorvanecloud","uid":"9#tkv-guestmode"}],"deviceToken":"d","deviceType":"Windows",)"
            R"("token":"p","unbind":[{"aid":"b","subscribeType":"email","uid":"v"}]})");
}

TEST(PushMessageTest, TakesWhatItKnows) {
  const auto messages = ParsePushMessages(
      R"([{"msg_type":"email","uid":"u"},{"msg_type":"news","uid":"u"},{"msg_type":"email"},7,)"
      R"({"msg_type":"quorvanecloud","payload":{"body":"{\"action\":{\"delEmails\":{\"emails\":[\"a\",1,\"b\"]},)"
      R"(\"setSettings\":{\"global\":[\"g\"],\"account\":[]},\"other\":{}}}"}},)"
      R"({"msg_type":"quorvanecloud","payload":{"body":"{\"action\":{}}"}}])");
  ASSERT_EQ(messages.size(), 2);
  EXPECT_EQ(std::get<PushUidMessage>(messages[0]).uids, std::vector<std::string>{"u"});
  const auto& actions = std::get<PushCloudMessage>(messages[1]).actions;
  ASSERT_EQ(actions.size(), 2);
  EXPECT_EQ(std::get<DeleteEmailsAction>(actions[0]).emails, (std::vector<std::string>{"a", "b"}));
  EXPECT_EQ(std::get<SetSettingsAction>(actions[1]).global, std::vector<std::string>{"g"});
}

}  // namespace
}  // namespace xqp
