#include "protocol/exchange/autodiscover.h"

#include "platform/crypto/crypto.h"
#include "tests/peers/http_server.h"
#include "tests/protocol/exchange/exchange_test.h"

namespace as {
namespace {

constexpr char kAddress[] = "anna@example.org";

// The namespaces are made up, so the parser must not depend on them. The address is left empty, so
// a find has to report the one that was asked for.
std::string MakeAnswer(const std::string& action) {
  return R"(<?xml version="1.0"?><Autodiscover xmlns="a"><Response xmlns="b"><User><EMailAddress/></User><Action>)" +
         action + "</Action></Response></Autodiscover>";
}

// The second server is of another type; the right one has to be chosen by type.
std::string MakeServer(const std::string& url) {
  return MakeAnswer("<Settings><Server><Type>MobileSync</Type><Url>" + url +
                    "</Url></Server><Server><Type>CertEnroll</Type><Url>https://cert</Url></Server></Settings>");
}

class AutoDiscoverTest : public ExchangeTest {
 protected:
  // The servers are members and already listen here, so their ports are known. Hosts are told
  // apart by the Host header alone, as all encrypted ones share a port.
  AutoDiscoverTest() {
    const std::string encrypted = "127.0.0.1:" + std::to_string(encrypted_.port());
    StartNetwork({{"example.org:443", encrypted},
                  {"autodiscover.example.org:443", encrypted},
                  {"other.org:443", encrypted},
                  {"autodiscover.example.org:80", "127.0.0.1:" + std::to_string(open_.port())}});
  }

  test::HttpAnswer Answer(const std::string& scheme, const test::HttpRequest& request) {
    const std::string login = request.Header("authorization");
    // Cuts off "Basic " with its six characters. A login that cannot be decoded becomes "?", so it
    // does not pass for none.
    const std::string name = login.empty() ? "" : platform::crypto::Base64Decode(login.substr(6)).value_or("?");
    const std::string address = scheme + request.Header("host");
    // With "/zh" a request for "/Autodiscover/…" is led to "/zh/Autodiscover/…". An empty folder
    // is the start of every target, so then nobody is led. Neither these redirects nor the next
    // line's answers get into asked_.
    if (!request.target.starts_with(folder_)) return LeadTo(address + folder_ + request.target);
    // A 401 for a path that does not exist shows that the site wants a login whatever is asked, so
    // its other 401s say nothing about Exchange.
    if (request.target.ends_with("/nothing-is-here")) return {is_closed_ ? 401 : 404};
    // Without a login the entry ends in a blank, which the tests use to show that no password was
    // sent.
    asked_.push_back(address + " " + name);
    const auto answer = answers_.find(address);
    if (answer == answers_.end()) return {404};
    return answer->second(request, name);
  }
  static std::function<test::HttpAnswer(const test::HttpRequest&, const std::string&)> Say(test::HttpAnswer answer) {
    return [answer](const test::HttpRequest&, const std::string&) { return answer; };
  }
  static test::HttpAnswer LeadTo(const std::string& url) { return {302, "", {"Location: " + url}}; }

