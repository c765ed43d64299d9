/*
 * Checks when a lost network is announced and how a proxy is tried out. The proxy tests run a real
 * SOCKS5 server in front of a target; Use() sets the proxy, Check() starts a trial and
 * WaitForOutcome() returns what was told. The caller's result is written as a number and the
 * observers' as a word into one string, so the order of the two can be seen.
 */
#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/time.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/service_settings.h"
#include "tests/peers/proxy_server.h"
#include "tests/ui/network/network_test_support.h"
#include "tests/ui/support/window_test.h"
#include "ui/network/proxy_check.h"

namespace test {
namespace {

using ui::ProxyValidity;
using NetworkStatusTest = WindowTest;

TEST_F(NetworkStatusTest, OnlyALossThatLastsIsToldAndTheReturnAtOnce) {
  SetNetwork(true);
  std::string told;
  ui::NetworkStatusDelegate delegate;
  delegate.network_status_changed = [&](bool offline) { told += offline ? "off " : "on "; };

  // A loss that is over at once must not be heard of at all.
  SetNetwork(false);
  SetNetwork(true);
  EXPECT_EQ(told, "");
  // Taken before the loss, so the measured time can't come out too short. The limit is three
  // seconds less a little slack for the clock.
  const int64_t lost_at = platform::TicksMs();
  SetNetwork(false);
  ASSERT_TRUE(RunUntil([&] { return !told.empty(); }));
  EXPECT_GE(platform::TicksMs() - lost_at, 2990);
  EXPECT_EQ(ui::NetworkStatusManager::GetInstance()->GetConnectionState(), ui::NetworkStatusManager::kOffline);
  SetNetwork(true);
  EXPECT_EQ(told, "off on ");
}

class ProxyCheckTest : public WindowTest {
 protected:
  // The target is named by a host and not by an address, so that the name is seen to reach the
  // proxy as it is. The servers are members and already have their ports here.
  ProxyCheckTest() {
    const std::string host = "webmail.example:" + std::to_string(target_.port());
    shared::SetServiceSettings(shared::Json::Object{{"proxy_test", host}});
    observer_.OnProxyConnected = [this] { told_ += "connected"; };
    observer_.OnProxyDisconnected = [this] { told_ += "disconnected"; };
  }
  // The settings outlive the fixture, so the test host is taken out again for the tests that
  // follow.
  ~ProxyCheckTest() override { shared::SetServiceSettings({}); }
  void Use(const std::string& password) {
    const proxy::CustomProxy settings = {proxy::CustomProxy::kSocks5, "127.0.0.1", proxy_.port(), "anna", password};
    proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(settings), true);
  }
  void Check() {
    told_.clear();
    ui::CheckProxyValidity([this](ProxyValidity validity) { told_ += std::to_string(static_cast<int>(validity)); });
  }
  // Returns as soon as anything is told. Caller and observers must therefore be told in the same
  // go, or the string would end after the number.
  std::string WaitForOutcome() {
    RunUntil([this] { return !told_.empty(); });
    return told_;
  }

  Server target_{[](Peer& peer) { peer.Read(); }};
  ProxyServer proxy_{ProxyServer::kSocks5, "anna", "secret"};
  notify::ProxyNotificationDelegate observer_;
  std::string told_;
};

TEST_F(ProxyCheckTest, TellsTheCallerAndThenTheObservers) {
  Check();
  // With no proxy set the answer comes within the call and the observers hear nothing.
  EXPECT_EQ(told_, "0");
  Use("secret");
  Check();
  EXPECT_EQ(WaitForOutcome(), "1connected");
  EXPECT_EQ(proxy_.targets(), std::vector{"webmail.example:" + std::to_string(target_.port())});
  Use("wrong");
  Check();
  EXPECT_EQ(WaitForOutcome(), "2disconnected");
  told_.clear();
  // Without a callback the observers are still told.
  ui::CheckProxyValidity();
  EXPECT_EQ(WaitForOutcome(), "disconnected");
}

TEST_F(ProxyCheckTest, WithoutATestHostTheServerOfAnAccountServes) {
  shared::SetServiceSettings({});
  Use("secret");
  Check();
  // There is neither a test host nor an account, so nothing can be tried.
  EXPECT_EQ(told_, "0");
  cache::ChangeAccount(AddAccount("anna@example.org"), [this](entity::AccountInfo* account) {
    // The configuration is shared, so a changed copy takes its place instead of an edit of the old
    // one.
    auto server = std::make_shared<entity::IMAPServerConfig>(*account->config.IMAPServerConfig);
    server->port = target_.port();
    account->config.IMAPServerConfig = server;
  });
  Check();
  EXPECT_EQ(WaitForOutcome(), "1connected");
}

TEST_F(ProxyCheckTest, AProxyThatWasGivenUpMeanwhileIsNotReported) {
  Use("wrong");
  Check();
  // The proxy is changed before the first trial has an outcome. The failure of the old one is not
  // told; the answer is for the new one, although nobody asked again.
  Use("secret");
  EXPECT_EQ(WaitForOutcome(), "1connected");
  Use("wrong");
  Check();
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
  // Giving the proxy up altogether ends the trial with 0 for the caller and nothing for the
  // observers.
  EXPECT_EQ(WaitForOutcome(), "0");
}

}  // namespace
}  // namespace test
