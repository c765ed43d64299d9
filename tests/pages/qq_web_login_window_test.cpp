/*
 * Tests the window that logs in to QQ mail on the web and reads the authorisation code from the
 * settings page. A local server plays the site: the login page leads to a session, the window goes
 * on to the settings by itself, and the tests then write a code into that page. The first test
 * answers the window directly through its reply callback; the second goes the whole way from the
 * login window to an account, with a local mail server judging the code.
 */
#include "ui/web_login/qq_web_login_window.h"

#include <gmock/gmock.h>

#include <mutex>

#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "protocol/config/local_config.h"
#include "tests/pages/web_login_support.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "ui/login_window/login_window.h"

namespace ui {
namespace {

// The pages of QQ mail, which give a code where IMAP is switched on.
class QQWebLoginTest : public WebLoginTest {
 protected:
  void SetUp() override {
    WebLoginTest::SetUp();
    const std::string host = site_.Url("");
    // The raw strings join up to {"qq_mail":{"web":"<host>","settings":"<host>"}}, so login and
    // settings both lead to site_. It has to be set before a window opens.
    shared::SetServiceSettings(shared::JsonRead(R"({"qq_mail":{"web":")" + host + R"(","settings":")" + host + "\"}}"));
  }

  test::HttpAnswer Serve(const test::HttpRequest& request) {
    constexpr char kLogin[] = "<input name=u><a id=in href='/cgi-bin/frame_html?sid=S1&lang=zh'>登录</a>";
    // The code is empty at first, so nothing can be taken before ShowCode runs. The second block
    // holds letters in the same four groups under another heading; taking those would give a wrong
    // credential.
    constexpr char kSettings[] = R"(<meta charset=utf-8><input type=checkbox name=imapSwitch>
        <div><p>授权码</p><p id=code></p></div><div><p>其他</p><p>abcd abcd abcd abcd</p></div>)";
    // The server answers while the test runs, so last_ is written and read under the lock.
    std::lock_guard guard(lock_);
    last_ = request.target;
    return {.body = request.target.starts_with("/cgi-bin/loginpage") ? kLogin : kSettings,
            .headers = {"Content-Type: text/html; charset=utf-8"}};
  }
  // Up to the settings.
  void LogIn(QQWebLoginWindow* window, const std::string& address) {
    ASSERT_TRUE(WaitForPage(window));
    // The window has to fill in the address itself. JsonWrite quotes it for the script, which
    // matters for an address with quotes in it.
    EXPECT_TRUE(WaitFor(window, "document.querySelector('[name=u]').value === " + shared::JsonWrite(address)));
    Eval(window, "document.getElementById('in').click(); ''");
    ASSERT_TRUE(WaitFor(window, "document.getElementById('code')"));
    std::lock_guard guard(lock_);
    // The link in the login page leads to frame_html with sid=S1. That the last request is for
    // setting4 shows that the window picked the session id out of that address and went on alone.
    EXPECT_EQ(last_, "/cgi-bin/frame_html?t=frame_html&url=/cgi-bin/setting4?fun=list&sid=S1");
  }
  static void ShowCode(QQWebLoginWindow* window, const std::string& code) {
    Eval(window, "document.getElementById('code').textContent = '" + code + "'; ''");
  }
  static bool IsRefused(QQWebLoginWindow* window) {
    return WaitFor(window, "document.body.textContent.includes('没有通过验证')");
  }

  std::mutex lock_;
  std::string last_;
  // Declared last, so the server is destroyed before the lock and the string that Serve uses.
  test::HttpServer site_{std::bind_front(&QQWebLoginTest::Serve, this),
                         test::CertificateAuthority::Get().Issue("IP:127.0.0.1")};
};