  std::string Discover(const AutoDiscover::Trust& trust = {.asks_openly = true}) {
    asked_.clear();
    // Empty means still waiting; an outcome has at least a code and two blanks.
    std::string result;
    AutoDiscover search(kAddress, "secret", trust);
    search.Start([&](AutoDiscover::Code code, const std::string& address, const std::string& url) {
      result = std::to_string(code) + " " + address + " " + url;
    });
    EXPECT_TRUE(test::RunUntil([&] { return !result.empty(); }, 20'000));
    return result;
  }

  // What the servers' handlers use stands before the servers and is therefore destroyed after
  // them.
  std::map<std::string, std::function<test::HttpAnswer(const test::HttpRequest&, const std::string& login)>> answers_;
  std::vector<std::string> asked_;  // address and login of each
  std::string folder_;              // below which everybody is led
  bool is_closed_ = false;          // wants a login, whatever is asked
  test::HttpServer open_{[this](const test::HttpRequest& request) { return Answer("http://", request); }};
  // One certificate names all three hosts, so each of them passes the check on the same port.
  test::HttpServer encrypted_{
      [this](const test::HttpRequest& request) { return Answer("https://", request); },
      test::CertificateAuthority::Get().Issue("DNS:example.org,DNS:autodiscover.example.org,DNS:other.org")};
};

TEST_F(AutoDiscoverTest, AsksOneAfterTheOtherAndLogsInWhenItMust) {
  EXPECT_EQ(Discover(), "2  ");
  EXPECT_THAT(asked_, testing::ElementsAre("https://example.org ", "https://autodiscover.example.org ",
                                           "http://autodiscover.example.org "));

  // Without this consent a 401 would end the search with the question to the user instead of a
  // login.
  const AutoDiscover::Trust agreed = {.hosts = {"example.org"}, .asks_openly = true};
  answers_["https://example.org"] = [](const test::HttpRequest&, const std::string& login) -> test::HttpAnswer {
    return login == "anna@example.org:secret" ? test::HttpAnswer{200, MakeServer("https://mail.example.org/as")}
                                              : test::HttpAnswer{401};
  };
  EXPECT_EQ(Discover(agreed), "0 anna@example.org https://mail.example.org/as");
  // First without a login, then with the short name, then with the whole address, which this
  // server takes.
  EXPECT_THAT(asked_, testing::ElementsAre("https://example.org ", "https://example.org anna:secret",
                                           "https://example.org anna@example.org:secret"));
  answers_["https://example.org"] = Say({401});
  EXPECT_EQ(Discover(agreed), "1  ");
  // When both names are refused the search ends; the autodiscover host is not tried with the same
  // password.
  EXPECT_EQ(asked_.size(), 3u);
}

TEST_F(AutoDiscoverTest, WhoOnlyWantsALoginMayBeAnyWebsite) {
  answers_["https://example.org"] = Say({401});
  EXPECT_EQ(Discover(), "3  example.org");
  EXPECT_THAT(asked_, testing::ElementsAre("https://example.org "));
  is_closed_ = true;  // to everybody: the user need not be asked
  for (const char* const folder : {"", "/zh"}) {
    folder_ = folder;
    EXPECT_EQ(Discover(), "2  ") << folder;
    EXPECT_THAT(asked_, testing::Each(testing::EndsWith("example.org "))) << folder;
    EXPECT_GE(asked_.size(), 2u) << folder;
  }
  // example.org is passed over again, as is_closed_ still holds. A host called autodiscover is
  // worth the question to the user all the same.
  answers_["https://autodiscover.example.org"] = Say({401});
  EXPECT_EQ(Discover(), "3  autodiscover.example.org");
}

TEST_F(AutoDiscoverTest, IsLedOnButNeverToAnOpenLineNorForEver) {
  const std::string path = "/Autodiscover/Autodiscover.xml";
  // Stays for all cases, so whoever is led to other.org finds a server there.
  answers_["https://other.org"] = Say({200, MakeServer("https://mail.example.org/as")});
  const std::string found = "0 anna@example.org https://mail.example.org/as", none = "2  ";
  struct Case {
    std::string title, host;
    test::HttpAnswer answer;
    std::string result;
  };
  // Each case gives one host an answer while the other hosts of the domain say 404. In the first,
  // both encrypted hosts know nothing, the open one leads to other.org, and that names the server.
  const Case cases[] = {
      {"an open address only leads on", "http://autodiscover.example.org", LeadTo("https://other.org" + path), found},
      {"it could say anything",
       "http://autodiscover.example.org",
       {200, MakeServer("https://mail.example.org/as")},
       none},
      {"nor may it ask for a password", "http://autodiscover.example.org", {401}, none},
      {"to an open line", "https://example.org", LeadTo("http://autodiscover.example.org" + path), none},
      {"in a circle", "https://example.org", LeadTo("https://example.org" + path), none},
      {"an open server", "https://example.org", {200, MakeServer("http://mail/as")}, none},
      {"an answer leads on, without a server",
       "https://example.org",
       {200, MakeAnswer("<Action>redirectUrl</Action><RedirectUrl>https://other.org" + path + "</RedirectUrl>")},
       found},
      {"… to an open line",
       "https://example.org",
       {200, MakeAnswer("<RedirectUrl>http://autodiscover.example.org" + path + "</RedirectUrl>")},
       none},
      {"… in a circle", "https://example.org", {200, MakeAnswer("<Redirect>anna@example.org</Redirect>")}, none},
      {"no answer at all", "https://example.org", {200, "<html>Welcome"}, none},
  };
  for (const Case& each : cases) {
    answers_[each.host] = Say(each.answer);
    EXPECT_EQ(Discover({.hosts = {"other.org"}, .asks_openly = true}), each.result) << each.title;
    // The limit shows that circles are left.
    EXPECT_LE(asked_.size(), 10u) << each.title;
    answers_.erase(each.host);
  }

  // The mailbox has another address.
  answers_["https://example.org"] = [](const test::HttpRequest& request, const std::string&) {
    // Decides by the address in the question: the old one is sent on, the new one gets a server.
    const bool is_new = request.body.contains("<EMailAddress>anna@other.org<");
    return test::HttpAnswer{
        200, is_new ? MakeServer("https://mail.example.org/as") : MakeAnswer("<Redirect>anna@other.org</Redirect>")};
  };
  EXPECT_EQ(Discover(), "0 anna@other.org https://mail.example.org/as");
}

TEST_F(AutoDiscoverTest, AStrangerGetsNothingBeforeTheUserHasAgreed) {
  const std::string path = "/Autodiscover/Autodiscover.xml", stranger = "3  other.org";
  answers_["https://other.org"] = [](const test::HttpRequest&, const std::string& login) -> test::HttpAnswer {
    return login.empty() ? test::HttpAnswer{401} : test::HttpAnswer{200, MakeServer("https://mail.other.org/as")};
  };
  // The ways to a stranger: led there by an open or an encrypted host, by the content of an
  // answer, or by a server address that itself lies there.
  const std::pair<std::string, test::HttpAnswer> ways[] = {
      {"http://autodiscover.example.org", LeadTo("https://other.org" + path)},
      {"https://autodiscover.example.org", LeadTo("https://other.org" + path)},
      {"https://example.org", {200, MakeAnswer("<RedirectUrl>https://other.org" + path + "</RedirectUrl>")}},
      {"https://example.org", {200, MakeServer("https://other.org/as")}},
  };
  for (const auto& [host, answer] : ways) {
    SCOPED_TRACE(host);
    answers_[host] = Say(answer);
    EXPECT_EQ(Discover(), stranger);
    // other.org was not contacted at all, not even without a login.
    EXPECT_THAT(asked_, testing::Each(testing::HasSubstr("example.org ")));
    // In the last way the answer itself names the server, "other.org/as". In the others other.org
    // is asked, gets a login and names "mail.other.org/as".
    const bool tells_server = answer.body.contains("MobileSync");
    EXPECT_EQ(Discover({.hosts = {"other.org"}, .asks_openly = true}),
              std::string("0 anna@example.org https://") + (tells_server ? "other.org/as" : "mail.other.org/as"));
    answers_.erase(host);
  }
  // An open line can name hosts of the own domain, too, that belong to somebody else.
  answers_["http://autodiscover.example.org"] = Say(LeadTo("https://example.org/~bert"));
  EXPECT_EQ(Discover(), "3  example.org");
  // With a default Trust the open host's redirect plays no part, and nothing is found.
  EXPECT_EQ(Discover({}), "2  ");
}

}  // namespace
}  // namespace as
