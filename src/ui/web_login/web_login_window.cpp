#include "ui/web_login/web_login_window.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/http/url.h"
#include "shared/thread_manager.h"
#include "ui/base/window_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

using platform::http::Url;

constexpr int kHostFont = 7, kBesideHost = 240;  // the button, the lock
constexpr int kAborted = -3, kUnknownScheme = -302;

bool IsCertificateError(int code) {
  return code <= -200 && code > -300;
}

std::optional<Url> ParseSafe(const std::string& address) {
  std::optional<Url> url = Url::Parse(address);
  if (url && url->scheme() != "https") url.reset();
  return url;
}

// The end of a host says who it is.
std::string CutFront(std::string host, const platform::FontPtr& font, int width) {
  const auto is_too_wide = [&](const std::string& text) {
    return platform::MeasureText(text, font, platform::kTextSingleLine).width > width;
  };
  if (!is_too_wide(host)) return host;
  while (host.size() > 1 && is_too_wide("…" + host)) host.erase(0, 1);
  return "…" + host;
}

std::string GetHost(const std::string& address) {
  const std::optional<Url> url = Url::Parse(address);
  return url ? url->host() : "";
}

}  // namespace

class WebLoginWindow::LoadHandler final : public DefaultCefLoadHandler {
 public:
  explicit LoadHandler(WebLoginWindow* window) : window_(window) {}
  void OnAddressChange(const std::string& url) override { window_->OnAddressChange(url); }
  void OnLoadStart(const std::string& url) override { window_->OnPageStart(url); }
  void OnLoadEnd(const std::string& url, int http_status) override { window_->OnLoadEnd(url, http_status); }
  void OnLoadError(int code, const std::string& text, const std::string& url) override {
    window_->OnLoadError(code, text, url);
  }
  void OnLoadProgress(int percent) override { window_->OnLoadProgress(percent); }

 private:
  WebLoginWindow* const window_;  // whose view tells, so it is there
};

class WebLoginWindow::RequestHandler final : public QXCefRequestHandler {
 public:
  explicit RequestHandler(WebLoginWindow* window) : window_(window) {
    SetBlockForms(false);
    if (window->page_.proxy) proxy_.emplace(*window->page_.proxy);
  }
  bool AllowNavigation(const platform::web::Navigation& navigation) override {
    return !navigation.main_frame || window_->MayOpen(navigation.url);
  }
  void OnRefused(const platform::web::Navigation& navigation) override {
    if (navigation.main_frame) window_->OnRefused(navigation.url);
  }

 private:
  WebLoginWindow* const window_;
  std::optional<WebProxyOverride> proxy_;
};

WebLoginWindow::WebLoginWindow(std::string name, std::string id) : name_(std::move(name)) {
  SetWindowId(std::move(id));
  EnableShadow();
}

// A dialog that hides while this window is open may hold its owner: that must not come to lie above the page.
bool WebLoginWindow::OpenBeside(WindowId owner, Size size) {
  if (!Create({.owner = platform::GetOwner(owner), .rect = CalcPopupAnchor(owner)})) return false;
  const Rect place = GetPos(true), screen = GetMonitorWorkArea(GetHandle());
  const int width = std::min(ScaleInt(size.width), screen.width());
  const int height = std::min(ScaleInt(size.height), place.height());  // that fits the screen
  SetPos({place.left, place.top, place.left + width, place.top + height}, true);
  CenterWindow();
  ShowWindow();
  return true;
}

void WebLoginWindow::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(
      kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  StartPatience();  // who derives may have to ask for something first
}

bool WebLoginWindow::IsSamePage(const std::string& url, const std::string& expected) {
  const std::optional<Url> one = ParseSafe(url), other = ParseSafe(expected);
  return one && other && one->host() == other->host() && one->port() == other->port() && one->path() == other->path();
}

bool WebLoginWindow::IsOnHost(const std::string& url, const std::string& expected) {
  const std::optional<Url> one = ParseSafe(url), other = ParseSafe(expected);
  return one && other && one->host() == other->host() && one->port() == other->port();
}

// The page.

void WebLoginWindow::ShowPage(Page page) {
  page_ = std::move(page);
  FindControl<Label>("label_note")->SetText(page_.note);
  CreateView();
  LoadPage(page_.url);
}

