#include "ui/web_login/oauth_window.h"

#include "engine/pages/app_host.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "protocol/proxy/proxy_manager.h"
#include "shared/json.h"
#include "shared/text.h"
#include "shared/url_text.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/web_login/page_watcher.h"

namespace ui {
namespace {

// Where a provider sends the result that has no page to show it. No browser opens this.
constexpr std::string_view kOutOfBand = "urn:ietf:wg:oauth:2.0:oob";

// By oauth::ProviderKind.
constexpr const char* kScopes[] = {
    "https://mail.google.com/ https://www.googleapis.com/auth/userinfo.email "
    "https://www.googleapis.com/auth/userinfo.profile https://www.googleapis.com/auth/carddav "
    "https://www.googleapis.com/auth/calendar",
    "wl.imap wl.emails wl.offline_access wl.basic"};

std::string MakeAddress(const oauth::Provider& provider, const std::string& login_hint, const std::string& mark) {
  std::string url = provider.page + "?client_id=" + shared::PercentEncode(provider.client) +
                    "&redirect_uri=" + std::string(kOutOfBand) + "&response_type=code&state=" + mark +
                    "&scope=" + shared::PercentEncode(kScopes[provider.kind]);
  if (!login_hint.empty()) url += "&login_hint=" + shared::PercentEncode(login_hint);
  return url;
}

// As it stands there.
std::string_view FindQueryValue(std::string_view query, std::string_view name) {
  for (const std::string_view part : shared::SplitAndTrim(query, '&')) {
    if (part.starts_with(name) && part.substr(name.size()).starts_with('=')) return part.substr(name.size() + 1);
  }
  return {};
}

}  // namespace

OAuthWindow::OAuthWindow(oauth::Provider provider, std::string address, Callback done)
    : WebLoginWindow(kName, address),
      provider_(std::move(provider)),
      address_(std::move(address)),
      done_(std::move(done)) {}

void OAuthWindow::InitWindow() {
  WebLoginWindow::InitWindow();
  LOG(INFO) << ": Login use OAuth";
  if (provider_.kind == oauth::kMicrosoft) {
    return ReadPageWatcher("oauth_watch.js",
                           ToWeakCallback([this](const std::string& script) { Open(script, std::nullopt); }));
  }
  const auto did_find = [this](const AppProxyConfigPtr& config) {
    const proxy::CustomProxyPtr relay = proxy::ToCustomProxy(config);
    const bool has_own = proxy::CustomProxyManager::GetInstance()->HasProxy();
    LOG(INFO) << ": Login use proxy " << (relay ? 1 : 0);
    if (!relay || has_own) return Open("", std::nullopt);
    platform::http::Context context;
    proxy::ApplyCustomProxyToBuilder(&context, *relay);
    Open("", context.proxy);
  };
  AutoProxyManager::GetInstance()->QueryProxyConfig(address_, 1, ToWeakCallback(did_find));
}

void OAuthWindow::Open(const std::string& isolated_script, std::optional<platform::web::WebProxy> proxy) {
  ShowPage({.url = MakeAddress(provider_, address_, mark_),
            .service = provider_.name,
            .note = FormatString(GetStringById("STRID_LOGIN_PAGE_PERMISSION"), provider_.name.c_str()),
            .isolated_script = isolated_script,
            .app_host = isolated_script.empty() ? nullptr : MakeWatcherHost(),
            .proxy = std::move(proxy)});
}

// What the script hears beside the pages.
std::shared_ptr<qx::AppHost> OAuthWindow::MakeWatcherHost() {
  const auto answer = [this](auto react) {
    return ToWeakCallback([this, react](const std::string& params, const qx::JsQueryPtr& query) {
      if (IsOnHost(shown(), provider_.page)) react(shared::JsonRead(params));
      query->Success();
    });
  };
  const auto module = std::make_shared<qx::JsModule>("oauth");
  module->RegisterMethod("userChanged", answer([this](const shared::Json& params) {
                           const std::string user = params.Get("user", std::string());
                           if (!user.empty()) address_ = user;
                         }));
  module->RegisterMethod("submitted", answer([this](const shared::Json& params) {
                           const auto url = platform::http::Url::Parse(params.Get("url", std::string()));
                           if (!url || !url->path().starts_with("/Consent/Update")) return;
                           LOG(INFO) << "User clicked auth";
                           ShowWaiting();
                         }));
  const auto host = std::make_shared<qx::AppHost>();
  host->RegisterModule(module);
  return host;
}

// Microsoft's end.

bool OAuthWindow::IsResult(const std::string& url, const std::string& from) const {
  return provider_.kind == oauth::kMicrosoft && url.starts_with(std::string(kOutOfBand) + "?") &&
         IsOnHost(from, provider_.page);
}

void OAuthWindow::OnResult(const std::string& url) {
  const std::string_view result = std::string_view(url).substr(kOutOfBand.size() + 1);
  TakeAnswer(result, FindQueryValue(result, "error") == "access_denied" ? kDenied : kUnusable);
}

// Google's.

bool OAuthWindow::IsApprovalPage(const std::string& url) const {
  const auto page = platform::http::Url::Parse(provider_.page);
  const auto approval = page ? page->Resolve("/o/oauth2/approval") : std::nullopt;
  return provider_.kind == oauth::kGoogle && approval && IsSamePage(url, approval->text());
}

void OAuthWindow::OnPageStart(const std::string& url) {
  if (IsApprovalPage(url)) ShowWaiting();
}

void OAuthWindow::OnPageEnd(const std::string& url, int http_status) {
  constexpr int kMethodNotAllowed = 405, kFirstError = 400;
  if (!IsApprovalPage(url)) return;
  if (http_status == kMethodNotAllowed) return Finish(kUnusable);
  if (http_status >= kFirstError) return;
  const std::string query = platform::http::Url::Parse(url)->query();
  TakeAnswer(shared::PercentDecode(FindQueryValue(query, "response")), kDenied);
}

// The end.

// Any page can lead to the address of a result, with the permission for somebody else's mailbox.
void OAuthWindow::TakeAnswer(std::string_view result, Result without_code) {
  const std::string_view code = FindQueryValue(result, "code");
  if (code.empty()) return Finish(without_code);
  if (FindQueryValue(result, "state") == mark_) return DidGetAuthCode(std::string(code));
  LOG(ERROR) << "The permission is no answer to this window";
  Finish(kUnusable);
}

void OAuthWindow::DidGetAuthCode(const std::string& code) {
  if (IsFinishing() || !done_) return;
  LOG(INFO) << "DidGetAuthCode: allow = 1";
  ShowFinishing(address_);
  const Callback done = done_;  // the window may go
  done(kAuthorised, code, address_);
}

void OAuthWindow::Finish(int result) {
  LOG(INFO) << "DidGetAuthCode: allow = 0";
  const Callback done = std::exchange(done_, nullptr);
  Close();
  if (done) done(result, "", result == kUnusable ? "" : address_);
}

void OAuthWindow::OnFinalMessage() {
  const Callback done = std::exchange(done_, nullptr);
  const int result = has_gone_back() ? kReturned : kClosed;
  const std::string address = address_;
  WebLoginWindow::OnFinalMessage();
  if (done) done(result, "", result == kReturned ? "" : address);
}

void OAuthWindow::End() {
  done_ = nullptr;
  Close();
}

WeakReference<OAuthWindow> ShowOAuthWindow(WindowId owner, const std::string& address, const oauth::Provider& provider,
                                           OAuthWindow::Callback done, bool shown_when_locked) {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<OAuthWindow>(address)) {
    open->ActivateWindow();
    return open;
  }
  auto* const window = new OAuthWindow(provider, address, std::move(done));
  window->SetShownWhenLocked(shown_when_locked);
  return window->OpenBeside(owner) ? window : nullptr;
}

}  // namespace ui
