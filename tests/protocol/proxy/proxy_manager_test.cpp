#include "protocol/proxy/proxy_manager.h"

#include <gmock/gmock.h>

#include <semaphore>

#include "platform/base/run_loop.h"
#include "protocol/signing/seed_token.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char kRelay[] = R"({"status": 250, "ttl": 3600, "utc": 1, "user": "u", "pwd": "p",
                              "ips": ["no port", ":80", "192.0.2.1:1080", "192.0.2.2:81"]})";

class ProxyManagerTest : public testing::Test {
 protected:
  ProxyManagerTest() {
    std::string table = "1";
    for (int i = 1; i < 512; ++i) table += "," + std::to_string(i + 1);
    shared::SetServiceSettings(shared::JsonRead(R"({"signing_tables": [[)" + table + "]]}"));
    shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
    shared::ThreadManager::GetInstance()->Start();
    std::binary_semaphore ready(0);
    shared::PostTaskToCloud([&] {
      platform::http::Start();
      AutoProxyManager::GetInstance()->Init();
      ready.release();
    });
    ready.acquire();
    const std::string url = http_.Url("");
    protocol::SetServiceEndpoint(protocol::Service::kAppTrack, url);
    protocol::SetServiceEndpoint(protocol::Service::kProxyLocate, url);
  }
  ~ProxyManagerTest() override {
    shared::PostTaskToCloud([] { AutoProxyManager::GetInstance()->Shutdown(); });
    shared::ThreadManager::GetInstance()->Stop();
  }

  // "host:port" of what each of these questions, asked at once, is told; "" for none.
  std::vector<std::string> Ask(const std::vector<std::string>& accounts) {
    std::vector<std::string> answers;
    for (const std::string& account : accounts) {
      AutoProxyManager::GetInstance()->QueryProxyConfig(account, 1, [&answers](const AppProxyConfigPtr& config) {
        const proxy::CustomProxyPtr relay = proxy::ToCustomProxy(config);
        answers.push_back(relay ? relay->server + ":" + std::to_string(relay->port) : "");
      });
    }
    EXPECT_TRUE(answers.empty());
    EXPECT_TRUE(test::Becomes([&] { return answers.size(); }, accounts.size()));
    return answers;
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  std::string network_ = "true", relay_ = kRelay;
  std::vector<std::string> forms_;
  test::HttpServer http_{[this](const test::HttpRequest& request) -> test::HttpAnswer {
    if (request.method == "GET") return {200, R"({"code": 200, "data": {"overTheWall": )" + network_ + "}}"};
    EXPECT_EQ(request.target, "/appproxy/locate");
    forms_.push_back(request.body);
    return {200, forms_.size() == 1 ? R"({"status": 406, "utc": 77})" : relay_};
  }};
};

TEST_F(ProxyManagerTest, QuestionsShareOneQueryThatIsSignedForTheServersTime) {
  EXPECT_THAT(Ask({"a&b@gmail.com", "a&b@gmail.com", ""}),
              testing::UnorderedElementsAre("192.0.2.1:1080", "192.0.2.1:1080", ""));
  ASSERT_EQ(forms_.size(), 2u);
  EXPECT_THAT(forms_[0], StartsWith("version=1&prodid=1&appid=10&type=2&uid=a%26b%40gmail.com&seed_base="));
  EXPECT_THAT(forms_[1], HasSubstr("&seed_base=77&token=" + protocol::MakeSeedToken0(77)));
  EXPECT_THAT(Ask({"a&b@gmail.com"}), ElementsAre("192.0.2.1:1080"));  // it is known for a while
  EXPECT_EQ(forms_.size(), 2u);

  std::vector<std::string> ways;
  const auto take = [&](const platform::http::ContextPtr& relay) { ways.push_back(relay ? relay->proxy.host : ""); };
  proxy::FindRelay("a@example.org", take);
  EXPECT_THAT(ways, ElementsAre(""));
  proxy::FindRelay("a&b@Gmail.com", take);
  EXPECT_TRUE(test::Becomes([&] { return ways.size(); }, 2));
  EXPECT_EQ(ways[1], "192.0.2.1");
}

TEST_F(ProxyManagerTest, WhoFailedIsNotAskedAgainAtOnce) {
  relay_ = R"({"status": 500})";
  EXPECT_THAT(Ask({"a@gmail.com"}), ElementsAre(""));
  relay_ = R"({"status": 250, "ttl": 3600, "user": "u", "ips": ["192.0.2.1:1080"]})";
  EXPECT_THAT(Ask({"a@gmail.com"}), ElementsAre(""));
  EXPECT_EQ(forms_.size(), 2u);
  EXPECT_THAT(Ask({"b@gmail.com"}), ElementsAre(""));  // a relay without a login is none
  EXPECT_EQ(forms_.size(), 3u);
  relay_ = kRelay;
  EXPECT_THAT(Ask({"b@gmail.com"}), ElementsAre("192.0.2.1:1080"));
}

TEST_F(ProxyManagerTest, WhoReachesEveryServiceNeedsNoRelay) {
  network_ = "false";
  EXPECT_THAT(Ask({"a@gmail.com"}), ElementsAre(""));
  EXPECT_TRUE(forms_.empty());
}

}  // namespace