void WebLoginWindow::CreateView() {
  view_ = new CefWebView;
  FindControl<Box>("box_oauth_login_view")->Add(view_);
  const auto hub = std::make_shared<DefaultCefHandlerHub>(
      false, false, ToWeakCallback([this] { ShowLoadFailed(GetStringById("STRID_LOGIN_PAGE_STOPPED")); }));
  hub->SetLoadHandler(std::make_shared<LoadHandler>(this));
  hub->SetRequestHandler(std::make_shared<RequestHandler>(this));
  const auto profile = platform::web::WebProfile::MakePrivate(page_.user_agent.empty() ? platform::web::PlainUserAgent()
                                                                                       : page_.user_agent);
  if (profile && !page_.cookies.empty()) profile->AddCookies(page_.url, page_.cookies);
  view_->CreateBrowser(
      {.app_host = page_.app_host,
       .handler_hub = hub,
       .profile = profile,
       .isolated_script = page_.isolated_script,
       .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return event.down && OnShortcut(event); }),
       .on_created = ToWeakCallback([this](bool created) {
         if (created) return;
         LOG(ERROR) << "OnLoginViewCreated: oauth_login_view create failed";
         ShowLoadFailed("");
       })});
}

std::vector<std::string> WebLoginWindow::GetCookies(const std::string& url) const {
  const auto& profile = view_->GetParams().profile;
  return profile ? profile->GetCookies(url) : std::vector<std::string>();
}

void WebLoginWindow::LoadPage(const std::string& url) {
  asked_ = url;
  if (!ParseSafe(url)) return Show(kUnsafe);
  Show(shown_.empty() ? kOpening : kShown);
  view_->LoadURL(url);
  StartPatience();
}

// What opens at once needs no sign that it is being opened.
void WebLoginWindow::StartPatience() {
  patience_.Start(300, [this] {
    if (state_ == kOpening) FindControl("oauth_page_loading")->SetVisible(true);
  });
}

bool WebLoginWindow::MayOpen(const std::string& url) {
  if (state_ == kFinishing) return false;
  if (url == "about:blank") return true;
  if (IsResult(url, shown_)) {
    TakeResult(url);
    return false;
  }
  asked_ = url;
  refused_.clear();
  if (ParseSafe(url)) return true;
  shared::PostTaskToMain(ToWeakCallback([this] { Show(kUnsafe); }));
  return false;
}

void WebLoginWindow::TakeResult(const std::string& url) {
  shared::PostTaskToMain(ToWeakCallback([this, url] { OnResult(url); }));
}

void WebLoginWindow::OnAddressChange(const std::string& url) {
  if (state_ == kOpening || !ParseSafe(url)) return;  // the first is told before its page is there
  shown_ = url;
  if (state_ == kShown) Show(kShown);
}

void WebLoginWindow::DidOpen(const std::string& url) {
  if (state_ != kOpening || !ParseSafe(url)) return;
  shown_ = url;
  Show(kShown);
}

void WebLoginWindow::OnLoadEnd(const std::string& url, int http_status) {
  constexpr int kFirstServerError = 500;
  FindControl("progress_loading")->SetVisible(false);
  if (state_ == kFinishing || url == "about:blank") return;
  if (http_status >= kFirstServerError) {
    shown_.clear();  // nothing to come back to
    return ShowLoadFailed("HTTP " + std::to_string(http_status));
  }
  DidOpen(url);
  OnPageEnd(url, http_status);
  if (state_ == kWaiting) Show(kShown);
}

void WebLoginWindow::OnLoadError(int code, const std::string& text, const std::string& url) {
  FindControl("progress_loading")->SetVisible(false);
  if (state_ == kFinishing) return;
  // An address that no browser can open is heard of only here. Either the page itself asked for it, or the server to
  // which the page had led.
  const bool is_address = Url::Parse(url).has_value();
  if (!is_address && IsResult(url, url == refused_ ? shown_ : asked_)) return TakeResult(url);
  if (code == kAborted || code == kUnknownScheme) return;
  if (IsCertificateError(code)) return Show(kUnsafe);
  ShowLoadFailed(text);
}

void WebLoginWindow::OnLoadProgress(int percent) {
  if (percent > 0 && percent < 100) DidOpen(asked_);  // something of it is there
  auto* const bar = FindControl<Progress>("progress_loading");
  bar->SetVisible(percent < 100 && state_ != kFinishing);
  bar->SetValue(percent);
}

// What is shown.

void WebLoginWindow::ShowWaiting() {
  if (state_ == kOpening || state_ == kShown) Show(kWaiting);
}

void WebLoginWindow::ShowFinishing(const std::string& address) {
  user_ = address;
  Show(kFinishing);
}

void WebLoginWindow::ShowLoadFailed(const std::string& reason) {
  if (state_ == kFinishing) return;
  FindControl<Label>("load_failed_title")->SetTextId("STRID_LOGIN_ERROR_INVALIED_PAGES");
  FindControl<Label>("load_failed_error_text")->SetText(reason);
  Show(kFailed);
}

