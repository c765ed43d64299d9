/*
 * Checks the queries that ask web services for configuration by letting the client's own code talk
 * to servers that live in the test. A test sets an answer, names the service in the settings,
 * which restarts the client, then starts a query and waits for its callback. What the client
 * stored in its profile outlives a restart, so several tests restart it and look for the earlier
 * value. The searches for calendar servers by domain run through a local proxy that leads port 443
 * of whatever host is asked to one web server.
 */
#include "engine/accounts/fetch_enterprise_settings_flow.h"
#include "engine/accounts/mail_server_search.h"
#include "engine/accounts/oauth_switch_status.h"
#include "platform/base/time.h"
#include "platform/sockets/dns.h"
#include "protocol/config/app_track_oversea_query.h"
#include "protocol/config/gdpr_config_query.h"
#include "protocol/config/local_config.h"
#include "protocol/config/server_config_reader.h"
#include "protocol/dav/server_search.h"
#include "tests/engine/accounts/network_fixture.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/radicale.h"

namespace test {
namespace {

using qx::OAuthSwitchStatus;

// The members are JSON text without the braces around them, so an empty string gives an empty
// "qqlogin" object, which is still a complete answer.
std::string MakeWeights(const std::string& members) {
  return R"({"code": 200, "data": {"qqlogin": {)" + members + "}}}";
}

class ConfigQueriesTest : public NetworkFixture {
 protected:
  // Fetched anew on each use, so that no test holds on to the instance across a restart of the
  // client.
  static OAuthSwitchStatus* Status() { return OAuthSwitchStatus::GetInstance(); }
  int RefreshVariant() {
    const auto variant = client_->Expect<OAuthSwitchStatus::VariantCallback>();
    Status()->RefreshQQLogin(variant);
    return std::get<0>(variant.Wait());
  }
  // Returns without waiting: a caller can have several questions under way at once, or look at
  // came() first to see whether the answer was there immediately.
  Answer<std::function<void(bool)>> AskSwitch(OAuthSwitchStatus::Provider provider) {
    const auto on = client_->Expect<std::function<void(bool)>>();
    Status()->GetOAuthSwitch(provider, on);
    return on;
  }
  // Puts a place into one string for comparing, with "?" at the end when it may be a website. The
  // host anna.test with the path /dav/ and that mark becomes "anna.test /dav/?"; no place becomes
  // the empty string.
  static std::string Describe(const std::optional<webdav::ServerPlace>& place) {
    return place ? place->host + " " + place->path + (place->may_be_a_website ? "?" : "") : "";
  }

