#include <gmock/gmock.h>

#include "shared/service_settings.h"
#include "tests/pages/web_login_support.h"
#include "tests/peers/http_server.h"
#include "ui/login_window/tavik_third_login_window.h"

namespace ui {
namespace {

// The page of the cloud account, on which an account of another service logs in.
TEST_F(WebLoginTest, OnlyTheCloudAccountsOwnPageHandsInALogin) {
  const auto serve = [](const test::HttpRequest& request) {
    return test::HttpAnswer{.body = "<p id=page>" + request.target.substr(0, request.target.find('?'))};
  };
  test::HttpServer cloud(serve, test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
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
  for (const std::string& url : {other.Url("/a/u.do?key=k&info=evil"), cloud.Url("/a/u.do?key=other&info=evil"),
                                 cloud.Url("/b?next=/a/u.do?key=k&info=evil")}) {
    go(url);
    ASSERT_TRUE(WaitFor(window, "location.search.includes('evil') && document.getElementById('page')"));
  }
  EXPECT_TRUE(infos.empty());
  go(cloud.Url("/a/u.do?key=k&info=A%2BB&more=1"));
  ASSERT_TRUE(test::RunUntil([&] { return infos.size() == 1; }, 20000));
  EXPECT_EQ(infos[0], "A+B");
  reply(nullptr);
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<TavikThirdLoginWindow>(); }));
  EXPECT_EQ(infos.size(), 1u);
  shared::SetServiceSettings({});
}

}  // namespace
}  // namespace ui
