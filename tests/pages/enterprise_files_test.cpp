/*
 * Drives the compose window through the upload of a large file whose owner must first enter a code
 * on a web page. SetUp starts the peer services, adds an enterprise account and obtains the
 * session cookies that the local HTTPS page hands out once the right code is posted. The test body
 * and the page handler share session_ and first_, both guarded by lock_. The test closes the code
 * window once, retries and types the code, waits for the upload, then has the token refused and
 * expects the window to come back for another file.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <mutex>

#include "engine/webmail/request_context_getter.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "tests/pages/compose_window_support.h"
#include "tests/peers/channel_services.h"
#include "tests/peers/http_server.h"
#include "tests/peers/oauth_provider.h"
#include "tests/support/becomes.h"
#include "ui/framework/global_resources.h"
#include "ui/msgbox/msg_box.h"
#include "ui/web_login/velmark_sms_auth_window.h"

namespace ui {
namespace {

using testing::HasSubstr;

constexpr char kAnna[] = "anna@mail.example";

// A large file of somebody whose company wants a code by SMS before its space opens.
class EnterpriseFilesTest : public ComposeWindowTest {
 protected:
  void SetUp() override {
    platform::SetLoopbackCounts(true);
    test::OAuthProvider::TrustCertificates(profile_.path());
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<qx::RequestContextGetter>());
    ComposeWindowTest::SetUp();
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    // The same address goes into both meta and config, and again as the user name of the IMAP
    // server below.
    account.meta.email = account.meta.name = account.config.Email = kAnna;
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = kAnna;
    server->pass = "anna";
    account.config.IMAPServerConfig = server;
    account.config.Enterprise = true;
    auto settings = std::make_shared<entity::WebMailSettings>();
    settings->supportsVelmarkHugeAttachment = true;
    account.config.WebMailSettings = settings;
    account_ = client_.AddAccount(std::move(account));

    // The raw string stops right after the opening quote of "page", so the URL is spliced in as
    // its value and the last piece closes both the quote and the object. The page address
    // therefore has to be known before the order is sent, which holds because page_ is a member
    // built before SetUp runs.
    const shared::Json answer = shared::JsonRead(services_.Order(
        R"({"do":"enterprise_login","user":"anna@mail.example","page":")" + page_.Url("/sms?sid=secret") + "\"}"));
    const std::scoped_lock guard(lock_);
    answer.Get("cookies", &session_);
  }
  // The compose window goes first, while the session manager is still running; the settings are
  // emptied last.
  void TearDown() override {
    ComposeWindowTest::TearDown();
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
    shared::SetServiceSettings({});
  }

  // Plays the code page. A GET of the form notes the cookie and user agent in first_, overwriting
  // what an earlier load left there. Posting exactly "code=1234" earns a redirect carrying the
  // session cookies. Anything else gets 404, and so would the redirect target itself:
  // "/sms/done?ticket=secret" does not start with "/sms?".
  test::HttpAnswer ServePage(const test::HttpRequest& request) {
    const std::scoped_lock guard(lock_);
    if (request.target.starts_with("/sms?")) {
      first_ = request.Header("cookie") + " " + request.Header("user-agent");
      return {.body =
                  "<!doctype html><meta charset=utf-8><title>SMS</title><body style='font:18px sans-serif;margin:40px'>"
                  "<form method=post action=/code><p>验证码<p><input name=code autofocus> <button>OK</button></form>"};
    }
    if (request.target != "/code" || request.body != "code=1234") return {.code = 404};
    test::HttpAnswer answer = {.code = 302, .headers = {"Location: /sms/done?ticket=secret"}};
    for (const std::string& cookie : session_) {
      answer.headers.push_back("Set-Cookie: " + cookie + "; Path=/; Secure; HttpOnly");
    }
    return answer;
  }
  // Attaches a 60 MB file (60 << 20 = 62,914,560 bytes), accepts the question about its size and
  // waits for the code window. The name is written first and the rest is zero padding, so files
  // with different names differ in content. Returns null if the window never opens, hence the
  // ASSERT_TRUE in the callers.
  VelmarkSMSAuthWindow* AddFile(const char* name) {
    const std::string path = profile_ / name;
    test::WriteText(path, name);
    std::filesystem::resize_file(path, 60 << 20);
    GetWindow()->AddAttachments({path});
    EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 60000));
    test::Click(test::FindOpen<MsgBox>(), "btn_yes");
    EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<VelmarkSMSAuthWindow>(); }, 20000));
    return test::FindOpen<VelmarkSMSAuthWindow>();
  }
  std::string ReadCards() { return Eval("[...document.querySelectorAll('.file')].map(e => e.innerText).join('|')"); }

  // Members are built in order, so HOME already points into the profile when services_ is
  // constructed.
  const test::Environment home_{{{"HOME", profile_.path()}}};
  test::ChannelServices services_;
  std::mutex lock_;
  std::vector<std::string> session_;
  std::string first_;
  // Declared last so that it is destroyed first: its handler uses lock_, session_ and first_,
  // which must outlive it.
  test::HttpServer page_{[this](const test::HttpRequest& request) { return ServePage(request); },
                         test::CertificateAuthority::Get().Issue("IP:127.0.0.1")};
};

TEST_F(EnterpriseFilesTest, ItGoesUpOnceTheCodeIsTyped) {
  ASSERT_TRUE(WriteMailTo(account_, {{"Ben", "ben@mail.example"}}));
  ASSERT_TRUE(WaitForPage());
  VelmarkSMSAuthWindow* window = AddFile("first.bin");
  ASSERT_TRUE(window);
  test::act::Close(window->GetHandle());
  ASSERT_TRUE(test::Becomes([&] { return Eval("String(!!document.querySelector('.file.bad'))"); }, "true", 20000));
  EXPECT_FALSE(test::FindOpen<MsgBox>()) << "the user knows that he has left";

  // The trailing '' makes the script yield an empty string instead of the undefined that click()
  // returns.
  Eval("document.querySelector('.file.bad [title=重试]').click(); ''");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<VelmarkSMSAuthWindow>(); }, 20000));
  window = test::FindOpen<VelmarkSMSAuthWindow>();
  auto* const view = static_cast<Box*>(window->FindControl("box_oauth_login_view"));
  // The count is tested first because the view may not have been put into the box yet.
  const auto has_page = [&] {
    return view->GetCount() > 0 && static_cast<CefWebView*>(view->GetItemAt(0))->IsBrowserVisible();
  };
  ASSERT_TRUE(test::RunUntil(has_page, 20000));
  std::optional<std::string> focused;
  // The script answers through a callback, so the old value is dropped and the message loop runs
  // until a new one arrives. Both conditions matter: the field can be the active element of a
  // document that has no keyboard focus, and the typed digits would then go elsewhere.
  const auto is_ready = [&] {
    focused.reset();
    static_cast<CefWebView*>(view->GetItemAt(0))
        ->ExecuteJavaScript("String(document.activeElement.name === 'code' && document.hasFocus())",
                            [&](bool, const std::string& text) { focused = text; });
    return test::RunUntil([&] { return focused.has_value(); }, 20000) && focused == "true";
  };
  ASSERT_TRUE(test::RunUntil(is_ready, 20000));
  {
    const std::scoped_lock guard(lock_);
    EXPECT_THAT(first_, testing::AllOf(HasSubstr("STEP=first"), HasSubstr("iPhone")));
  }
  test::act::Type("1234");
  // The condition is never true, so this simply lets the window run for half a second before the
  // picture is taken.
  test::RunUntil([] { return false; }, 500);
  test::SavePicture(window->GetHandle(), "velmark_sms");
  // Return submits the form. The button has no name, so the body is just "code=1234", as ServePage
  // demands.
  test::act::Press(platform::kKeyReturn);
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<VelmarkSMSAuthWindow>(); }, 20000));
  // A card whose text contains " / " counts as still in progress. Neither condition speaks of
  // failure, so bad cards are checked separately afterwards.
  const auto is_up = [&] { return !GetWindow()->NeedsHugeAttachmentsAgain() && !ReadCards().contains(" / "); };
  EXPECT_TRUE(test::RunUntil(is_up, 60000)) << ReadCards();
  EXPECT_EQ(Eval("String(!!document.querySelector('.file.bad'))"), "false") << ReadCards();
  test::SavePicture(GetWindow()->GetHandle(), "velmark_uploaded");

  services_.Order(R"({"do":"refuse_token"})");  // the session ends
  window = AddFile("second.bin");
  ASSERT_TRUE(window);
  test::act::Close(window->GetHandle());
}

}  // namespace
}  // namespace ui
