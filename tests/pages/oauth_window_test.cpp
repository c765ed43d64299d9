/*
 * Checks the ways in which the OAuth window ends: with a code, a refusal, an answer it cannot use,
 * or the user closing or leaving it. Open shows the window and records each call of its callback
 * in results_; the tests steer the page by script and wait for that list to grow. Local servers
 * play the provider and the foreign pages, so a test can also prove that a page was not allowed to
 * end the login or was not even contacted.
 */
#include "ui/web_login/oauth_window.h"

#include <gmock/gmock.h>

#include "tests/pages/web_login_support.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace ui {
namespace {

class OAuthWindowTest : public WebLoginTest {
 protected:
  OAuthWindow* Open(int kind) {
    // A test may open several windows in turn; clearing lets WaitForResult count from zero for
    // each of them.
    results_.clear();
    ShowOAuthWindow(0, kUser, oauth::GetProvider(kind).value(),
                    [this](int result, const std::string& code, const std::string& address) {
                      results_.push_back({result, code, address});
                    });
    return test::FindOpen<OAuthWindow>();
  }
  // Waits for at least this many results. Surplus ones do not fail here, so a test that allows
  // just one has to check the size itself.
  testing::AssertionResult WaitForResult(size_t count = 1) {
    return test::Becomes([&] { return results_.size(); }, testing::Ge(count), 20000);
  }

  struct Told {
    int result;
    std::string code, address;
  };
  std::vector<Told> results_;
};

TEST_F(OAuthWindowTest, APermissionIsGivenOnTheProvidersOwnPage) {
  for (const int kind : {oauth::kGoogle, oauth::kMicrosoft}) {
    SCOPED_TRACE(kind);
    OAuthWindow* const window = Open(kind);
    SignIn(window);  // also the second time: logins share no cookies
    EXPECT_EQ(test::TextOf(window, "label_host"), "localhost");
    EXPECT_EQ(test::TextOf(window, "label_about"), "Letterbox 的登录页面");
    test::SavePicture(window->GetHandle(), "web_login_" + std::to_string(kind));
    Answer(window, "yes");
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(results_[0].result, OAuthWindow::kAuthorised);
    // The provider makes up the code, so only its length can be checked.
    EXPECT_GT(results_[0].code.size(), 10u);
    EXPECT_EQ(results_[0].address, kUser);
    // Until the login is finished the window says so; the user may give up.
    EXPECT_EQ(test::TextOf(window, "label_host"), "正在完成登录");
    EXPECT_FALSE(ViewOf(window)->IsBrowserVisible());
    test::SavePicture(window->GetHandle(), "web_login_finishing");
    test::act::Close(window->GetHandle());
    // The same window calls back a second time: results_[0] is the permission, results_[1] the
    // user giving up while the login was being finished.
    ASSERT_TRUE(WaitForResult(2));
    EXPECT_EQ(results_[1].result, OAuthWindow::kClosed);
  }
}

TEST_F(OAuthWindowTest, ARefusalEndsIt) {
  for (const int kind : {oauth::kGoogle, oauth::kMicrosoft}) {
    SCOPED_TRACE(kind);
    OAuthWindow* const window = Open(kind);
    SignIn(window);
    Answer(window, "no");
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(results_[0].result, OAuthWindow::kDenied);
    EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<OAuthWindow>(); }));
    // Counted only after the window has gone, so a further result from its closing would be
    // noticed.
    EXPECT_EQ(results_.size(), 1u);
  }
}

