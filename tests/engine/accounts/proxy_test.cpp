/*
 * Runs IMAP and HTTP traffic against local servers and checks which proxy, if one, carried it. A
 * test picks a proxy through UseProxy or Proxies(), makes traffic with ListFolders and Get, then
 * compares the targets that the ProxyServer objects recorded. A proxy that refuses or has no
 * address must make the request fail instead of letting it go direct. The rest covers the
 * command-line value, the notices to observers and the files in the profile. The client has to be
 * gone before the command line or the environment changes.
 */
#include "engine/application/startup_command.h"
#include "engine/imap/push_service_imap.h"
#include "model/lookup/session_info.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/http/url_request.h"
#include "protocol/imap/imap_operations.h"
#include "tests/engine/accounts/network_fixture.h"

namespace test {
namespace {

using proxy::CustomProxy;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kUser[] = "anna@example.org";

// The result reads "type server port username/password", so a whole config compares with one
// literal; null gives "none".
std::string Describe(const proxy::CustomProxyPtr& proxy) {
  if (!proxy) return "none";
  return std::to_string(proxy->type) + " " + proxy->server + " " + std::to_string(proxy->port) + " " + proxy->username +
         "/" + proxy->password;
}

proxy::CustomProxyPtr MakeProxy(int type, const std::string& server) {
  return std::make_shared<CustomProxy>(CustomProxy{type, server, 9});
}

class ProxyTest : public NetworkFixture {
 protected:
  // Registered for exactly its own lifetime. The tests keep it in an inner block so that it is
  // removed before the client is restarted.
  struct Listener final : proxy::CustomProxyChangeObserver {
    Listener() { Proxies()->AddObserver(this); }
    ~Listener() override { Proxies()->RemoveObserver(this); }
    void OnCustomProxyChanged(const proxy::CustomProxyPtr& proxy) override {
      // The new config must already be in place when observers are called, and it must be the same
      // object, since the pointers are compared.
      EXPECT_EQ(Proxies()->GetProxyConfig(), proxy);
      heard += (proxy ? proxy->server : "none") + " ";
    }
    std::string heard;
  };

  ~ProxyTest() override { client_.reset(); }  // before the environment is as it was

  // Puts the program name in front, because the first word of a command line is not a switch. An
  // empty list therefore drops the switches of an earlier call.
  void RestartWith(std::vector<const char*> words) {
    client_.reset();
    words.insert(words.begin(), "quorvane");
    platform::CommandLine::Start(static_cast<int>(words.size()), words.data());
    Restart();
  }
  // Blocks until the request completes. The value 0 stands for "no answer yet", so a failure has
  // to arrive as something else, which the tests see as -1.
  int Get(const std::string& url, const std::function<void(http::URLRequest&)>& prepare = {}) {
    http::URLRequest request(url, http::Method::kGet);
    int code = 0;
    request.SetCompletionCallback([&](http::Fetcher* fetcher) { code = fetcher->code(); });
    // Runs before Start() so that it can still choose the route; calling an empty std::function
    // would throw.
    if (prepare) prepare(request);
    request.Start();
    EXPECT_TRUE(Await([&] { return code != 0; }));
    return code;
  }
  // True when the callback's first element, the error, is null. The wait makes the proxy's target
  // list ready to compare on return.
  bool ListFolders(int64_t account) {
    auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(qx::CreateReceivingSessionInfo(account), 3);
    const auto listed = client_->Expect<mail::IMAPFetchFoldersOperation::Callback>();
    operation->SetCallback(listed);
    mail::GetIMAPOperationManager()->Add(operation);
    return !std::get<0>(listed.Wait());
  }

