#include "ui/webview/cef_handlers.h"

#include "platform/base/log.h"
#include "shared/json.h"
#include "ui/webview/page_script.h"

namespace ui {

using platform::web::Navigation;

bool QXCefRequestHandler::AllowNavigation(const Navigation& navigation) {
  if (navigation.cause == Navigation::kForm && block_forms_) return false;
  if (navigation.cause == Navigation::kRedirect && !navigation.main_frame && block_redirects_) {
    LOG(WARNING) << "WebView: client redirection blocked, url: " << navigation.url.substr(0, navigation.url.find('?'));
    return false;
  }
  return true;
}

ProxyRequestHandler::ProxyRequestHandler() {
  FollowUserProxy();
}

ProxyRequestHandler::ProxyRequestHandler(const platform::web::WebProxy& fixed) {
  override_.emplace(fixed);
}

void DefaultCefFindHandler::Find(platform::web::WebView* browser, const std::string& text) {
  if (!browser) {
    LOG(WARNING) << "ui::DefaultCefFindHandler::Find"
                 << ": browser is null.";
    return;
  }
  if (text.empty()) return;
  text_ = text;
  Ask(browser, 0);
}

void DefaultCefFindHandler::FindNext(platform::web::WebView* browser, bool forward) {
  if (!browser) {
    LOG(WARNING) << "ui::DefaultCefFindHandler::FindNext"
                 << ": browser is null.";
    return;
  }
  if (!text_.empty()) Ask(browser, forward ? 1 : -1);
}

void DefaultCefFindHandler::StopFinding(platform::web::WebView* browser, bool clear_selection) {
  text_.clear();
  if (!browser) return;
  Ask(browser, 0);
  if (clear_selection) browser->RunScript("getSelection().removeAllRanges()");
}

void DefaultCefFindHandler::SetFindResultCallback(std::function<void(int active, int count)> callback) {
  found_ = std::move(callback);
}

void DefaultCefFindHandler::Ask(platform::web::WebView* browser, int step) const {
  shared::Json request = shared::Json::MakeObject();
  request.Set("words", text_);
  request.Set("step", step);
  browser->RunScript(WebUICall("find", shared::JsonWrite(request)));
}

void DefaultCefFindHandler::OnFindResult(const std::string& text, int active, int count) {
  if (text_ != text || text_.empty()) return;  // of a search that has ended
  if (const auto found = found_) found(active, count);
}

DefaultCefHandlerHub::DefaultCefHandlerHub(bool block_forms, bool block_redirects,
                                           std::function<void()> on_render_crash) {
  auto requests = std::make_shared<QXCefRequestHandler>();
  requests->SetBlockForms(block_forms);
  requests->SetBlockRedirects(block_redirects);
  SetRequestHandler(std::move(requests));
  SetRenderCrashCallback(std::move(on_render_crash));
}

}  // namespace ui
