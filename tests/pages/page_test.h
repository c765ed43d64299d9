/*
 * Gives page tests a window with a web view, its bridge and a controller, and ways to question the
 * page. SetUp does not create the browser; a derived class does so with params_ once its pages are
 * in place. Reports of readiness travel from host_ to controller_. Answers arrive in callbacks, so
 * Eval and Get run the loop until one comes or 20 seconds are over.
 */
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "engine/pages/js_ui_module.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/box.h"
#include "ui/webview/cef_web_view.h"
#include "ui/webview/page_script.h"
#include "ui/webview/web_view_controller.h"

namespace test {

// A window with one web view, its bridge and a controller, as every page of the client has them.
class PageTest : public WindowTest {
 protected:
  void SetUp() override {
    StartBrowser();
    window_ = HostWindow::Open("<Box name=\"root\" />");
    view_ = new ui::CefWebView;
    window_->FindControl<ui::Box>("root")->Add(view_);
    host_->RegisterModule(module_);
    controller_ = std::make_unique<ui::WebViewControllerBase>(view_);
    // The controller learns of a page's readiness only through this forwarding; the count is for
    // the tests.
    host_->SetWebReadyCallback([this](const std::string& params) {
      ++reports_;
      controller_->OnWebReady(params);
    });
    params_.app_host = host_;
    params_.on_created = [this](bool created) { created_ = created; };
  }

  void Load(const std::string& html, const std::string& url) {
    // Reset before loading, or the readiness of the previous page would count for the new one.
    controller_->ResetWebReady();
    view_->LoadString(html, url);
  }

  std::string Eval(const std::string& script) {
    std::optional<std::string> result;
    view_->ExecuteJavaScript(script, [&](bool ok, const std::string& text) { result = ok ? text : "failed"; });
    EXPECT_TRUE(RunUntil([&] { return result.has_value(); }, 20000)) << script;
    return result.value_or("no answer");
  }
  // Compares the whole answer as text, so a script that yields a number is best turned into a
  // string.
  testing::AssertionResult WaitFor(const std::string& script, const std::string& text) {
    return Becomes([&] { return Eval(script); }, text, 20000);
  }
  // The page's own answer to a call; "failed" when it has none.
  std::string Get(const std::string& method, const std::string& param) {
    // Stays unset until the callback runs, which keeps an empty answer apart from none.
    std::optional<std::string> result;
    controller_->ExecuteScriptWithResultCallback(
        ui::WebAppCall(method, param), [&](bool ok, const std::string& text) { result = ok ? text : "failed"; },
        ui::kDefaultWebReadyKey);
    EXPECT_TRUE(RunUntil([&] { return result.has_value(); }, 20000));
    return result.value_or("no answer");
  }

  HostWindow* window_ = nullptr;
  ui::CefWebView* view_ = nullptr;
  ui::CefWebView::Params params_;
  std::shared_ptr<qx::AppHost> host_ = std::make_shared<qx::AppHost>();
  std::shared_ptr<qx::JsUIModule> module_ = std::make_shared<qx::JsUIModule>();
  std::unique_ptr<ui::WebViewControllerBase> controller_;
  std::optional<bool> created_;
  int reports_ = 0;
};

}  // namespace test