void WebLoginWindow::AskFor(const std::string& address) {
  user_ = address;
  ShowBand();
}

void WebLoginWindow::Show(State state) {
  state_ = state;
  const bool failed = state == kFailed || state == kUnsafe;
  if (state == kUnsafe) {
    FindControl<Label>("load_failed_title")->SetTextId("STRID_LOGIN_PAGE_UNSAFE");
    FindControl<Label>("load_failed_error_text")->SetText("");
  }
  FindControl("oauth_page_loading")->SetVisible(state == kFinishing || state == kWaiting);
  FindControl("box_load_failed")->SetVisible(failed);
  FindControl("btn_refresh_pages")->SetVisible(state == kFailed);
  FindControl<Label>("label_loading")
      ->SetTextId(state == kFinishing ? "STRID_LOGIN_PAGE_FINISHING" : "STRID_LOGIN_PAGE_OPENING");
  if (view_ && view_->IsVisible() != (state == kShown)) {
    view_->SetVisible(state == kShown);
    if (state == kShown) view_->SetFocusToBrowser();
  }
  if (state == kFailed) FindControl("btn_refresh_pages")->SetFocus();
  if (state == kUnsafe || state == kFinishing) FindControl("btn_ok")->SetFocus();  // not in a page that has gone
  ShowBand();
}

void WebLoginWindow::ShowBand() {
  const bool finishing = state_ == kFinishing, unsafe = state_ == kUnsafe,
             shown = state_ == kShown || state_ == kWaiting;
  const std::string host = GetHost(shown ? shown_ : asked_);  // in ASCII: letters of other scripts may look alike
  const bool is_latin = !page_.service.empty() && static_cast<signed char>(page_.service.back()) >= 0;
  const bool is_theirs = IsOnHost(shown ? shown_ : asked_, page_.url);
  std::string about = FormatString(GetStringById("STRID_LOGIN_PAGE_OF"), page_.service + (is_latin ? " " : ""));
  if (page_.service.empty() || !is_theirs) {
    about = FormatString(GetStringById("STRID_LOGIN_PAGE_OF_HOST"), host.c_str());
  }
  if (!user_.empty()) about = FormatString(GetStringById("STRID_LOGIN_PAGE_FOR"), user_.c_str());
  if (finishing) about = user_.empty() ? page_.service : user_;
  if (unsafe) about = GetStringById("STRID_LOGIN_PAGE_UNSAFE");
  FindControl("icon_safe")->SetVisible(shown || state_ == kOpening);
  FindControl("icon_unsafe")->SetVisible(unsafe);
  FindControl("icon_busy")->SetVisible(finishing);
  FindControl("box_band")->SetBkColor(unsafe ? "error_tint" : "bk_list");
  const bool has_note = is_theirs && !page_.note.empty();  // another host keeps none of its promises
  FindControl("box_note")->SetVisible(has_note);
  FindControl("box_foot")->SetVisible(!has_note);
  auto* const title = FindControl<Label>("label_host");
  const char* const color = unsafe ? "error" : "textdefaultcolor";
  title->SetStateTextColor(kStateNormal, color);
  title->SetText(
      finishing ? GetStringById("STRID_LOGIN_PAGE_FINISHING")
                : CutFront(host, GetFont(kHostFont), GetPos().width() - static_cast<int>(kBesideHost * GetScale())));
  auto* const second = FindControl<Label>("label_about");
  second->SetStateTextColor(kStateNormal, unsafe ? "error" : "summary");
  second->SetText(about);
}

void WebLoginWindow::OnSize(Size size, platform::WindowState state) {
  WindowEx::OnSize(size, state);
  if (view_) ShowBand();
}

// The buttons.

bool WebLoginWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

bool WebLoginWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") GoBack();
  if (name == "btn_cancel") Close();
  if (name == "btn_refresh_pages") Retry();
  return true;
}

void WebLoginWindow::GoBack() {
  platform::web::WebView* const browser = view_ ? view_->GetBrowser() : nullptr;
  if (state_ == kShown && browser && browser->CanGoBack()) return browser->GoBack();
  if ((state_ == kFailed || state_ == kUnsafe) && !shown_.empty()) return Show(kShown);
  back_ = true;
  Close();
}

void WebLoginWindow::Retry() {
  if (!view_->IsBrowserCreated()) return;
  if (shown_.empty()) return LoadPage(page_.url);
  Show(kShown);
  view_->GetBrowser()->Reload();
}

}  // namespace ui