// Another page than the provider's may send to the same addresses.
TEST_F(OAuthWindowTest, OnlyTheProviderEndsItAndOnlyEncryptedPagesOpen) {
  // This server has a certificate for its address, so its pages do open in the window; they differ
  // from the provider's by their host alone. "/forward" redirects to the address that carries a
  // code, any other target gives a page with the element "other".
  test::HttpServer other(
      [](const test::HttpRequest& request) {
        const bool forwards = request.target == "/forward";
        return forwards ? test::HttpAnswer{.code = 302, .headers = {"Location: urn:ietf:wg:oauth:2.0:oob?code=evil"}}
                        : test::HttpAnswer{.body = "<p id=other>other"};
      },
      test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  OAuthWindow* window = Open(oauth::kMicrosoft);
  ASSERT_TRUE(WaitForPage(window));
  EXPECT_TRUE(test::IsShown(window, "box_note")) << "who gets the password";
  const auto go = [&](const std::string& url) { Eval(window, "location.href = '" + url + "'; ''"); };
  go(other.Url("/page"));
  ASSERT_TRUE(WaitFor(window, "document.getElementById('other')"));
  EXPECT_EQ(test::TextOf(window, "label_host"), "127.0.0.1");
  EXPECT_EQ(test::TextOf(window, "label_about"), "127.0.0.1 的页面");
  EXPECT_FALSE(test::IsShown(window, "box_note"));
  // A foreign page tries three ways to hand over a code: by script, by a redirect of its server,
  // and by the provider's approval path on its own host. %3D is "=", so the last one reads
  // "code=evil".
  go("urn:ietf:wg:oauth:2.0:oob?code=evil");
  go(other.Url("/forward"));
  go(other.Url("/o/oauth2/approval?response=code%3Devil"));
  // That nothing happens can only be shown by waiting; here a timeout is the expected outcome.
  EXPECT_FALSE(test::RunUntil([&] { return !results_.empty(); }, 1500));

  // Without a certificate this server speaks plain HTTP. The count of connections below shows that
  // the window stopped before it contacted the server, not just that it hid the page.
  test::HttpServer open([](const auto&) { return test::HttpAnswer{.body = "<input type=password>"}; });
  go(open.Url("/"));
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window, "icon_unsafe"); }));
  EXPECT_FALSE(ViewOf(window)->IsBrowserVisible());
  EXPECT_EQ(open.connections(), 0);
  test::SavePicture(window->GetHandle(), "web_login_unsafe");
  test::Click(window, "btn_ok");  // back to the page that led there
  EXPECT_TRUE(ViewOf(window)->IsBrowserVisible());
  EXPECT_TRUE(results_.empty());
}

// It would show the mails of whoever got that permission, and take the user's own.
TEST_F(OAuthWindowTest, APermissionThatThisWindowHasNotAskedForIsRefused) {
  OAuthWindow* const window = Open(oauth::kGoogle);
  ASSERT_TRUE(WaitForPage(window));
  // The relative address stays on the provider's host, so the sender is the right one. Decoded,
  // the response is "code=evil&state=evil"; the state is not the one this window sent, so the
  // result is kUnusable and the code is withheld.
  Eval(window, "location.href = '/o/oauth2/approval?response=code%3Devil%26state%3Devil'; ''");
  ASSERT_TRUE(WaitForResult());
  EXPECT_EQ(results_[0].result, OAuthWindow::kUnusable);
  EXPECT_EQ(results_[0].code, "");
}

TEST_F(OAuthWindowTest, APageThatFailsIsTriedAgain) {
  // The order has to be given before the window opens, since opening it already requests the page.
  provider_.Order(R"({"status":502,"slow":1})");
  OAuthWindow* const window = Open(oauth::kGoogle);
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window, "oauth_page_loading"); }));
  ASSERT_TRUE(test::RunUntil([&] { return test::IsShown(window, "btn_refresh_pages"); }, 20000));
  EXPECT_EQ(test::TextOf(window, "load_failed_error_text"), "HTTP 502");
  test::SavePicture(window->GetHandle(), "web_login_failed");
  // Changed before the click, or the new attempt would meet the 502 again.
  provider_.Order(R"({"status":200,"slow":1})");
  test::Click(window, "btn_refresh_pages");
  EXPECT_TRUE(test::RunUntil([&] { return test::IsShown(window, "oauth_page_loading"); }));
  test::SavePicture(window->GetHandle(), "web_login_opening");
  EXPECT_TRUE(WaitForPage(window));
  EXPECT_TRUE(WaitFor(window, "document.querySelector('[name=passwd]')"));
  EXPECT_FALSE(test::IsShown(window, "oauth_page_loading"));
  // On a page that has loaded, this button ends the window with kReturned. On the note about an
  // unsafe page it only leads back and gives no result.
  test::Click(window, "btn_ok");
  ASSERT_TRUE(WaitForResult());
  EXPECT_EQ(results_[0].result, OAuthWindow::kReturned);
}

}  // namespace
}  // namespace ui
