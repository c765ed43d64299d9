// A key in the compose window until it is painted, with a mail of 1 MB quoted below, against a window without one.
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
#include "ui/framework/box.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/webview/cef_web_view.h"

namespace {

constexpr int kBlocks = 6, kKeys = 15;
constexpr int kQuoted = 1 << 20;
constexpr double kGoal = 1.2;

// From the key's event until the frame with its character is drawn, in ms.
constexpr char kWatch[] = R"((() => {
  window.keyTimes = [];
  let begin = 0;
  const drawn = new MessageChannel();
  drawn.port1.onmessage = () => window.keyTimes.push(performance.now() - begin);
  document.addEventListener("keydown", () => { begin = performance.now(); }, true);
  document.addEventListener("input", () => requestAnimationFrame(() => drawn.port2.postMessage(0)), true);
  return "";
})())";

class TypeBench : public test::WindowTest {
 protected:
  void TestBody() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    if (!qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip"))) exit(1);
    account_ = AddAccount("anna@example.org");
    if (!ui::WriteMail(account_)) exit(1);
    const Page alone = OpenPage();
    if (!ui::ReplyToMail(StoreLongMail())) exit(1);
    const Page answer = OpenPage();
    const bool quoted = test::RunUntil(
        [&] { return atoi(Eval(answer, "String(document.body.innerHTML.length)").c_str()) > kQuoted / 2; }, 60000);
    if (!quoted) {  // cleaned of what nobody sees
      fprintf(stderr, "The original is not quoted\n");
      exit(1);
    }
    std::vector<double> ours, other;
    for (int i = 0; i < kBlocks; ++i) TypeInto(answer, &ours), TypeInto(alone, &other);
    bench::Report("type", kGoal, {bench::Median(ours), bench::Median(other)}, 1, "ms");
  }

 private:
  struct Page {
    ui::MailWriteWindow* window;
    ui::CefWebView* view;
  };

  static std::string Eval(const Page& page, const std::string& script) {
    std::optional<std::string> result;
    page.view->ExecuteJavaScript(script, [&](bool, const std::string& text) { result = text; });
    if (!test::RunUntil([&] { return result.has_value(); }, 60000)) exit(1);
    return *result;
  }

  // Of the newest window.
  static Page OpenPage() {
    Page page{test::FindOpen<ui::MailWriteWindow>(), nullptr};
    const auto is_ready = [&] {
      ui::Control* const view = page.window->FindControl<ui::Box>("cef_browser_box")->GetItemAt(0);
      page.view = dynamic_cast<ui::CefWebView*>(view);
      return page.view && Eval(page, "String(!!document.querySelector('.writing'))") == "true";
    };
    if (!test::RunUntil(is_ready, 60000)) exit(1);
    Eval(page, kWatch);
    return page;
  }

  entity::MailKey StoreLongMail() {
    const auto mail = test::MakeIMAPMail(account_, "Long");
    std::string body;
    bench::MailBodies bodies;
    for (const std::string& one : bodies.Make(1000)) {
      if ((body += "<div>" + one + "</div>").size() > size_t{kQuoted}) break;
    }
    *mail->contents[0]->OrigBody = body;
    if (!client_.OnDb([&] { return storage::SaveMail(mail); })) exit(1);
    return {account_, mail->meta->LocalId};
  }

  static void TypeInto(const Page& page, std::vector<double>* times) {
    platform::ActivateWindow(page.window->GetHandle());
    page.view->SetFocusToBrowser();
    const bool focused = test::RunUntil(
        [&] { return Eval(page, "document.querySelector('#text').focus(); String(document.hasFocus())") == "true"; });
    if (!focused) exit(1);
    Eval(page, "window.keyTimes = []; ''");
    for (int i = 1; i <= kKeys; ++i) {
      test::act::Type("x");
      const bool drawn =
          test::RunUntil([&] { return atoi(Eval(page, "String(window.keyTimes.length)").c_str()) >= i; });
      if (!drawn) {
        fprintf(stderr, "A key is not drawn\n");
        exit(1);
      }
    }
    for (int i = 0; i < kKeys; ++i) {
      times->push_back(atof(Eval(page, "String(window.keyTimes[" + std::to_string(i) + "])").c_str()));
    }
  }

  int64_t account_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 0);
  testing::InitGoogleTest(&argc, argv);
  testing::RegisterTest("Bench", "Type", nullptr, nullptr, __FILE__, __LINE__,
                        []() -> testing::Test* { return new TypeBench; });
  return RUN_ALL_TESTS();
}