  // Members of this class outlive the destructor body, so the reset of client_ there comes before
  // the old environment is put back.
  std::optional<Environment> environment_;
};

// Kinds print as 1 for http, 2 for socks4 and 3 for socks5. Without a port, socks5 gets 1080 and
// http 808. In "socks4: p.test ::77" the blanks go, the empty field is no login and 77 is the
// port. Fields after the port are ignored, while a port such as "80x" voids the whole value.
TEST(CommandLineProxyTest, NamesKindServerLoginAndPort) {
  const std::pair<const char*, const char*> cases[] = {
      {"socks5:p.test", "3 p.test 1080 /"},
      {"socks4: p.test ::77", "2 p.test 77 /"},
      {"http:p.test:anna:secret", "1 p.test 808 anna/secret"},
      {"http:p.test:anna:secret:3128:more", "1 p.test 3128 anna/secret"},
      {"https:p.test", "none"},
      {"http:p.test:80x", "none"},
      {"http:", "none"},
      {"", "none"},
  };
  for (const auto& [value, expected] : cases)
    EXPECT_EQ(Describe(proxy::ParseCommandLineProxy(value)), expected) << value;
}

TEST_F(ProxyTest, MailAndHttpFollowTheChoiceAtOnceAndAfterARestart) {
  Dovecot server;
  server.AddUser(kUser, "secret");
  const ServiceServer web;
  const ProxyServer first(ProxyServer::kSocks5, "anna", "pr0xy-pass"), second(ProxyServer::kHttp, "bert", "other");
  const std::string imap = "127.0.0.1:" + std::to_string(server.imap_port());
  const int64_t account = client_->AddIMAPAccount(server, kUser, "secret");  // leaves a direct session open
  const auto use_both = [&] {
    EXPECT_TRUE(ListFolders(account));
    EXPECT_EQ(Get(web.url()), 200);
  };

  UseProxy(CustomProxy::kSocks5, first, "anna", "pr0xy-pass");
  // The session opened directly by AddIMAPAccount must not be reused here, or the IMAP address
  // would be missing from the targets.
  use_both();
  EXPECT_THAT(first.targets(), ElementsAre(imap, web.host()));
  UseProxy(CustomProxy::kHttp, second, "bert", "other");
  use_both();
  EXPECT_THAT(second.targets(), ElementsAre(imap, web.host()));
  EXPECT_EQ(web.requests().back().Header("user-agent"), "QuorvanePC/1.2.3.4");

  // Only the kind is given; server and login must come from the config stored for SOCKS5, and the
  // choice must survive the restart.
  Proxies()->ApplyProxy(CustomProxy::kSocks5);
  Restart();
  use_both();
  EXPECT_THAT(first.targets(), ElementsAre(imap, web.host(), imap, web.host()));
  EXPECT_EQ(Proxies()->GetProxyConfigOfKind(CustomProxy::kHttp)->password, "other");

  // A proxy that refuses is never passed by.
  UseProxy(CustomProxy::kSocks5, first, "anna", "wrong");
  EXPECT_FALSE(ListFolders(account));
  EXPECT_EQ(Get(web.url()), -1);

  Proxies()->ApplyProxy(CustomProxy::kNone);
  use_both();
  Restart();
  use_both();
  // Four targets at the first proxy and two at the second: neither the refused attempts nor the
  // direct traffic added one.
  EXPECT_EQ(first.targets().size() + second.targets().size(), 6u);
  // The servers are locals and die before the fixture does, so the client has to end while they
  // still exist.
  client_.reset();
}

TEST_F(ProxyTest, AProxyWithoutAnAddressIsNotPassedBy) {
  const ServiceServer web;
  Proxies()->SetProxyConfig(MakeProxy(CustomProxy::kHttp, ""), true);
  EXPECT_EQ(Get(web.url()), -1);
  // The failure code alone would not show that the request stayed away from the server.
  EXPECT_THAT(web.requests(), IsEmpty());
}

TEST_F(ProxyTest, TheWaitForNewMailMovesToTheNewProxy) {
  Dovecot server;
  server.AddUser(kUser, "secret");
  const ProxyServer first(ProxyServer::kSocks5), second(ProxyServer::kHttp);
  const int64_t account = client_->AddIMAPAccount(server, kUser, "secret");
  UseProxy(CustomProxy::kSocks5, first);
  int pushes = 0;
  qx::PushServiceIMAP::GetInstance()->SetPushCallback([&](int64_t) { ++pushes; });
  qx::PushServiceIMAP::GetInstance()->Register(account);
  // Both conditions are needed: the wait has to be running, and through the first proxy, before
  // the switch can prove that it moves.
  ASSERT_TRUE(Await([&] { return pushes > 0 && !first.targets().empty(); }));
  UseProxy(CustomProxy::kHttp, second);
  EXPECT_TRUE(Await([&] { return !second.targets().empty(); }));
  // The push callback refers to the local counter, so the client ends before the counter goes out
  // of scope.
  client_.reset();
}

TEST_F(ProxyTest, ARequestMayBringItsOwnWay) {
  const ServiceServer web;
  const ProxyServer users(ProxyServer::kSocks5), desktops(ProxyServer::kSocks5);
  client_.reset();  // no thread reads the environment now
  // Only all_proxy should decide the route; values inherited from the machine for the other three
  // could change it or exempt the local address.
  environment_.emplace(Environment::Values{{"all_proxy", "socks5h://127.0.0.1:" + std::to_string(desktops.port())},
                                           {"http_proxy", std::nullopt},
                                           {"no_proxy", std::nullopt},
                                           {"NO_PROXY", std::nullopt}});
  Restart();
  EXPECT_EQ(Get(web.url()), 200);
  UseProxy(CustomProxy::kSocks5, users);
  // A context of its own takes the request past the user's proxy, which is why users.targets() is
  // still empty at the end.
  EXPECT_EQ(Get(web.url(), [](auto& request) { request.SetProxyContext(std::make_shared<platform::http::Context>()); }),
            200);
  EXPECT_THAT(desktops.targets(), IsEmpty());
  EXPECT_EQ(Get(web.url(), [](auto& request) { request.SetUseSystemProxy(true); }), 200);
  EXPECT_EQ(desktops.targets().size(), 1u);
  Proxies()->ApplyProxy(CustomProxy::kNone);
  // With this switch, and no custom proxy in use, a plain request takes the desktop's proxy as
  // well, raising its count from 1 to 2.
  RestartWith({"--enable-resolve-proxies"});
  EXPECT_EQ(Get(web.url()), 200);
  EXPECT_EQ(desktops.targets().size(), 2u);
  EXPECT_THAT(users.targets(), IsEmpty());
}

TEST_F(ProxyTest, ObserversHearEveryChangeOfTheProxyInUseAndNothingElse) {
  {
    const Listener listener;
    // Storing "a" without using it is silent, and so is the unknown type 4. Applying HTTP reports
    // "a", applying it again nothing. Replacing the config in use reports "b" even with false, and
    // kNone reports "none".
    Proxies()->SetProxyConfig(MakeProxy(CustomProxy::kHttp, "a"), false);
    Proxies()->SetProxyConfig(MakeProxy(4, "unknown"), true);
    EXPECT_FALSE(Proxies()->HasProxy());
    Proxies()->ApplyProxy(CustomProxy::kHttp);
    Proxies()->ApplyProxy(CustomProxy::kHttp);
    Proxies()->SetProxyConfig(MakeProxy(CustomProxy::kHttp, "b"), false);
    Proxies()->SetProxyConfig(MakeProxy(CustomProxy::kNone, "c"), true);
    EXPECT_EQ(listener.heard, "a b none ");
  }
  Restart();
  EXPECT_FALSE(Proxies()->HasProxy());
  Proxies()->ApplyProxy(CustomProxy::kHttp);

  RestartWith({"--qx-proxy-server=socks5:line"});
  EXPECT_EQ(Proxies()->GetProxyConfig()->server, "line");
  {
    const Listener listener;
    // Choosing "d" displaces the proxy of the command line, so disabling that one changes nothing
    // and is silent; enabling it again brings "line" back.
    Proxies()->SetProxyConfig(MakeProxy(CustomProxy::kSocks4, "d"), true);
    Proxies()->SetCommandLineProxyEnabled(false);
    Proxies()->SetCommandLineProxyEnabled(true);
    EXPECT_EQ(listener.heard, "d line ");
  }
}

TEST_F(ProxyTest, TheProxyOfTheCommandLineMayComeLater) {
  RestartWith({"--qx-proxy-server=socks5:line", "--delay-use-cmd-proxy=100000"});
  EXPECT_FALSE(Proxies()->HasProxy());
  RestartWith({"--qx-proxy-server=socks5:line", "--delay-use-cmd-proxy=0"});
  // Even a delay of 0 is waited for, because the proxy need not be in use as soon as the restart
  // returns.
  EXPECT_TRUE(Await([] { return Proxies()->HasProxy(); }));
}

TEST_F(ProxyTest, TheProxyOfTheCommandLineOutlastsARelaunch) {
  const platform::CommandLine line = platform::CommandLine::Parse("quorvane --db-optimization");
  EXPECT_EQ(proxy::WithCommandLineProxy(line).words(), line.words());
  // The running process has the switch and the given line lacks it, so it is appended. The mail
  // address is not carried over.
  RestartWith({"--qx-proxy-server=socks5:line", "mailto:bert@example.org"});
  EXPECT_THAT(proxy::WithCommandLineProxy(line).words(),
              ElementsAre("--db-optimization", "--qx-proxy-server=socks5:line"));
}

TEST_F(ProxyTest, NoFileHoldsAPassword) {
  client_.reset();
  // The log lies inside the profile, so the search at the end covers it too.
  platform::StartLog({.file = profile_ / "log"});
  RestartWith({"--qx-proxy-server=http:line.test:anna:pr0xy-pass:3128"});
  Proxies()->SetProxyConfig(std::make_shared<CustomProxy>(CustomProxy{1, "stored.test", 9, "anna", "pr0xy-pass"}),
                            true);
  qx::StartupCommandExecuter({}).Execute(platform::CommandLine::ForProcess());
  // Without the switch, the config that was stored comes into use, which shows that the password
  // can be read back although no file has it as plain text.
  RestartWith({});
  EXPECT_EQ(Describe(Proxies()->GetProxyConfig()), "1 stored.test 9 anna/pr0xy-pass");
  client_.reset();
  // Finding the line without its login proves that the log was written, so the search below does
  // not pass on an empty log.
  EXPECT_THAT(ReadText(profile_ / "log"), HasSubstr("http:line.test:3128"));
  for (const auto& file : std::filesystem::recursive_directory_iterator(profile_.path())) {
    if (file.is_regular_file()) {
      EXPECT_FALSE(ReadText(file.path()).contains("pr0xy-pass")) << file.path();
    }
  }
}

}  // namespace
}  // namespace test
