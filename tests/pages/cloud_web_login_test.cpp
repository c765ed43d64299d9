/*
 * Drives the web page on which an account of another service logs in to the cloud account, against
 * local HTTPS servers. The first test checks which addresses the window accepts as a finished
 * login and what it hands to its callback. The second runs whole logins through the page: a first
 * login, a logout, a login after a refusal, and then the binding of a second service, with its
 * questions and an error of the server. Callbacks collect their results in vectors, so the tests
 * can also see that nothing came too early or twice.
 */
#include <gmock/gmock.h>

#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "shared/service_settings.h"
#include "tests/pages/web_login_support.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/login_window/tavik_third_login_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// The page of the cloud account, on which an account of another service logs in.
TEST_F(WebLoginTest, OnlyTheCloudAccountsOwnPageHandsInALogin) {
  const auto serve = [](const test::HttpRequest& request) {
    // The page shows the path without its query, and its id lets the test see that a document has
    // arrived.
    return test::HttpAnswer{.body = "<p id=page>" + request.target.substr(0, request.target.find('?'))};
  };
  test::HttpServer cloud(serve, test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  // Both servers have a certificate for the same host and differ only in their port, so comparing
  // host names would not keep the other one out.
  test::HttpServer other(serve, test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  shared::Json settings = shared::Json::Object{{"cloud_login_key", "k"}};
  settings.SetPath("web_services.cloud_login", cloud.Url(""));
  shared::SetServiceSettings(settings);

  std::vector<std::string> infos;
  TavikThirdLoginWindow::Reply reply;
  ShowTavikThirdLoginWindow(0, 2, [&](const std::string& info, const TavikThirdLoginWindow::Reply& answer) {
    infos.push_back(info);
    reply = answer;
  });
  auto* const window = test::FindOpen<TavikThirdLoginWindow>();
  const auto go = [&](const std::string& url) { Eval(window, "location.href = '" + url + "'; ''"); };
  ASSERT_TRUE(WaitFor(window, "document.getElementById('page')"));
  EXPECT_EQ(Eval(window, "location.search"), "?state=weixin&product=11");
  // Each address misses one condition: the first has another origin, the second another key, and
  // the third has the right path only inside its query.
  for (const std::string& url : {other.Url("/a/u.do?key=k&info=evil"), cloud.Url("/a/u.do?key=other&info=evil"),
                                 cloud.Url("/b?next=/a/u.do?key=k&info=evil")}) {
    go(url);
    // The query is checked as well, since the page before also has an element with this id.
    ASSERT_TRUE(WaitFor(window, "location.search.includes('evil') && document.getElementById('page')"));
  }
  EXPECT_TRUE(infos.empty());
  go(cloud.Url("/a/u.do?key=k&info=A%2BB&more=1"));
  ASSERT_TRUE(test::Becomes([&] { return infos.size(); }, 1, 20000));
  EXPECT_EQ(infos[0], "A%2BB") << "the service reads what it has written";
  // The window stays open until its callback is answered; this answer closes it.
  reply(nullptr);
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<TavikThirdLoginWindow>(); }));
  EXPECT_EQ(infos.size(), 1u);
  shared::SetServiceSettings({});
}

TEST_F(WebLoginTest, AnAccountOfAnotherServiceLogsInToTheCloudAccount) {
  constexpr int kWeixin = 2, kWeibo = 4;
  services_.StartLoginPage();
  shared::SetServiceSettings(shared::JsonRead(services_.settings()));
  qx::PrepareCloudServices();
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  std::vector<int> results;
  const auto open = [&](int kind) {
    ShowTavikLoginWindow(0, kind, "", [&](const TavikLogin& login) { results.push_back(login.result); });
    auto* const page = test::FindOpen<TavikThirdLoginWindow>();
    EXPECT_TRUE(WaitFor(page, "document.getElementById('yes')"));
    return page;
  };
  const auto agree = [](TavikThirdLoginWindow* page, const std::string& name) {
    // The mark lives in the document and goes with it. A page without the mark is therefore a
    // newly loaded one, which kIsNew relies on.
    Eval(page, "window.used = true; document.getElementById('who').value = '" + name + "'; ''");
    Answer(page, "yes");
  };
  constexpr char kIsNew[] = "!window.used && document.getElementById('yes')";
  // Waits for both the result and the closing of the login window, so that the next login does not
  // find the old window.
  const auto is_told = [&](size_t count) {
    return test::RunUntil([&] { return results.size() == count && !test::FindOpen<TavikLoginWindow>(); }, 20000);
  };

  // Another cloud account has "Zoe" already.
  agree(open(kWeibo), "Zoe");
  ASSERT_TRUE(is_told(1));
  qx::CloudLifespan::GetInstance()->AfterLogout();
  TavikThirdLoginWindow* page = open(kWeixin);
  Eval(page, "window.used = true; ''");
  Answer(page, "no");
  ASSERT_TRUE(WaitFor(page, kIsNew)) << "for another attempt";
  agree(page, "Anna");
  ASSERT_TRUE(is_told(2));
  EXPECT_EQ(cloud->GetBinding(kWeixin).nickname, "Anna");
  EXPECT_FALSE(cloud->IsBound(kWeibo));

  const auto answer_box = [](const std::string& text, const char* button) {
    ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
    auto* const box = test::FindOpen<MsgBox>();
    EXPECT_EQ(test::TextOf(box, "subject"), text);
    const WindowId id = box->GetHandle();  // the next box may be there at once
    test::Click(box, button);
    EXPECT_TRUE(test::RunUntil([id] { return !platform::IsWindow(id); }));
  };
  // The expected text is built from the same string resources as the box, so the test does not
  // depend on the language.
  const std::string taken =
      FormatString(GetStringById("STRID_CLOUD_BIND_CLOUD_EXISTS_TIPS"), GetStringById("STRID_CLOUD_BIND_WINDOW_WEIBO"));
  page = open(kWeibo);
  agree(page, "Zoe");
  // The question has to be there before the error is ordered. The order hits the next BIND, which
  // is then the one sent after the answer, not the one that led to the question.
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 20000));
  services_.Order(R"({"do":"next","name":"BIND","body":{"code":500}})");
  // In this box btn_no is the answer that goes on with the binding: the first time it runs into
  // the ordered error, the second time it ends in a login.
  answer_box(taken, "btn_no");
  answer_box(GetStringById("STRID_CLOUD_LOGIN_ERR_DEFAULT"), "btn_yes");
  ASSERT_TRUE(WaitFor(page, kIsNew)) << "for another attempt";
  agree(page, "Zoe");
  answer_box(taken, "btn_no");
  ASSERT_TRUE(is_told(3));
  EXPECT_EQ(cloud->GetBinding(kWeibo).nickname, "Zoe");
  EXPECT_TRUE(cloud->IsBound(kWeixin));
  // One result for each finished login: Zoe, Anna and the binding. The refusal and the server's
  // error reported none.
  EXPECT_EQ(results, std::vector<int>(3, TavikLogin::kLoggedIn));
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<TavikThirdLoginWindow>(); }));
}

}  // namespace
}  // namespace ui