  // A member of the derived class, so it is destroyed before the client in the base class.
  ServiceServer service_;
};

TEST(ServerConfigReaderTest, ReadsServersAndTheirSecurity) {
  // One object takes both parses. The first returns false and has still filled in the IMAP server,
  // so false does not mean that nothing was read.
  ServerConfig servers;
  EXPECT_FALSE(ParseServerConfig(ServerConfigFormat::kAppTrack,
                                 shared::JsonRead(R"({"imap": {"server": "i", "port": 143, "flag": 3}, "smtp": "x"})"),
                                 &servers));
  // The flag 3 is read as StartTLS. The text has no count for imap, and the count is then 1.
  EXPECT_EQ(std::tie(servers.imap_server, servers.imap_port, servers.imap_security, servers.imap_count),
            std::tuple("i", 143, entity::ConnectionSecurity::StartTLS, 1));
  // Here smtp is a string and not an object, which leaves the count at -1 instead of 1.
  EXPECT_EQ(servers.smtp_count, -1);
  EXPECT_TRUE(ParseServerConfig(
      ServerConfigFormat::kDomainQuery,
      shared::JsonRead(R"({"smtp": {"port": "25", "s_ssl": true, "count": 7}, "exchange": {"server": "e:a:b"}})"),
      &servers));
  // The port is the string "25" and not a number, so it counts as 0, and the absent server name
  // becomes "localhost". The count of 7 is taken from the text.
  EXPECT_EQ(std::tie(servers.smtp_server, servers.smtp_port, servers.smtp_security, servers.smtp_count),
            std::tuple("localhost", 0, entity::ConnectionSecurity::TLS, 7));
  // The exchange server is split at its first colon alone: "e:a:b" gives "e" and the tail "a:b".
  // SSL is on although the text does not mention it.
  EXPECT_EQ(std::tie(servers.exchange_server, servers.exchange_server_tail, servers.exchange_ssl),
            std::tuple("e", "a:b", true));
}

TEST_F(ConfigQueriesTest, WithoutServicesNothingIsAskedAndEverybodyIsAnswered) {
  // Serves as the client's proxy, so that a connection made for one of the queries would be
  // counted here. It need not answer anything.
  const Server watching([](Peer&) {});
  Proxies()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(proxy::CustomProxy{1, "127.0.0.1", watching.port()}),
                            true);
  client_->StartBackgroundWorks();
  const auto gmail = AskSwitch(OAuthSwitchStatus::kGmail), hotmail = AskSwitch(OAuthSwitchStatus::kHotmail);
  const auto servers = client_->Expect<std::function<void(const ServerConfigs&)>>();
  Status()->GetServerConfigs(servers);
  EXPECT_FALSE(std::get<0>(gmail.Wait()) || std::get<0>(hotmail.Wait()));
  EXPECT_TRUE(std::get<0>(servers.Wait()).empty());
  // With no service to ask and nothing stored, the variant is 3.
  EXPECT_EQ(RefreshVariant(), 3);
  GDPRConfigQuery gdpr;
  // Not knowing where the user is must stay distinct from false, hence an empty optional.
  EXPECT_EQ(Ask<std::optional<bool>>(&gdpr), std::nullopt);
  AppTrackOverSeaQuery oversea;
  EXPECT_FALSE(Ask<std::unique_ptr<OverSeaConfig>>(&oversea)->from_network);
  // Checked last, after the callbacks have run, so that it covers the background works as well as
  // the queries above.
  EXPECT_EQ(watching.connections(), 0);
}

TEST_F(ConfigQueriesTest, TheMakerKnowsTheServersOfHisDomains) {
  ChannelServices maker;
  maker.StartWeb();
  platform::SetExtraCaFile(CertificateAuthority::Get().file());
  // The settings come from the maker's own servers, so NameServices is not used and the restart
  // has to be done here.
  shared::SetServiceSettings(shared::JsonRead(maker.settings()));
  Restart();
  // The same address is searched once for calendars and once for contacts. The service name
  // decides which of the two published hosts comes back.
  for (const auto& [service, expected] :
       {std::pair("caldav", "caldav.mail.example"), {"carddav", "carddav.mail.example"}}) {
    webdav::ServerSearch search(service, {.Email = "anna@mail.example"});
    const auto place = Ask<std::optional<webdav::ServerPlace>>(&search);
    EXPECT_EQ(place ? place->host : "", expected);
  }
  platform::SetNameServer("127.0.0.1", 1);  // nobody tells who takes the mails
  qx::MailServerSearch search("mail.example");
  std::optional<ServerConfig> servers;
  // A null result is turned into an empty config. Otherwise a search that finds nothing would look
  // like one that has not answered, and the wait would run until its limit.
  search.Next([&](const ServerConfig* found) { servers = found ? *found : ServerConfig(); });
  EXPECT_TRUE(Await([&] { return servers.has_value(); }));
  EXPECT_EQ(servers->imap_server + " " + servers->smtp_server, "imap.mail.example smtp.mail.example");
}

// The login goes to the server that is found. Where nothing but a login is wanted the user is asked first: "?".
TEST_F(ConfigQueriesTest, CalendarsAreFoundInTheOwnDomainAlone) {
  using Answers = std::map<std::string, HttpAnswer>;  // by host and path; the host alone: whatever is asked
  // Asks for a login and says nothing of DAV. Where such an answer leads to a place, the place
  // carries the "?"; the case that answers with a DAV header expects a place without it.
  const HttpAnswer closed = {401, "", {"WWW-Authenticate: Basic realm=\"Staging\""}};
  // Takes whole addresses as well as bare paths such as /dav/, which stay on the host that was
  // asked.
  const auto lead_to = [](const std::string& url) { return HttpAnswer{301, "", {"Location: " + url}}; };
  const std::string known = "/.well-known/caldav";
  struct Case {
    const char* title;
    Answers answers;
    // Left out in a case it is empty, which means that no place may be found.
    std::string place;
  };
  // An entry with a path goes before the entry of its host. In "the way that servers show", the
  // known path of anna.test leads to /dav/; that has no entry of its own, so the host's entry
  // closes it, and the place is /dav/ with a "?". Where a host leads other paths the same way as
  // the known one, the redirect proves nothing and no place is expected.
  const Case cases[] = {
      {"closed websites, also of the company above", {{"anna.test", closed}, {"test", closed}, {"mail.test", closed}}},
      {"one that moves to another name", {{"anna.test", lead_to("https://mail.test" + known)}, {"mail.test", closed}}},
      {"one that leads everybody to its front page",
       {{"anna.test/", closed}, {"anna.test", lead_to("https://anna.test/")}}},
      {"the way that servers show",
       {{"anna.test" + known, lead_to("/dav/")}, {"anna.test", closed}},
       "anna.test /dav/?"},
      {"a server without that way", {{"anna.test", {401, "", {"DAV: 1, 3"}}}}, "anna.test " + known},
      {"a name for calendars",
       {{"anna.test", closed}, {"caldav.anna.test", closed}},
       "caldav.anna.test " + known + "?"},
      {"a site that leads everybody below its language",
       {{"anna.test" + known, lead_to("https://mail.test/zh" + known)},
        {"anna.test", lead_to("https://mail.test/zh/.well-known/nothing-is-here")},
        {"mail.test", closed}}},
      {"whatever name one asks, a closed website answers",  // one host is named for calendars and for contacts
       {{"anna.test", closed}, {"caldav.anna.test", closed}, {"dav.anna.test", closed}},
       "dav.anna.test " + known + "?"},
      {"a name that leads everybody to a login elsewhere",
       {{"caldav.anna.test" + known, lead_to("https://mail.test/login?to=calendars")},
        {"caldav.anna.test", lead_to("https://mail.test/login?to=nothing")},
        {"mail.test/login?to=calendars", closed},
        {"mail.test/login?to=nothing", closed}}},
      {"the host of the mails", {{"mail.test" + known, lead_to("/c/")}, {"mail.test", closed}}, "mail.test /c/?"},
  };
  // This table has none of the domains used in the cases, so a place can come only from asking the
  // hosts.
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  platform::SetExtraCaFile(CertificateAuthority::Get().file());
  entity::AccountConfig account = {.Type = entity::kImap, .Email = "me@anna.test"};
  entity::IMAPServerConfig imap;
  // The mails are on another domain than the address, which gives the search two names to start
  // from: anna.test and mail.test.
  imap.host = "mail.test";
  for (const bool has_token : {false, true}) {
    imap.verifyMethod = has_token;
    // A new copy for each round, so that changing imap later does not reach a config that was
    // already handed out.
    account.IMAPServerConfig = std::make_shared<entity::IMAPServerConfig>(imap);
    for (const Case& each : cases) {
      SCOPED_TRACE(each.title);
      const auto answer = [&](const HttpRequest& request) {
        // The search has to decide without showing the login to a host. This holds for each
        // request, also after a redirect.
        EXPECT_EQ(request.Header("authorization"), "");
        const std::string host = request.Header("host");
        // Looks for host and path first and then for the host alone. A host without an entry gives
        // 404, so a case lists only the names that matter to it.
        auto found = each.answers.find(host + request.target);
        if (found == each.answers.end()) found = each.answers.find(host);
        return found == each.answers.end() ? HttpAnswer{404} : found->second;
      };
      // The certificate covers the bare name "test" too. A search that went there would get a
      // proper answer and not fail at the handshake.
      const HttpServer web(answer, CertificateAuthority::Get().Issue(
                                       "DNS:anna.test,DNS:caldav.anna.test,DNS:dav.anna.test,DNS:mail.test,DNS:test"));
      // A new proxy for each case, so that targets() holds only what this one search asked for.
      ProxyServer proxy(ProxyServer::kHttp);
      // Since connections for port 443 end at the same server, the host header and the proxy's
      // list of targets are what tells the hosts apart.
      proxy.LeadElsewhere({{443, web.port()}});
      UseProxy(proxy::CustomProxy::kHttp, proxy);
      webdav::ServerSearch search("caldav", account);
      const auto place = Ask<std::optional<webdav::ServerPlace>>(&search);
      // With verifyMethod set, each case must end without a place, whatever the servers would have
      // answered.
      EXPECT_EQ(Describe(place), has_token ? "" : each.place);
      // The domain above the user's own belongs to others and must not even be connected to. One
      // case has a closed website there to tempt the search.
      EXPECT_THAT(proxy.targets(), testing::Not(testing::Contains("test:443")));
      if (has_token) EXPECT_THAT(proxy.targets(), testing::IsEmpty());  // it is for who gave it
    }
  }
  // The proxy of the last case is gone by now, so the setting must not go on naming its port.
  Proxies()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(ConfigQueriesTest, ARealServerIsFoundBesideTheMails) {
  Radicale server;
  ProxyServer proxy(ProxyServer::kHttp);
  // Port 443 of whatever host is asked leads to this server, anna.test included, yet the place
  // expected below is on the host of the mails.
  proxy.LeadElsewhere({{443, server.StartTls()}});
  platform::SetExtraCaFile(CertificateAuthority::Get().file());
  UseProxy(proxy::CustomProxy::kHttp, proxy);
  entity::AccountConfig account = {.Type = entity::kImap, .Email = "me@anna.test"};
  entity::IMAPServerConfig imap;
  imap.host = "localhost";
  account.IMAPServerConfig = std::make_shared<entity::IMAPServerConfig>(imap);
  for (const char* const service : {"caldav", "carddav"}) {
    webdav::ServerSearch search(service, account);
    const auto place = Ask<std::optional<webdav::ServerPlace>>(&search);
    // The place is the root of the server, and the user is to be asked first, for calendars and
    // contacts alike.
    EXPECT_EQ(Describe(place), "localhost /?") << service;
  }
  Proxies()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(ConfigQueriesTest, EachProviderHasItsSwitchAndAFailureChangesNothing) {
  // The two switches have different shapes on purpose: the string "on" is not an object with
  // useOAuth and counts as off, while the object with a true value counts as on.
  service_.SetBody(R"({"code": 200, "conf": {"gmailOAuth": "on", "hotmailOAuth": {"useOAuth": true},
                       "festivals": {"tag": "t", "url": "u", "md5": "m"}}})");
  NameServices(service_.url());
  const auto gmail = AskSwitch(OAuthSwitchStatus::kGmail), hotmail = AskSwitch(OAuthSwitchStatus::kHotmail);
  const auto festivals = client_->Expect<std::function<void(const qx::FestivalSettings&)>>();
  Status()->GetFestivalSettings(festivals);
  EXPECT_FALSE(std::get<0>(gmail.Wait()));
  EXPECT_TRUE(std::get<0>(hotmail.Wait()));
  const auto [tag, url, md5] = std::get<0>(festivals.Wait());
  EXPECT_EQ(tag + url + md5, "tum");
  // Two switches and the festival settings were asked for before an answer was awaited, and they
  // share a single request.
  ASSERT_EQ(service_.requests().size(), 1u);
  EXPECT_EQ(service_.requests()[0].target, "/apptrack/confinfo/searchbyappid.do?appid=10&appver=1.2.3");

  // Three ways to fail: a code other than 200, an answer without "conf", and text that is not
  // JSON.
  for (const char* refusal : {R"({"code": 500, "conf": {}})", R"({"code": 200})", "<html>"}) {
    service_.SetBody(refusal);
    Restart();
    const auto stored = AskSwitch(OAuthSwitchStatus::kHotmail);
    // came() is looked at before waiting, because the stored value has to be there at once and not
    // only after the service has failed.
    EXPECT_TRUE(stored.came() && std::get<0>(stored.Wait())) << refusal;
    const auto failed = client_->Expect<std::function<void(const qx::FestivalSettings&)>>();
    Status()->GetFestivalSettings(failed);
    // Unlike the switches, the festival settings come back empty when the request fails.
    EXPECT_EQ(std::get<0>(failed.Wait()).tag, "");
    // Asked again once the failure is known, to see that it did not overwrite the stored "on".
    EXPECT_TRUE(std::get<0>(AskSwitch(OAuthSwitchStatus::kHotmail).Wait())) << refusal;
  }
}

TEST_F(ConfigQueriesTest, TheHeaviestWayToLogInWinsAndIsKept) {
  NameServices(service_.url());
  // When weights are equal the later letter wins: B and C at 9 give 3, A and B at 9 give 2. No
  // weights at all give 3. The last case leaves 1 in the store, which the rest of the test relies
  // on.
  const std::pair<const char*, int> cases[] = {
      {R"("A": 5, "B": 9, "C": 9)", 3}, {R"("A": 9, "B": 9, "C": 5)", 2}, {"", 3}, {R"("A": 1)", 1}};
  for (const auto& [weights, variant] : cases) {
    service_.SetBody(MakeWeights(weights));
    EXPECT_EQ(RefreshVariant(), variant) << weights;
  }
  EXPECT_EQ(service_.requests()[0].target, "/apptrack/qqcheck/getConf.do?appid=10&appverInner=10020030004");
  // Here "qqlogin" is missing, whereas the empty weights above still had the object. This counts
  // as a failure and must not bring the variant back to 3.
  service_.SetBody(R"({"code": 200, "data": {}})");
  Restart();
  // Directly after the restart the call that cannot wait still gives 3; the stored 1 is given to
  // those who ask with a callback.
  EXPECT_EQ(Status()->GetQQLoginVariantNow(), 3);
  const auto stored = client_->Expect<OAuthSwitchStatus::VariantCallback>();
  Status()->GetQQLoginVariant(stored);
  EXPECT_TRUE(stored.came() && std::get<0>(stored.Wait()) == 1);
  EXPECT_EQ(RefreshVariant(), 1);
}

TEST_F(ConfigQueriesTest, TheStoredValueStandsInForASilentService) {
  service_.SetBody(MakeWeights(R"("B": 4)"));
  NameServices(service_.url());
  // The patient query fills the store. The 50 given to the hasty one lets it end soon while the
  // service keeps silent.
  QQLoginConfigQuery patient, hasty(50);
  EXPECT_TRUE(Ask<std::unique_ptr<QQLoginConfig>>(&patient)->from_network);
  // Reads on without writing, so the connection stays open and the query has to give up by itself.
  service_.SetAnswer({.talk = [](Peer& peer) { peer.Read(); }});
  const auto stored = Ask<std::unique_ptr<QQLoginConfig>>(&hasty);
  ASSERT_TRUE(stored);
  // The weight of 4 is from the first query, and from_network tells that it was not fetched this
  // time.
  EXPECT_EQ(std::pair(stored->qqLoginB, stored->from_network), std::pair(4, false));
}

TEST_F(ConfigQueriesTest, AnAnswerWithoutEndIsGivenUp) {
  NameServices(service_.url());
  const auto ask = [](int64_t timeout_ms) {
    protocol::ServiceRequest request;
    std::optional<protocol::ServiceAnswer::Status> status;
    // The request is a local of this function, so the wait below also keeps it alive until its
    // callback has run.
    request.Start(
        protocol::Service::kAppTrack, "/", [&](const auto& answer) { status = answer.status; }, timeout_ms);
    EXPECT_TRUE(Await([&] { return status.has_value(); }));
    return status;
  };
  // Blanks before "{}" are valid JSON, so it is the length of over two million bytes that makes
  // this fail and not the content.
  service_.SetBody(std::string(2 << 20, ' ') + "{}");
  EXPECT_EQ(ask(protocol::ServiceRequest::kTimeoutMs), protocol::ServiceAnswer::kFailed);
  // Without a Content-Length the body lasts until the connection closes, and this peer holds it
  // open after the first byte.
  service_.SetAnswer({.talk = [](Peer& peer) {
    peer.Write("HTTP/1.1 200 OK\r\n\r\n{");
    peer.Read();
  }});
  EXPECT_EQ(ask(50), protocol::ServiceAnswer::kTimedOut);
}

TEST_F(ConfigQueriesTest, TheClientEndsWhileItWaitsForTheServices) {
  service_.SetAnswer({.talk = [](Peer& peer) { peer.Read(); }});
  NameServices(service_.url());
  client_->StartBackgroundWorks();
  // Waits until two requests have arrived, so that the restart surely cuts off questions that are
  // under way.
  ASSERT_TRUE(Await([&] { return service_.requests().size() >= 2; }));
  Restart();
  service_.SetBody(R"({"code": 200, "conf": {"gmailOAuth": {"useOAuth": true}}})");
  EXPECT_TRUE(std::get<0>(AskSwitch(OAuthSwitchStatus::kGmail).Wait()));  // being cut off was not stored as a "no"
}

TEST_F(ConfigQueriesTest, WhereTheUserIsHoldsForAnHour) {
  service_.SetBody(R"({"code": 200, "data": {"overTheWall": true}})");
  NameServices(service_.url());
  // The start time is taken once, when the lambda is made, so the seconds count from the same
  // moment in each call.
  const auto ask_after = [&, now = platform::NowMs()](int64_t seconds) {
    platform::SetClockForTests(now + seconds * 1000);
    AppTrackOverSeaQuery query;
    const auto config = Ask<std::unique_ptr<OverSeaConfig>>(&query);
    // The place must be the same each time, whether it is fresh, still valid or kept over a
    // failure.
    EXPECT_TRUE(config->over_the_wall && !config->overseas_ip) << seconds;
    return std::pair(config->from_network, static_cast<int>(service_.requests().size()));
  };
  EXPECT_EQ(ask_after(0), std::pair(true, 1));
  service_.SetBody(R"({"code": 500})");
  // One second before the hour is over the first answer still holds: the service now fails, but
  // the count of requests stays at 1.
  EXPECT_EQ(ask_after(3599), std::pair(true, 1));
  // At 3600 seconds it is asked again. The failure leaves the old value, marked as not from the
  // network.
  EXPECT_EQ(ask_after(3600), std::pair(false, 2));
  // A failure does not begin a new hour, so one second later there is a third request.
  EXPECT_EQ(ask_after(3601), std::pair(false, 3));
  // The clock is not part of the fixture and would stay moved for the tests that follow.
  platform::SetClockForTests(std::nullopt);
}

TEST_F(ConfigQueriesTest, OnlyAClearAnswerTellsOfTheUnion) {
  NameServices(service_.url());
  // Only a real boolean under code 200 counts. The number 1, a true under code 500 and an array
  // are no answers.
  const std::pair<const char*, std::optional<bool>> cases[] = {
      {R"({"code": 200, "data": {"isEu": true}})", true},
      {R"({"code": 200, "data": {"isEu": false}})", false},
      {R"({"code": 200, "data": {"isEu": 1}})", std::nullopt},
      {R"({"code": 500, "data": {"isEu": true}})", std::nullopt},
      {"[]", std::nullopt},
  };
  // One query is started again and again. The third case follows a false and expects an empty
  // result, so an earlier answer must not stand in here.
  GDPRConfigQuery query;
  for (const auto& [body, in_eu] : cases) {
    service_.SetBody(body);
    EXPECT_EQ(Ask<std::optional<bool>>(&query), in_eu) << body;
  }
  EXPECT_EQ(service_.requests()[0].target, "/quorvane/eu/check.do?product=quorvane");
}

TEST_F(ConfigQueriesTest, AnEnterprisePublishesSendersAndSignatures) {
  ServiceServer enterprise(true);
  std::unique_ptr<qx::EnterpriseSettings> settings;
  const auto fetch = [&](const std::string& host) {
    // Empty until the callback has run. Success then gives an empty string, an error its domain
    // and code.
    std::optional<std::string> outcome;
    qx::FetchEnterpriseSettingsFlow flow("anna", "secret", host);
    flow.Start([&](const shared::ErrorPtr& error, std::unique_ptr<qx::EnterpriseSettings> fetched) {
      outcome = error ? error->domain + " " + std::to_string(static_cast<int>(error->code)) : "";
      settings = std::move(fetched);
    });
    EXPECT_TRUE(Await([&] { return outcome.has_value(); }));
    return outcome;
  };
  // The 7 among the senders and the "x" among the signatures are not objects; they are skipped
  // without spoiling the entries beside them.
  enterprise.SetBody(R"({"code": 200, "data": {"senders": {"audited": [7, {"address": "a@b.test", "name": "A"}]},
      "signatures": [{"id": 3, "content": "Bye", "default": true}, "x"], "defaultSender": "a@b.test", "nameOption": 2,
      "bigattach": 2}})");
  ASSERT_EQ(fetch(enterprise.host()), "");
  ASSERT_TRUE(settings->senders.size() == 1 && settings->signatures.size() == 1);
  EXPECT_EQ(settings->senders[0].Format(), "A <a@b.test>");
  EXPECT_TRUE(settings->signatures[0].content == "Bye" && settings->signatures[0].is_default);
  // The 2 is kept as a number for nameOption but does not count as true for bigattach.
  EXPECT_EQ(std::tie(settings->defaultSender, settings->nameOption, settings->bigattach),
            std::tuple("a@b.test", 2, false));
  EXPECT_EQ(enterprise.requests()[0].target + " " + enterprise.requests()[0].Header("authorization"),
            "/userinfo Basic YW5uYTpzZWNyZXQ=");

  // The transfer succeeds and the body reports the failure, so the error has the flow's own
  // domain; the next ones come from HTTP.
  enterprise.SetBody(R"({"code": 500, "data": {}})");
  EXPECT_EQ(fetch(enterprise.host()), "Enterprise Settings 0");
  enterprise.SetAnswer({.code = 401});
  EXPECT_EQ(fetch(enterprise.host()), "HTTP 401");
  // The redirect is not followed to a result: it ends with the same error as an empty host.
  enterprise.SetAnswer({.code = 302, .headers = {"Location: " + service_.url()}});
  EXPECT_EQ(fetch(enterprise.host()), "HTTP -1");
  EXPECT_EQ(fetch(""), "HTTP -1");
  // The last callback moved its null into settings, so nothing of the first success is left.
  EXPECT_FALSE(settings);
}

}  // namespace
}  // namespace test
