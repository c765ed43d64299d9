// From a click on "write" until a typed letter stands in the text, against a bare web view that loads the same page in
// a window that is already there. Each time two windows open, the second beside the first.
// Links: window_support platform_browser
#include "ui/mail_write_window/compose.h"
#include "bench/page_bench.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_write_window/mail_write_window.h"
#include "ui/webview/page_script.h"

namespace {

// Each round opens two write windows, closes them and then loads the same page in a bare view. All
// three times end in TypeLetter, when a typed letter has arrived in the text, so they differ in
// what comes before it. The first and the second window are reported apart, both against the
// median of the bare view.
constexpr int kRounds = 15;
constexpr double kGoal = 1.3;

class ComposeBench : public bench::PageBench {
 protected:
  void TestBody() override {
    // As beside a mail that is being read: the engine's processes run already.
    LoadBare(AddView<ui::CefWebView>({0, 0, 900, 700}));
    std::vector<double> first, second, bare;
    // Zero and kRounds are both included, which makes 16 rounds, and all of them enter the
    // medians.
    for (int round = 0; round <= kRounds; ++round) {
      // The first window stays open while the second is made and measured.
      for (std::vector<double>* const times : {&first, &second}) {
        times->push_back(bench::Measure([this] { Write(); }));
      }
      // Both are closed before the bare view is measured, so that it has no write windows beside
      // it.
      while (ui::MailWriteWindow* const window = test::FindOpen<ui::MailWriteWindow>()) {
        window->CloseWithoutSaving();
        test::act::Settle();
      }
      auto* const view = AddView<ui::CefWebView>({0, 0, 980, 720});
      bare.push_back(bench::Measure([&] { LoadBare(view); }));
      // The next round begins without this window; destroying it is not part of the time.
      platform::DestroyWindow(view->GetWindow()->GetHandle());
      test::act::Settle();
    }
    bench::Report("compose", kGoal, {bench::Median(first), bench::Median(bare)}, 1000, "ms");
    bench::Report("compose, second window", kGoal, {bench::Median(second), bench::Median(bare)}, 1000, "ms");
  }

 private:
  void Write() {
    bench::Expect(ui::WriteMail(account_), "Writing a mail");
    ui::MailWriteWindow* const window = test::FindOpen<ui::MailWriteWindow>();
    ui::Box* const box = window->FindControl<ui::Box>("cef_browser_box");
    ui::CefWebView* view = nullptr;
    // Both the test and the assignment: the box may still be empty when WriteMail has returned,
    // and a dynamic_cast of null gives null, so the wait goes on until the editor is there.
    const auto has_view = [&] { return (view = dynamic_cast<ui::CefWebView*>(box->GetItemAt(0))) != nullptr; };
    bench::Expect(test::RunUntil(has_view), "Making the editor");
    TypeLetter(view);
  }
  void LoadBare(ui::CefWebView* view) {
    view->CreateBrowser({.app_host = std::make_shared<qx::AppHost>()});
    view->LoadString(page_, qx::MakePageUrl(qx::WebUiPage::kWriteMail));
    TypeLetter(view);
  }
  // The order matters: the page must be ready to write, then the window active and the focus in
  // the browser, or the key would go elsewhere.
  static void TypeLetter(ui::CefWebView* view) {
    Await(view, "document.querySelector('#text.writing')");
    platform::ActivateWindow(view->GetWindow()->GetHandle());
    view->SetFocusToBrowser();
    // The comma runs focus() and yields hasFocus(), so the field is focused and the document
    // checked in one script.
    Await(view, "document.querySelector('#text').focus(), document.hasFocus()");
    test::act::Type("x");
    Await(view, "document.querySelector('#text').textContent.includes('x')");
  }

  const int64_t account_ = AddAccount("anna@example.org");
  // Filled once, when the bench is made, so filling it is not part of the bare times.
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
