// From the click on "write" until a letter can be typed into the text, against a new web view that loads the same page
// in a window that is there already. The first of each, which starts the browser, is not counted.
// Links: window_support platform_browser
#include <stdlib.h>

#include "bench/support.h"
#include "engine/pages/web_ui_data_loader.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/scheme_url.h"
#include "tests/ui/support/window_test.h"
#include "ui/application/html_loader.h"
#include "ui/framework/box.h"
#include "ui/mail_write_view/mail_write_view.h"
#include "ui/mail_write_view/mail_write_view_controller.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/webview/page_script.h"

namespace {

constexpr int kRounds = 15;
constexpr double kGoal = 1.3;

class ComposeBench : public test::WindowTest {
 protected:
  void TestBody() override {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    if (!qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip"))) exit(1);
    ui::HtmlLoader::GetInstance()->Reload();
    account_ = AddAccount("anna@example.org");
    std::vector<double> ours, other;
    for (int i = 0; i <= kRounds; ++i) {
      ours.push_back(OpenCompose());
      other.push_back(OpenBare());
    }
    ours.erase(ours.begin());
    other.erase(other.begin());
    bench::Report("compose", kGoal, {bench::Median(ours), bench::Median(other)}, 1000, "ms");
  }

 private:
  static void Await(const std::function<bool()>& ready) {
    if (test::RunUntil(ready, 60000)) return;
    fprintf(stderr, "The page does not come\n");
    exit(1);
  }

  double OpenCompose() {
    const double seconds = bench::Measure([this] {
      if (!ui::WriteMail(account_)) exit(1);
      auto* const window = test::FindOpen<ui::MailWriteWindow>();
      auto* const view =
          dynamic_cast<ui::MailWriteView*>(window->FindControl<ui::Box>("cef_browser_box")->GetItemAt(0));
      Await([view] { return view->GetController()->IsWebReady(ui::kDefaultWebReadyKey); });
    });
    test::FindOpen<ui::MailWriteWindow>()->Destroy();
    test::act::Settle();
    return seconds;
  }

  static double OpenBare() {
    auto* const window = test::HostWindow::Open("<Box name=\"root\" />");
    window->SetPos({0, 0, 980, 720});
    test::act::Settle();
    const double seconds = bench::Measure([&] {
      bool ready = false;
      const auto host = std::make_shared<qx::AppHost>();
      host->SetWebReadyCallback([&](const std::string&) { ready = true; });
      auto* const view = new ui::CefWebView;
      window->FindControl<ui::Box>("root")->Add(view);
      view->CreateBrowser({.app_host = host});
      view->LoadString(ui::FillPageMacros(ui::HtmlLoader::GetInstance()->GetWriteMailPage(),
                                          {{"#MACRO_DEFAULT_FONT_FAMILY#", "\"sans-serif\""},
                                           {"#MACRO_ORG_MAIL_DEFAULT_FONT_FAMILY#", "\"sans-serif\""},
                                           {"#MACRO_DEFAULT_FONT_SIZE#", "\"14px\""},
                                           {"#MACRO_MAIL_META#", R"({"type":"normal","language":"en"})"},
                                           {"#MACRO_ORIGIN_CONTENT#", ""}}),
                       qx::MakePageUrl(qx::WebUiPage::kWriteMail));
      Await([&] { return ready; });
    });
    window->Destroy();
    test::act::Settle();
    return seconds;
  }

  int64_t account_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 0);
  testing::InitGoogleTest(&argc, argv);
  testing::RegisterTest("Bench", "Compose", nullptr, nullptr, __FILE__, __LINE__,
                        []() -> testing::Test* { return new ComposeBench; });
  return RUN_ALL_TESTS();
}