TEST_F(QQWebLoginTest, ACodeIsTakenFromTheSettingsUntilOneIsGood) {
  struct Given {
    std::string address, credential;
    QQWebLoginWindow::Reply reply;
  };
  std::vector<Given> given;
  const char kAddress[] = "o'hara\"+{}@qq.com";  // goes into a script
  ShowQQWebLoginWindow(
      0, kAddress,
      [&](const std::string& address, const std::string& credential, const QQWebLoginWindow::Reply& reply) {
        given.push_back({address, credential, reply});
      },
      true);
  auto* const window = test::FindOpen<QQWebLoginWindow>();
  LogIn(window, kAddress);
  ShowCode(window, "wron gcod ewro ngco");
  ASSERT_TRUE(test::Becomes([&] { return given.size(); }, 1));
  EXPECT_EQ(given[0].address, kAddress);
  // The page shows the code in groups; the blanks are removed, so "wron gcod ewro ngco" becomes
  // the 16 letters "wrongcodewrongco".
  EXPECT_EQ(given[0].credential, "wrongcodewrongco");
  // A reply that is not empty names an error: the window stays open, says so in the page and takes
  // the next code that appears.
  given[0].reply("STRID_LOGIN_ERROR_AUTHFAIL");
  EXPECT_TRUE(IsRefused(window));
  ShowCode(window, "good good good good");
  ASSERT_TRUE(test::Becomes([&] { return given.size(); }, 2));
  EXPECT_EQ(given[1].credential, "goodgoodgoodgood");
  // An empty reply means success. The window then closes and calls back one last time with address
  // and credential both empty.
  given[1].reply("");
  ASSERT_TRUE(test::Becomes([&] { return given.size(); }, 3));
  EXPECT_EQ(given[2].credential + given[2].address, "");
  EXPECT_FALSE(test::FindOpen<QQWebLoginWindow>());
}

TEST_F(QQWebLoginTest, AnAccountIsAddedWithTheCodeOfThePage) {
  constexpr char kAddress[] = "anna@qq.com", kCode[] = "goodgoodgoodgood";
  test::SetNetwork(true);
  config::SetAppString("QQLogin", R"({"qqLoginA":1,"qqLoginB":0,"qqLoginC":0})");
  test::Dovecot mails;
  // The mail server knows this address with kCode only, so the wrong code further down is refused
  // by a real login attempt.
  mails.AddUser(kAddress, kCode);
  ServerConfig servers;
  servers.imap_server = servers.smtp_server = "127.0.0.1";
  servers.imap_port = mails.imaps_port();
  servers.smtp_port = 1;
  servers.imap_security = servers.smtp_security = entity::ConnectionSecurity::TLS;
  servers.imap_count = servers.smtp_count = 1;
  // Sends logins for the domain qq.com to the local server instead of the public one.
  LocalConfig::GetInstance()->SetTableForTests({{"qq.com", servers}});

  std::string heard;
  // A window closed without success leaves "closed", which cannot be mistaken for the address.
  ShowLoginWindow([&heard](bool success, const std::string& address) { heard = success ? address : "closed"; });
  test::act::Settle();
  auto* const login = test::FindOpen<LoginWindow>();
  test::act::Type(kAddress);
  // The typed address alone switches the login window over: the button offers to fetch a code and
  // the password field is hidden.
  EXPECT_EQ(test::TextOf(login, "btn_login"), "获取授权码");
  EXPECT_FALSE(test::IsShown(login, "password_edit"));
  test::SavePicture(login->GetHandle(), "qq_login");
  test::act::Press(platform::kKeyReturn);
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<QQWebLoginWindow>(); }));
  auto* const window = test::FindOpen<QQWebLoginWindow>();
  LogIn(window, kAddress);
  test::SavePicture(window->GetHandle(), "qq_settings");
  ShowCode(window, "wrongcodewrongco");
  EXPECT_TRUE(IsRefused(window));  // it is told there, not in the window behind
  EXPECT_FALSE(platform::IsVisible(login->GetHandle()));
  ShowCode(window, kCode);
  EXPECT_TRUE(test::Becomes([&] { return heard; }, kAddress, 30000));
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<QQWebLoginWindow>(); }));
  // The code from the page is kept as the IMAP password of the new account.
  EXPECT_EQ(cache::FindAccountByEmail(kAddress)->config.IMAPServerConfig->pass, kCode);
}

}  // namespace
}  // namespace ui
