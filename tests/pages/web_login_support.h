/*
 * Sets up a test in which a real browser view signs in at a local OAuth provider. SetUp puts
 * certificates and service settings in place, starts the session manager on the mail thread and
 * then the browser. The page is driven from both sides: Eval runs scripts in it and waits for
 * their answer, WaitFor repeats that until a condition holds, and SignIn uses real key presses
 * between such waits. Answer then clicks the button that SignIn has waited for.
 */
#pragma once

#include <optional>
#include <string>

#include "platform/sockets/network_monitor.h"
#include "platform/sockets/trust.h"
#include "protocol/channel/session_manager.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/peers/oauth_provider.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/box.h"
#include "ui/web_login/oauth_window.h"

namespace ui {

// Somebody signs in at a real provider, in the real view.
class WebLoginTest : public test::WindowTest {
 protected:
  static constexpr char kUser[] = "lin@letterbox.example";

  // The browser comes last, so that it starts with the certificates already in the profile and the
  // settings already made.
  void SetUp() override {
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    platform::SetLoopbackCounts(true);
    test::OAuthProvider::TrustCertificates(profile_.path());
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    StartBrowser();
  }
  // The windows go first, while the sessions they may use still run, and the settings are emptied
  // last.
  void TearDown() override {
    WindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }

  static CefWebView* ViewOf(WebLoginWindow* window) {
    return static_cast<CefWebView*>(window->FindControl<Box>("box_oauth_login_view")->GetItemAt(0));
  }
  // Gives "failed" for a script that did not run through, and "no answer" after 20 seconds of
  // silence, which also fails the test.
  static std::string Eval(WebLoginWindow* window, const std::string& script) {
    std::optional<std::string> result;
    ViewOf(window)->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  // The condition has to be an expression. It is turned into "true" or "false", so a found element
  // counts as true and null as false.
  static testing::AssertionResult WaitFor(WebLoginWindow* window, const std::string& condition) {
    return test::Becomes([&] { return Eval(window, "String(!!(" + condition + "))"); }, "true", 20000);
  }
  static bool WaitForPage(WebLoginWindow* window) {
    return test::RunUntil([&] { return ViewOf(window) && ViewOf(window)->IsBrowserVisible(); }, 20000);
  }
  // The keys go to whatever has the focus, so the password field must have it before anything is
  // typed.
  static void SignIn(WebLoginWindow* window) {
    ASSERT_TRUE(WaitForPage(window));
    ASSERT_TRUE(WaitFor(window, "document.activeElement.name === 'passwd' && document.hasFocus()"));
    test::act::Type("secret");
    test::act::Press(platform::kKeyReturn);
    ASSERT_TRUE(WaitFor(window, "document.getElementById('yes')"));
  }
  static void Answer(WebLoginWindow* window, const char* button) {  // "yes", "no"
    Eval(window, std::string("document.getElementById('") + button + "').click(); ''");
  }

  // Makes the profile folder the home directory before SetUp runs and for as long as the fixture
  // lives.
  const test::Environment home_{{{"HOME", profile_.path()}}};
  // Has to stand before provider_, which is given its address and is destroyed first.
  test::ChannelServices services_;
  test::OAuthProvider provider_{&services_, {std::string(kUser) + ":secret"}};
};

}  // namespace ui
