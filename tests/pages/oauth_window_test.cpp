#include "ui/web_login/oauth_window.h"

#include <gmock/gmock.h>

#include "shared/service_settings.h"
#include "tests/peers/oauth_provider.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/box.h"
#include "ui/framework/label.h"

namespace ui {
namespace {

using test::act::Press;
using test::act::Type;
using testing::HasSubstr;

constexpr char kUser[] = "lin@letterbox.example";

// Somebody signs in at a real provider, in the real view.
class OAuthWindowTest : public test::WindowTest {
 protected:
  void SetUp() override {
    test::OAuthProvider::TrustCertificates(profile_.path());
    services_.ExpectFaults();  // nobody asks them here
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    StartBrowser();
  }

  OAuthWindow* Open(int kind) {
    results_.clear();
    ShowOAuthWindow(0, kUser, oauth::GetProvider(kind).value(),
                    [this](int result, const std::string& code, const std::string& address) {
                      results_.push_back({result, code, address});
                    });
    return test::FindOpen<OAuthWindow>();
  }
  static CefWebView* ViewOf(OAuthWindow* window) {
    return static_cast<CefWebView*>(window->FindControl<Box>("box_oauth_login_view")->GetItemAt(0));
  }
  static std::string Eval(OAuthWindow* window, const std::string& script) {
    std::optional<std::string> result;
    ViewOf(window)->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  static bool WaitFor(OAuthWindow* window, const std::string& condition) {
    return test::RunUntil([&] { return Eval(window, "String(!!(" + condition + "))") == "true"; }, 20000);
  }
  static void SignIn(OAuthWindow* window) {
    ASSERT_TRUE(test::RunUntil([&] { return ViewOf(window) && ViewOf(window)->IsBrowserVisible(); }, 20000));
    ASSERT_TRUE(WaitFor(window, "document.activeElement.name === 'passwd' && document.hasFocus()"));
    Type("secret");
    Press(platform::kKeyReturn);
    ASSERT_TRUE(WaitFor(window, "document.getElementById('yes')"));
  }
  bool WaitForResult(size_t count = 1) {
    return test::RunUntil([&] { return results_.size() >= count; }, 20000);
  }

  struct Told {
    int result;
    std::string code, address;
  };
  const test::Environment home_{{{"HOME", profile_.path()}}};
  test::ChannelServices services_;
  test::OAuthProvider provider_{&services_, {std::string(kUser) + ":secret"}};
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
    Eval(window, "document.getElementById('yes').click(); ''");
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(results_[0].result, OAuthWindow::kAuthorised);
    EXPECT_GT(results_[0].code.size(), 10u);
    EXPECT_EQ(results_[0].address, kUser);
    // Until the login is finished the window says so; the user may give up.
    EXPECT_EQ(test::TextOf(window, "label_host"), "正在完成登录");
    EXPECT_FALSE(ViewOf(window)->IsBrowserVisible());
    test::act::Close(window->GetHandle());
    ASSERT_TRUE(WaitForResult(2));
    EXPECT_EQ(results_[1].result, OAuthWindow::kClosed);
  }
}

TEST_F(OAuthWindowTest, ARefusalEndsIt) {
  for (const int kind : {oauth::kGoogle, oauth::kMicrosoft}) {
    SCOPED_TRACE(kind);
    OAuthWindow* const window = Open(kind);
    SignIn(window);
    Eval(window, "document.getElementById('no').click(); ''");
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(results_[0].result, OAuthWindow::kDenied);
    EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<OAuthWindow>(); }));
    EXPECT_EQ(results_.size(), 1u);
  }
}

}  // namespace
}  // namespace ui
