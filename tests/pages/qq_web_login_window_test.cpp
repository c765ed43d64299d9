#include "ui/web_login/qq_web_login_window.h"

#include <gmock/gmock.h>

#include <mutex>

#include "tests/pages/web_login_support.h"
#include "tests/peers/http_server.h"

namespace ui {
namespace {

// The way through the pages of QQ mail, which give a code where IMAP is switched on.
TEST_F(WebLoginTest, ACodeIsTakenFromQQMailsSettingsUntilOneIsGood) {
  constexpr char kLogin[] = "<input name=u><a id=in href='/cgi-bin/frame_html?sid=S1&lang=zh'>登录</a>";
  constexpr char kSettings[] = R"(<meta charset=utf-8><input type=checkbox name=imapSwitch>
      <div><p>授权码</p><p id=code></p></div><div><p>其他</p><p>abcd abcd abcd abcd</p></div>)";
  std::mutex lock;
  std::vector<std::string> asked;
  test::HttpServer site(
      [&](const test::HttpRequest& request) {
        std::lock_guard guard(lock);
        asked.push_back(request.target);
        return test::HttpAnswer{.body = request.target.starts_with("/cgi-bin/loginpage") ? kLogin : kSettings,
                                .headers = {"Content-Type: text/html; charset=utf-8"}};
      },
      test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  const std::string host = site.Url("");
  shared::SetServiceSettings(shared::JsonRead(R"({"qq_mail":{"web":")" + host + R"(","settings":")" + host + "\"}}"));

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
  ASSERT_TRUE(test::RunUntil([&] { return ViewOf(window) && ViewOf(window)->IsBrowserVisible(); }, 20000));
  EXPECT_TRUE(WaitFor(window, "document.querySelector('[name=u]').value === " + shared::JsonWrite(kAddress)));
  Eval(window, "document.getElementById('in').click(); ''");
  ASSERT_TRUE(WaitFor(window, "document.getElementById('code')"));
  {
    std::lock_guard guard(lock);
    EXPECT_EQ(asked.back(), "/cgi-bin/frame_html?t=frame_html&url=/cgi-bin/setting4?fun=list&sid=S1");
  }
  const auto show = [&](const std::string& code) {
    Eval(window, "document.getElementById('code').textContent = '" + code + "'; ''");
  };
  show("wron gcod ewro ngco");
  ASSERT_TRUE(test::RunUntil([&] { return given.size() == 1; }));
  EXPECT_EQ(given[0].address, kAddress);
  EXPECT_EQ(given[0].credential, "wrongcodewrongco");
  given[0].reply("STRID_LOGIN_ERROR_AUTHFAIL");
  EXPECT_TRUE(WaitFor(window, "document.body.textContent.includes('没有通过验证')"));
  show("good good good good");
  ASSERT_TRUE(test::RunUntil([&] { return given.size() == 2; }));
  EXPECT_EQ(given[1].credential, "goodgoodgoodgood");
  given[1].reply("");
  ASSERT_TRUE(test::RunUntil([&] { return given.size() == 3; }));
  EXPECT_EQ(given[2].credential + given[2].address, "");
  EXPECT_FALSE(test::FindOpen<QQWebLoginWindow>());
}

}  // namespace
}  // namespace ui
