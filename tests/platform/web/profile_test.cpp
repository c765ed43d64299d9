/*
 * Checks what profiles send over the network and what the engine writes to its log. For the
 * network an HttpServer plays the site or the proxy, and the tests read the raw requests that it
 * recorded. For the log they open a page that causes messages and poll web.log until the last one
 * expected is there, then look for what must and must not be in it.
 */
#include <gmock/gmock.h>

#include "platform/web/web_engine.h"
#include "tests/platform/web/browser.h"
#include "tests/platform/web/http_server.h"
#include "tests/support/becomes.h"

using platform::web::WebProfile;
using platform::web::WebProxy;
using test::Browser;
using test::HttpServer;
using testing::HasSubstr;
using testing::Not;

namespace {

TEST(Profile, OwnOneKeepsNoCookiesAndNamesTheProduct) {
  HttpServer site([](const std::string&) { return HttpServer::Page("", "Set-Cookie: reader=5\r\n"); });
  Browser browser;
  ASSERT_TRUE(browser.Open(site.Url("/")));
  ASSERT_TRUE(browser.Open(site.Url("/again")));
  // The first answer has set the cookie, so this second visit would bring it back if the profile
  // kept it.
  const std::string last = site.requests().back();
  EXPECT_THAT(last, Not(HasSubstr("reader")));
  EXPECT_THAT(last, HasSubstr(" QuorvanePC/1.2 Safari/"));
  EXPECT_THAT(last, Not(HasSubstr("QtWebEngine")));
  EXPECT_THAT(last, HasSubstr("Accept-Language: de,en;q=0.5\r\n"));
  EXPECT_EQ(browser.Eval("document.cookie = 'a=b'; document.cookie"), "");
}

TEST(Profile, PrivateOnesHaveTheirOwnCookies) {
  HttpServer site([](const std::string&) {
    return HttpServer::Page("", "Set-Cookie: session=5; HttpOnly\r\nSet-Cookie: deep=1; Path=/deep\r\n");
  });
  const auto phone = WebProfile::MakePrivate("Phone/1"), plain = WebProfile::MakePrivate("");
  // A name ends at the first "=", so the second cookie has the value "a=b".
  phone->AddCookies(site.Url("/login"), "first=1; second=a=b");
  Browser browser({.profile = phone});
  ASSERT_TRUE(browser.Open(site.Url("/")));
  EXPECT_THAT(site.requests().back(), HasSubstr("Cookie: first=1; second=a=b\r\n"));
  EXPECT_THAT(site.requests().back(), HasSubstr("User-Agent: Phone/1\r\n"));
  // Two cookies added above and two from the site make four. "/deep/er" lies below the path
  // "/deep"; "/deeper" only begins with the same letters and gets three.
  EXPECT_TRUE(test::Becomes([&] { return phone->GetCookies(site.Url("/deep/er")).size(); }, 4));
  EXPECT_THAT(phone->GetCookies(site.Url("/deeper")),
              testing::UnorderedElementsAre("first=1", "second=a=b", "session=5"));
  EXPECT_TRUE(phone->GetCookies("http://127.0.0.2/").empty());

  Browser other({.profile = plain});
  ASSERT_TRUE(other.Open(site.Url("/")));
  EXPECT_THAT(site.requests().back(), Not(HasSubstr("Cookie:")));
  EXPECT_THAT(site.requests().back(), HasSubstr("User-Agent: " + platform::web::PlainUserAgent() + "\r\n"));
}

TEST(Profile, PagesTravelThroughTheProxy) {
  constexpr char kAllowed[] = "Proxy-Authorization: Basic dXNlcjpzZWNyZXQ=";  // user:secret
  HttpServer proxy([&](const std::string& request) {
    // Without the right header the proxy answers 407, and the browser has to ask again with user
    // and password. It never looks for mail.example, as the proxy gives the page itself.
    if (request.find(kAllowed) != std::string::npos) return HttpServer::Page("<p id=from>proxy</p>");
    return HttpServer::Page("", "Proxy-Authenticate: Basic realm=\"here\"\r\n", "407 Who are you");
  });
  WebProxy settings = {WebProxy::kHttp, "127.0.0.1", "user", "secret", static_cast<uint16_t>(proxy.port())};
  EXPECT_TRUE(platform::web::SetProxy(settings));
  {
    Browser browser({.profile = WebProfile::MakePrivate("")});
    ASSERT_TRUE(browser.Open("http://mail.example/"));
    EXPECT_EQ(browser.Eval("document.getElementById('from').textContent"), "proxy");
    EXPECT_THAT(proxy.requests().back(), HasSubstr("GET http://mail.example/ HTTP/1.1"));
  }
  settings.password = "wrong";
  EXPECT_TRUE(platform::web::SetProxy(settings));
  {
    Browser browser({.profile = WebProfile::MakePrivate("")});
    ASSERT_TRUE(browser.Open("http://mail.example/"));
    // The page with status 200 goes only to the right password.
    EXPECT_NE(browser.status, 200);
  }
  settings.kind = WebProxy::kSocks4;
  EXPECT_FALSE(platform::web::SetProxy(settings));
  {
    // Settings that are refused must not send pages out directly: the load has to end in an error.
    Browser browser({.profile = WebProfile::MakePrivate("")});
    ASSERT_TRUE(browser.Open("http://mail.example/"));
    EXPECT_EQ(browser.error, -130);  // the proxy does not answer
  }
  // The proxy is not tied to one Browser or profile, so it would outlast this test.
  EXPECT_TRUE(platform::web::SetProxy({}));
}

TEST(Profile, ErrorsOfPagesAreLogged) {
  test::AddPage("noisy", "<script>console.log('quiet'); console.error('x'.repeat(500)); nothing.at.all</script>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("noisy?secret")));
  const std::string log = test::EngineFolder() + "/web.log";
  // The exception comes last in the script, so the messages before it should be in the log by
  // then.
  EXPECT_TRUE(test::RunUntil([&] { return test::ReadText(log).find("nothing is not defined") != std::string::npos; }));
  const std::string lines = test::ReadText(log);
  EXPECT_THAT(lines, HasSubstr("noisy(1) Uncaught ReferenceError"));
  EXPECT_THAT(lines, Not(HasSubstr("secret")));
  EXPECT_THAT(lines, Not(HasSubstr("quiet")));
  // Of the 500 letters between 150 and 200 may stay in one run: long messages are cut.
  EXPECT_THAT(lines, HasSubstr(std::string(150, 'x')));
  EXPECT_THAT(lines, Not(HasSubstr(std::string(201, 'x'))));
}

// Feedback takes the log along.
TEST(Profile, TheLogDoesNotSayWhatMailsLoad) {
  const std::string log = test::EngineFolder() + "/web.log";
  // The log already holds lines of earlier tests; only what comes after this point is looked at.
  const size_t before = test::ReadText(log).size();
  // The policy does not name data:, so the inline picture is refused, which gives the message
  // checked below. 'unsafe-inline' lets the last script run, and onload waits for the pictures, so
  // "the end" follows their messages.
  test::AddPage("mail",
                "<meta http-equiv=Content-Security-Policy content=\"img-src http:; script-src 'unsafe-inline'\">"
                "<img src='https://shop.example/pixel.gif?reader=lin'><img "
                "src='data:image/png;base64,pixel'><script>onload = () => console.error('the end')</script>");
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("mail")));
  ASSERT_TRUE(test::RunUntil([&] { return test::ReadText(log).find("the end") != std::string::npos; }));
  const std::string lines = test::ReadText(log).substr(before);
  EXPECT_THAT(lines, HasSubstr("Refused to load the image '…'"));
  for (const char* trace : {"pixel", "reader", "shop"}) EXPECT_THAT(lines, Not(HasSubstr(trace)));
}

}  // namespace
