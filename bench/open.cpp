// A click on a mail whose text is stored, until the text is painted, against loading the same HTML in a bare web view
// that exists already. Fifty mails as newsletters, offices and conversations write them.
// Links: window_support platform_browser
#include <stdlib.h>

#include "bench/mail_bodies.h"
#include "bench/support.h"
#include "engine/pages/web_ui_data_loader.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/ui/support/window_test.h"
#include "ui/application/html_loader.h"
#include "ui/framework/box.h"
#include "ui/mail_read_view/mail_read_view.h"

namespace {

constexpr int kMails = 50;
constexpr double kGoal = 1.3;

class OpenBench : public test::WindowTest {
 protected:
  void TestBody() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    if (!qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip"))) exit(1);
    ui::HtmlLoader::GetInstance()->Reload();
    account_ = AddAccount("anna@example.org");
    view_ = AddView<ui::MailReadView>();
    view_->Start({});
    bare_ = AddView<ui::CefWebView>();
    bare_->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
    const std::vector<std::string> bodies = bench::MailBodies().Make(kMails + 1);
    for (const std::string& body : bodies) Store(body + "<i>");
    ShowMail(0), LoadBare(0);  // the first of each makes its page

    int ours = 0, other = 0;
    const bench::Times times = bench::Compare(
        kMails, [&] { ShowMail(++ours); }, [&] { LoadBare(++other); });
    bench::Report("open", kGoal, times, 1000, "ms");
  }

 private:
  template <class View>
  View* AddView() {
    test::HostWindow* const window = test::HostWindow::Open("<Box name=\"root\" />");
    window->SetPos({0, 0, 900, 700});
    auto* const view = new View;
    window->FindControl<ui::Box>("root")->Add(view);
    return view;
  }

  void Store(const std::string& html) {
    const auto mail = test::MakeIMAPMail(account_, "Mail " + std::to_string(mails_.size()));
    mail->meta->Summary = std::make_shared<std::string>("Summary");
    *mail->contents[0]->OrigBody = html;
    if (!client_.OnDb([&] { return storage::SaveMail(mail); })) exit(1);
    mails_.push_back(mail->meta);
    html_.push_back(html);
  }

  void ShowMail(int number) {
    view_->ShowMail({.fixed_set = true,
                     .show_at_once = true,
                     .account_id = account_,
                     .data = {.session_type = ui::kConversationSession, .mails = {mails_[number]}}});
    AwaitPaint(view_, "document.querySelector('h1')?.textContent === 'Mail " + std::to_string(number) +
                          "' ? document.querySelector('iframe')?.contentDocument : null");
  }
  void LoadBare(int number) {
    bare_->LoadString(html_[number], "quorvane://webui/pages/" + std::to_string(number));
    AwaitPaint(bare_, "location.pathname.endsWith('/" + std::to_string(number) + "') ? document : null");
  }

  // The text stands, and two frames were drawn since.
  static void AwaitPaint(ui::CefWebView* view, const std::string& text) {
    const std::string script = "(() => { const text = " + text +
                               "; if (!text?.body || text.URL === 'about:blank' || text.readyState === 'loading')"
                               " return ''; if (!text.seen) { text.seen = 1; requestAnimationFrame(() =>"
                               " requestAnimationFrame(() => { text.seen = 2; })); } return text.seen === 2 ? 'yes' : "
                               "''; })()";
    bool painted = false;
    while (!painted) {
      bool answered = false;
      view->ExecuteJavaScript(script, [&](bool, const std::string& answer) {
        answered = true;
        painted = answer == "yes";
      });
      if (!test::RunUntil([&] { return answered; }, 20000)) exit(1);
    }
  }

  int64_t account_ = 0;
  ui::MailReadView* view_ = nullptr;
  ui::CefWebView* bare_ = nullptr;
  entity::MailMetas mails_;
  std::vector<std::string> html_;
};

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 0);
  testing::InitGoogleTest(&argc, argv);
  testing::RegisterTest("Bench", "Open", nullptr, nullptr, __FILE__, __LINE__,
                        []() -> testing::Test* { return new OpenBench; });
  return RUN_ALL_TESTS();
}
