#include "ui/webview/cef_web_view.h"

#include <cmath>
#include <set>

#include "engine/pages/js_hooks.h"
#include "engine/pages/page_text.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "ui/base/lock_key.h"
#include "ui/framework/window.h"
#include "ui/skin/skin_manager.h"
#include "ui/webview/mail_context_menu.h"
#include "ui/webview/page_link.h"
#include "ui/webview/spell_check.h"

namespace ui {
namespace {

using platform::web::Navigation;
using platform::web::WebProfile;
using platform::web::WebView;

constexpr std::string_view kOwnPages = "quorvane://webui/pages/";
constexpr char kBlank[] = "about:blank";

std::set<CefWebView*>& GetViews() {
  static auto* views = new std::set<CefWebView*>;
  return *views;
}

std::string AddSkin(const std::string& url) {
  if (!url.starts_with(kOwnPages)) return url;
  const size_t place = std::min(url.find('#'), url.size());
  const char* const sign = url.find('?') < place ? "&" : "?";
  return url.substr(0, place) + sign + "skin=" + SkinManager::GetInstance()->GetCurrentSkin().id + url.substr(place);
}

bool IsWebAddress(const std::string& url) {
  return url.starts_with("https://") || url.starts_with("http://") || url == kBlank;
}

}  // namespace

CefWebView::CefWebView() {
  params_.handler_hub = std::make_shared<DefaultCefHandlerHub>(true, true);
  GetViews().insert(this);
}

CefWebView::~CefWebView() {
  GetViews().erase(this);
  if (params_.app_host) params_.app_host->DropQueries();
  browser_.reset();
  FinishWaitingScripts();
}

// The browser's own start takes longer than all the rest of a window, which is shown first.
void CefWebView::CreateBrowser(const Params& params) {
  if (std::exchange(asked_, true)) {
    LOG(ERROR) << "A web view has its browser already";
    return;
  }
  const std::shared_ptr<CefHandlerHub> hub = params.handler_hub ? params.handler_hub : params_.handler_hub;
  params_ = params;
  params_.handler_hub = hub;
  if (waiting_url_.empty()) LoadURL(params_.url.empty() ? kBlank : params_.url);
  platform::TaskRunner::Current()->Post(ToWeakCallback([this] { DoCreateBrowser(); }));
}

void CefWebView::DoCreateBrowser() {
  const platform::WindowId window = GetWindow() ? GetWindow()->GetHandle() : 0;
  FollowUserProxy();
  if (window && WebProfile::Own()) {
    platform::web::WebViewOptions options{.profile = params_.shows_mails ? WebProfile::Mails() : params_.profile,
                                          .background = params_.background};
    if (params_.app_host) {
      params_.app_host->owner = window;
      options.channel = HasOwnPages() ? platform::web::WebViewOptions::kPage : platform::web::WebViewOptions::kIsolated;
      options.isolated_script = params_.isolated_script;
    }
    browser_ = WebView::Create(window, this, options);
  }
  if (browser_) {
    ApplySpellCheck();
    browser_->SetInputEnabled(input_enabled_);
    UpdatePlace();
    browser_->Load(std::exchange(waiting_url_, {}));
    if (GetWindow()->GetFocusControl() == this) browser_->Focus();
  } else {
    FinishWaitingScripts();
  }
  OnBrowserCreated(browser_ != nullptr);
}

void CefWebView::OnBrowserCreated(bool created) {
  if (const auto tell = params_.on_created) tell(created);
}

// Loading.

void CefWebView::LoadURL(const std::string& url) {
  text_.reset();
  Load(AddSkin(url));
}

void CefWebView::LoadString(const std::string& html, const std::string& url) {
  if (html.empty() || url.empty()) return;
  text_ = std::make_unique<qx::PageText>(AddSkin(url), html);
  Load(text_->url());
}

void CefWebView::Load(const std::string& url) {
  if (params_.app_host) params_.app_host->DropQueries();  // of the page before
  if (browser_) {
    browser_->Load(url);
  } else {
    waiting_url_ = url;
  }
}

// Scripts.

void CefWebView::ExecuteJavaScript(const std::string& script) {
  ExecuteJavaScript(script, WebView::ScriptResult());
}

void CefWebView::ExecuteJavaScript(const std::string& script, std::function<void()> done) {
  ExecuteJavaScript(script, WebView::ScriptResult([done = std::move(done)](bool, const std::string&) {
                      if (done) done();
                    }));
}

void CefWebView::ExecuteJavaScript(const std::string& script, WebView::ScriptResult result) {
  if (takes_scripts_) {
    browser_->RunScript(script, std::move(result));
  } else {
    waiting_scripts_.push_back({script, std::move(result)});
  }
}

void CefWebView::RunWaitingScripts() {
  if (std::exchange(takes_scripts_, true)) return;
  for (WaitingScript& waiting : std::exchange(waiting_scripts_, {})) {
    browser_->RunScript(waiting.script, std::move(waiting.result));
  }
}

void CefWebView::FinishWaitingScripts() {
  for (const WaitingScript& waiting : std::exchange(waiting_scripts_, {})) {
    if (waiting.result) waiting.result(false, {});
  }
}

// The place of the browser's window.

void CefWebView::UpdatePlace() {
  if (!browser_) return;
  const Rect place = GetPos();
  if (applied_zoom_ != GetPixelsPerPoint()) browser_->SetZoom(applied_zoom_ = GetPixelsPerPoint());
  if (!place.empty()) browser_->SetRect(place);
  browser_->SetVisible(IsBrowserVisible() && !place.empty());
}

void CefWebView::SetPos(const Rect& rect) {
  const WeakFlag alive = GetWeakFlag();
  Control::SetPos(rect);
  if (!alive.expired()) UpdatePlace();
}

void CefWebView::SetVisible(bool visible) {
  const WeakFlag alive = GetWeakFlag();
  Control::SetVisible(visible);
  if (!alive.expired()) UpdatePlace();
}

void CefWebView::SetInternVisible(bool visible) {
  const WeakFlag alive = GetWeakFlag();
  Control::SetInternVisible(visible);
  if (!alive.expired()) UpdatePlace();
}

bool CefWebView::IsBrowserVisible() const {
  return browser_ && browser_visible_ && IsVisible();
}

void CefWebView::EnableBrowserWindow(bool enabled) {
  input_enabled_ = enabled;
  if (browser_) browser_->SetInputEnabled(enabled);
}

void CefWebView::HoldKeys(bool hold) {
  if (browser_) browser_->HoldKeys(hold);
}

void CefWebView::CoverBrowser(bool covered) {
  if (browser_) browser_->SetCovered(covered);
}

void CefWebView::SetFocusToBrowser() {
  if (browser_) browser_->Focus();
}

void CefWebView::HandleMessage(const EventArgs& args) {
  if (args.type == kEventSetFocus) return SetFocusToBrowser();
  Control::HandleMessage(args);
}

void CefWebView::SetZoom(double zoom) {
  zoom_ = zoom;
  UpdatePlace();
}

double CefWebView::GetPixelsPerPoint() const {
  return zoom_ * (GetWindow() ? GetWindow()->GetScale() : 1);
}

Rect CefWebView::PageToScreen(const Rect& css_pixels) const {
  if (!browser_) return {};
  const Rect screen = browser_->ScreenRect();
  const auto scale = [this](int value) { return static_cast<int>(std::lround(value * applied_zoom_)); };
  return {screen.left + scale(css_pixels.left), screen.top + scale(css_pixels.top),
          screen.left + scale(css_pixels.right), screen.top + scale(css_pixels.bottom)};
}

// What the browser tells and asks.

bool CefWebView::AllowNavigation(const Navigation& navigation) {
  const auto handler = params_.handler_hub->GetRequestHandler();
  if (!MayShow(navigation)) {
    if (handler) handler->OnRefused(navigation);
    if (navigation.cause == Navigation::kLink) FollowLink(navigation.url);
    return false;
  }
  return !handler || handler->AllowNavigation(navigation);
}

// A page of ours is only where native code has put it, and its frames show only what it writes into them.
bool CefWebView::MayShow(const Navigation& navigation) const {
  const std::string& url = navigation.url;
  if (!HasOwnPages()) return !navigation.main_frame || IsWebAddress(url);
  const bool by_itself = navigation.cause == Navigation::kNative || navigation.cause == Navigation::kReload ||
                         navigation.cause == Navigation::kOther;
  return by_itself && (url == kBlank || (navigation.main_frame && url.starts_with(kOwnPages)));
}

void CefWebView::FollowLink(const std::string& url) {
  platform::TaskRunner::Current()->Post(
      ToWeakCallback([this, url] { OpenPageLink(GetWindow() ? GetWindow()->GetHandle() : 0, url); }));
}

void CefWebView::OnNewWindow(const std::string& url) {
  FollowLink(url);
}

void CefWebView::OnAddressChange(const std::string& url) {
  if (const auto handler = params_.handler_hub->GetLoadHandler()) handler->OnAddressChange(url);
}

void CefWebView::OnLoadStart(const std::string& url) {
  lost_ = false;
  const auto handler = params_.handler_hub->GetLoadHandler();
  if (!handler) return;
  handler->OnLoadStart(url);
  handler->OnLoadingStateChange(true, browser_ && browser_->CanGoBack());
}

void CefWebView::OnLoadEnd(const std::string& url, int http_status) {
  RunWaitingScripts();
  const auto handler = params_.handler_hub->GetLoadHandler();
  if (!handler) return;
  handler->OnLoadEnd(url, http_status);
  handler->OnLoadingStateChange(false, browser_ && browser_->CanGoBack());
}

void CefWebView::OnLoadError(const std::string& url, int code, const std::string& text) {
  RunWaitingScripts();
  const auto handler = params_.handler_hub->GetLoadHandler();
  if (!handler) return;
  handler->OnLoadError(code, text, url);
  handler->OnLoadingStateChange(false, browser_ && browser_->CanGoBack());
}

void CefWebView::OnLoadProgress(int percent) {
  if (const auto handler = params_.handler_hub->GetLoadHandler()) handler->OnLoadProgress(percent);
}

void CefWebView::OnScriptQuery(const std::string& page, const std::string& text,
                               const platform::web::ScriptQueryPtr& query) {
  const bool is_current = !HasOwnPages() || page == (text_ ? text_->page() : "");
  if (!is_current || !params_.app_host) return;
  RunWaitingScripts();
  params_.app_host->OnQuery(text, query);
}

void CefWebView::OnContextMenu(const platform::web::ContextMenuInfo& click) {
  if (const auto handler = params_.handler_hub->GetContextMenuHandler()) handler->RunContextMenu(this, click);
}

bool CefWebView::OnKey(const platform::KeyEvent& event) {
  return LockByKey(event) || (params_.on_key && params_.on_key(event));
}

void CefWebView::OnTabOut(bool forward) {
  platform::TaskRunner::Current()->Post(ToWeakCallback([this, forward] {
    const bool taken = params_.on_tab_out && params_.on_tab_out(forward);
    if (!taken && GetWindow()) GetWindow()->MoveFocus(forward, this);
  }));
}

bool CefWebView::OnWheel(const platform::WheelEvent& event) {
  return params_.on_wheel && params_.on_wheel(event);
}

bool CefWebView::OnFiles(const std::vector<std::string>& paths) {
  return params_.on_files && params_.on_files(paths);
}

void CefWebView::OnPrintFailed() {
  const auto& show = qx::GetJsHooks().show_message;
  if (show && GetWindow()) show(GetWindow()->GetHandle(), "STRID_PRINT_FAILED");
}

void CefWebView::OnRendererGone(bool hung) {
  lost_ = true;
  hung_ = hung;
  if (params_.app_host) params_.app_host->DropQueries();
  platform::TaskRunner::Current()->Post(ToWeakCallback([this] {
    if (const auto tell = params_.handler_hub->GetRenderCrashCallback()) tell();
  }));
}

}  // namespace ui
