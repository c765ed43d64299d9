/*
 * Holds scripts back until their page has reported that it is ready. Each script passes through
 * Run, which queues it while its key is closed and otherwise hands it to the view. OnWebReady
 * opens a key and lets its queue run; ResetWebReady closes all keys and answers the waiting
 * results with a failure.
 */
#include "ui/webview/web_view_controller.h"

#include "platform/base/log.h"
#include "shared/json.h"
#include "ui/webview/cef_web_view.h"

namespace ui {

WebViewControllerBase::WebViewControllerBase(CefWebView* view) : view_(view) {}

WebViewControllerBase::~WebViewControllerBase() {
  ResetWebReady();
}

void WebViewControllerBase::OnWebReady(const std::string& params) {
  const shared::Json report = shared::JsonRead(params);
  if (!report.IsObject()) return;
  const std::string key = MakeWebReadyKey(report.Get("accountId", int64_t{0}), report.Get("mailId", int64_t{0}));
  // Only a second report under the default key means a reload. One that repeats a mail's key just
  // goes through SetWebReady again.
  key == kDefaultWebReadyKey&& IsWebReady(key) ? OnPageAgain() : SetWebReady(key);
}

void WebViewControllerBase::OnPageAgain() {
  LOG(WARNING) << "A page has been loaded again";
  if (!view_) return;
  if (const auto restore = view_->GetHandlerHub()->GetRenderCrashCallback()) restore();
}

void WebViewControllerBase::ExecuteScript(const std::string& script, const std::string& key) {
  Run({script, {}}, key);
}

void WebViewControllerBase::ExecuteScriptWithCallback(const std::string& script, std::function<void()> done,
                                                      const std::string& key) {
  Run({script,
       [done = std::move(done)](bool, const std::string&) {
         if (done) done();
       }},
      key);
}

void WebViewControllerBase::ExecuteScriptWithResultCallback(const std::string& call,
                                                            platform::web::WebView::ScriptResult result,
                                                            const std::string& key) {
  Run({"webApp(" + call + ')', std::move(result)}, key);
}

void WebViewControllerBase::Run(Waiting waiting, const std::string& key) {
  if (!ready_.contains(key)) {
    waiting_[key].push_back(std::move(waiting));
  } else if (CefWebView* view = view_.get()) {
    view->ExecuteJavaScript(waiting.script, std::move(waiting.result));
  } else if (waiting.result) {
    // The view has gone, so the caller hears of the failure at once.
    waiting.result(false, {});
  }
}

void WebViewControllerBase::SetWebReady(const std::string& key) {
  ready_.insert(key);
  // The key is open by now, or Run would queue the scripts again. The list is taken out first, so
  // that a callback may add to waiting_ during the loop.
  for (Waiting& waiting : std::exchange(waiting_[key], {})) Run(std::move(waiting), key);
}

void WebViewControllerBase::ResetWebReady() {
  ready_.clear();
  // Swapped out for the same reason: a result may ask for another script, which then waits for the
  // next page.
  for (const auto& [key, dropped] : std::exchange(waiting_, {})) {
    for (const Waiting& waiting : dropped) {
      if (waiting.result) waiting.result(false, {});
    }
  }
}

std::string WebViewControllerBase::MakeWebReadyKey(int64_t account, int64_t mail) {
  if (account == 0 && mail == 0) return kDefaultWebReadyKey;
  // Account 5 and mail 12 give "5+12"; a single zero is kept, as in "5+0".
  return std::to_string(account) + '+' + std::to_string(mail);
}

}  // namespace ui
