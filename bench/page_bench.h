#pragma once

#include <optional>
#include <string>

#include "bench/support.h"
#include "bench/window_bench.h"
#include "engine/pages/web_ui_data_loader.h"
#include "platform/base/time.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/html_loader.h"
#include "ui/framework/box.h"
#include "ui/webview/cef_web_view.h"

namespace bench {

// The client with the browser engine and its pages: the base of whatever is measured until a page shows it.
class PageBench : public test::WindowTest {
 protected:
  PageBench() {
    StartBrowser();
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
    Expect(qx::WebUIDataLoader::GetInstance()->Load(platform::JoinPath(folder, "webui.zip")), "Reading the pages");
    ui::HtmlLoader::GetInstance()->Reload();
  }

  template <class View>
  static View* AddView(ui::Rect place) {  // in a window of its own
    test::HostWindow* const window = test::HostWindow::Open("<Box name=\"root\" />");
    window->SetPos(place);
    auto* const view = new View;
    window->FindControl<ui::Box>("root")->Add(view);
    return view;
  }

  // "" also while there is no page.
  static std::string Eval(ui::CefWebView* view, const std::string& script) {
    std::optional<std::string> result;
    view->ExecuteJavaScript(script, [&](bool, const std::string& text) { result = text; });
    Expect(test::RunUntil([&] { return result.has_value(); }, kPatienceMs), "Asking a page");
    return *result;
  }

  // `condition`: a script that becomes true. The page is asked again at once, so that the end is not missed by much.
  static void Await(ui::CefWebView* view, const std::string& condition) {
    const std::string script = "(" + condition + ") ? 'yes' : ''";
    const int64_t end = platform::TicksMs() + kPatienceMs;
    while (Eval(view, script) != "yes") Expect(platform::TicksMs() < end, condition);
  }

  // `shown`: a script that gives null until the page holds what is waited for, and then something that is new each
  // time. Two frames are drawn after that.
  static void AwaitPaint(ui::CefWebView* view, const std::string& shown) {
    Await(view, "(() => { const shown = " + shown +
                    "; if (!shown) return false; if (window.awaited !== shown) { window.awaited = shown; "
                    "requestAnimationFrame(() => requestAnimationFrame(() => { window.painted = shown; })); } "
                    "return window.painted === shown; })()");
  }

 private:
  static constexpr int kPatienceMs = 60'000;
};

}  // namespace bench
