// From a click on "write" until a typed letter stands in the text, against a bare web view that loads the same page in
// a window that is already there. Each time two windows open, the second beside the first.
// Links: window_support platform_browser
#include <array>

#include "bench/page_bench.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_configs.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/webview/page_script.h"

namespace {

constexpr int kRounds = 15;
constexpr double kGoal = 1.3;

class ComposeBench : public bench::PageBench {
 protected:
  void TestBody() override {
    std::array<std::vector<double>, 2> ours, bare;
    for (int round = 0; round <= kRounds; ++round) {
      for (std::vector<double>& times : ours) times.push_back(bench::Measure([this] { Write(); }));
      while (ui::MailWriteWindow* const window = test::FindOpen<ui::MailWriteWindow>()) {
        window->CloseWithoutSaving();
        test::act::Settle();
      }
      std::array<ui::CefWebView*, 2> views{};
      for (size_t i = 0; i < views.size(); ++i) {
        views[i] = AddView<ui::CefWebView>({0, 0, 980, 720});
        bare[i].push_back(bench::Measure([&] { LoadBare(views[i]); }));
      }
      for (ui::CefWebView* const view : views) platform::DestroyWindow(view->GetWindow()->GetHandle());
      test::act::Settle();
    }
    for (const auto& [name, i] : {std::pair{"compose", 0}, {"compose, second window", 1}}) {
      for (auto* const times : {&ours[i], &bare[i]}) times->erase(times->begin());  // with the start of the engine
      bench::Report(name, kGoal, {bench::Median(ours[i]), bench::Median(bare[i])}, 1000, "ms");
    }
  }

 private:
  void Write() {
    bench::Expect(ui::WriteMail(account_), "Writing a mail");
    ui::MailWriteWindow* const window = test::FindOpen<ui::MailWriteWindow>();
    ui::Box* const box = window->FindControl<ui::Box>("cef_browser_box");
    ui::CefWebView* view = nullptr;
    const auto has_view = [&] { return (view = dynamic_cast<ui::CefWebView*>(box->GetItemAt(0))) != nullptr; };
    bench::Expect(test::RunUntil(has_view), "Making the editor");
    TypeLetter(view);
  }
  void LoadBare(ui::CefWebView* view) {
    view->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
    view->LoadString(page_, qx::MakePageUrl(qx::WebUiPage::kWriteMail));
    TypeLetter(view);
  }
  static void TypeLetter(ui::CefWebView* view) {
    Await(view, "document.querySelector('#text.writing')");
    platform::ActivateWindow(view->GetWindow()->GetHandle());
    view->SetFocusToBrowser();
    Await(view, "document.querySelector('#text').focus(), document.hasFocus()");
    test::act::Type("x");
    Await(view, "document.querySelector('#text').textContent.includes('x')");
  }

  const int64_t account_ = AddAccount("anna@example.org");
  const std::string page_ = ui::FillPageMacros(
      ui::HtmlLoader::GetInstance()->GetWriteMailPage(),
      {{"#MACRO_DEFAULT_FONT_FAMILY#", ui::JsonText(ui::GetDefaultFontFamily())},
       {"#MACRO_ORG_MAIL_DEFAULT_FONT_FAMILY#", ui::JsonText(ui::GetDefaultFontName())},
       {"#MACRO_DEFAULT_FONT_SIZE#", ui::JsonText(ui::GetDefaultFontSize())},
       {"#MACRO_MAIL_META#", R"({"type":"normal","language":"chs","signature":"","signatureType":0})"},
       {"#MACRO_ORIGIN_CONTENT#", ""}});
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<ComposeBench>(argc, argv);
}
