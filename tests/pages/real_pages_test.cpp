/*
 * Loads the client's own pages into a web view and checks that each one reports itself ready,
 * follows the theme's colour and, for the read page, shows a stored mail. Open fills the macros of
 * a page, loads it and waits for the first report. The reports gather in reports_ in their order
 * of arrival, so a test can tell the report of the page from the later one about a mail. SetUp
 * connects the bridge before it creates the browser, so that no early report is lost.
 */
#include "engine/pages/js_ui_module.h"
#include "engine/pages/web_ui_data_loader.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/color_text.h"
#include "shared/scheme_url.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/html_loader.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/webview/cef_web_view.h"
#include "ui/webview/page_script.h"
#include "ui/webview/web_view_controller.h"

namespace ui {
namespace {

using qx::WebUiPage;

// The client's own pages in the client's own view.
class RealPages : public test::WindowTest {
 protected:
  void SetUp() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    ASSERT_TRUE(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")));
    window_ = test::HostWindow::Open("<Box name=\"root\" />");
    view_ = new CefWebView;
    window_->FindControl<Box>("root")->Add(view_);
    host_->RegisterModule(std::make_shared<qx::JsUIModule>());
    host_->SetWebReadyCallback([this](const std::string& params) { reports_.push_back(params); });
    view_->CreateBrowser({.app_host = host_});
  }

  bool Open(WebUiPage page) {
    std::string html = HtmlLoader::GetInstance()->GetPage(page);
    const std::pair<const char*, const char*> macros[] = {{"#MACRO_DEFAULT_FONT_FAMILY#", "\"Noto Sans CJK SC\""},
                                                          {"#MACRO_ORG_MAIL_DEFAULT_FONT_FAMILY#", "\"\""},
                                                          {"#MACRO_DEFAULT_FONT_SIZE#", "\"14px\""},
                                                          {"#MACRO_MAIL_META#", "{\"type\":\"reply\"}"},
                                                          {"#MACRO_ORIGIN_CONTENT#", "<p>\\u003C/script>"}};
    for (const auto& [macro, text] : macros) {
      const size_t place = html.find(macro);
      // A page need not contain every macro, so a missing one is passed over.
      if (place != std::string::npos) html.replace(place, strlen(macro), text);
    }
    // Without this, a report of the page before would end the wait below at once.
    reports_.clear();
    view_->LoadString(html, qx::MakePageUrl(page));
    return test::RunUntil([&] { return !reports_.empty(); }, 20000);
  }
  std::string Eval(const std::string& script) {
    std::optional<std::string> result;
    view_->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(test::RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }

  test::HostWindow* window_ = nullptr;
  CefWebView* view_ = nullptr;
  std::shared_ptr<qx::AppHost> host_ = std::make_shared<qx::AppHost>();
  std::vector<std::string> reports_;
};

TEST_F(RealPages, ReportThemselves) {
  // Seven characters hold "#" and six digits, the form in which the page gives its --accent;
  // anything after them is cut off.
  const std::string native = shared::FormatColor(GetColorByName("sk_theme_text")).substr(0, 7);
  for (const WebUiPage page :
       {WebUiPage::kMailViewer, WebUiPage::kWriteMail, WebUiPage::kMultiViewer, WebUiPage::kPrint,
        WebUiPage::kSignature, WebUiPage::kSettings, WebUiPage::kCalendar, WebUiPage::kGuidePage,
        WebUiPage::kSignatureList, WebUiPage::kMailTemplate, WebUiPage::kMailTemplateCommon}) {
    // Expectations rather than assertions, so one broken page does not hide the state of those
    // after it; the path tells which page it was.
    EXPECT_TRUE(Open(page)) << qx::GetWebUiPagePath(page);
    // trim() is needed because the value of a custom property may keep the blanks after its colon.
    const std::string accent = Eval("getComputedStyle(document.documentElement).getPropertyValue('--accent').trim()");
    EXPECT_EQ(accent, native) << qx::GetWebUiPagePath(page);
  }
}

TEST_F(RealPages, ShowAStoredMail) {
  const int64_t account = AddAccount("anna@example.org");
  const auto mail = test::MakeIMAPMail(account, "Hello");
  *mail->contents[0]->OrigBody = "<p>Dear Anna</p>";
  ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  ASSERT_TRUE(Open(WebUiPage::kMailViewer));
  // The text of the mail is not part of the call below. The page gets this address and fetches the
  // content through it, which is why the mail must be saved first.
  const std::string url = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kMailContent, account, mail->meta->LocalId);
  // The ids "1" and "2" in this JSON only have to come back in the page's report; the stored mail
  // is found through the address in "content".
  view_->ExecuteJavaScript(WebUICall(
      "showMail",
      R"({"sessionType":1,"title":"Hello","user":"","mails":[{"accountId":"1","mailId":"2","subject":"Hello",)"
      R"("date":"2026-5-14 10:42:00","from":{"mail":"bert@example.com"},"content":)" +
          JsonText(url) + "}]}"));
  // The frame is filled some time after the call, so the text is asked for again and again until
  // it matches.
  EXPECT_TRUE(test::RunUntil(
      [&] { return Eval("document.querySelector('iframe')?.contentDocument.body?.innerText.trim()") == "Dear Anna"; },
      20000));
  // The first report came from loading the page, and Open waited for it. The second names the mail
  // that was shown, with the ids given above.
  EXPECT_TRUE(test::Becomes([&] { return reports_.size(); }, 2));
  EXPECT_EQ(reports_.back(), R"({"accountId":"1","mailId":"2"})");
  test::SavePicture(window_->GetHandle(), "read_page");
}

}  // namespace
}  // namespace ui
