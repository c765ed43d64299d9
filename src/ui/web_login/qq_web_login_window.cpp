#include "ui/web_login/qq_web_login_window.h"

#include <array>

#include "engine/pages/app_host.h"
#include "engine/pages/js_qq_web_login_module.h"
#include "engine/usage/statistics.h"
#include "platform/http/url.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/msgbox/msg_box.h"
#include "ui/web_login/page_watcher.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using shared::Json;

constexpr char kFramePath[] = "/cgi-bin/frame_html";

std::string GetHost(const char* name) {  // "https://mail.qq.com"
  return shared::GetServiceText(std::string("qq_mail.") + name);
}

}  // namespace

bool QQWebLoginWindow::IsOffered() {
  return !GetHost("web").empty() && !GetHost("settings").empty();
}

QQWebLoginWindow::QQWebLoginWindow(std::string id, std::string address, Completion completion, bool reverify)
    : WebLoginWindow(kName, std::move(id)),
      address_(std::move(address)),
      completion_(std::move(completion)),
      reverify_(reverify) {}

void QQWebLoginWindow::InitWindow() {
  WebLoginWindow::InitWindow();
  const auto did_read = [this](const std::string& script) {
    const auto on_event = [this](const std::string& params, const qx::JsQueryPtr& query) {
      const bool taken = IsQQPage(shown()) && OnJsEvent(shared::JsonRead(params));
      taken ? query->Success() : query->Failure(-1, "get param failed.");
    };
    const auto host = std::make_shared<qx::AppHost>();
    host->RegisterModule(std::make_shared<qx::JsQQWebLoginModule>(ToWeakCallback(on_event)));
    ShowPage({.url = GetHost("web") + "/cgi-bin/loginpage",
              .service = "QQ",
              .note = GetStringById("STRID_LOGIN_PAGE_WITH_CODE"),
              .isolated_script = LimitToHosts(script, {GetHost("web"), GetHost("settings")}),
              .app_host = host});
  };
  ReadPageWatcher("web_login_interface.js", ToWeakCallback(did_read));
}

bool QQWebLoginWindow::IsQQPage(const std::string& url) const {
  return IsOnHost(url, GetHost("web")) || IsOnHost(url, GetHost("settings"));
}

// The way to the settings.

// Where the user comes after the login; the session stands in the address.
bool QQWebLoginWindow::IsResult(const std::string& url, const std::string&) const {
  return IsSamePage(url, GetHost("web") + kFramePath) && platform::http::Url::Parse(url)->query().starts_with("sid=");
}

void QQWebLoginWindow::OnResult(const std::string& url) {
  const std::string query = platform::http::Url::Parse(url)->query();
  session_ = query.substr(0, query.find('&'));
  OpenSettings();
}

void QQWebLoginWindow::OpenSettings() {
  LoadPage(GetHost("settings") + kFramePath + "?t=frame_html&url=/cgi-bin/setting4?fun=list&" + session_);
}

void QQWebLoginWindow::OnPageEnd(const std::string& url, int) {
  if (!IsQQPage(url)) return;
  const std::string account = shared::JsonWrite(Json::Object{{"email", address_}, {"reverify", reverify_}});
  CallJs("setEmailToEdit", account);
  CallJs("openImapSwitchIfNeed", account);
}

void QQWebLoginWindow::CallJs(const char* function, const std::string& argument) {
  if (!IsQQPage(shown())) return;
  view()->ExecuteJavaScript(argument.empty() ? PageCall(function) : PageCall(function, {argument}));
}

// What the script beside the page tells.

bool QQWebLoginWindow::OnJsEvent(const Json& event) {
  if (const Json* const login = event.Find("verifyWithPassword")) {
    int32_t type = kUnknown;
    return login->Get("type", &type) && Login(*login, "pass", type);
  }
  if (const Json* const login = event.Find("verifyAuthCode")) return Login(*login, "authCode", kAuthCode);
  if (event.Find("notifyOpenImapFailed")) {
    auto* const box = new MsgBox;
    box->SetTitleById("STRID_TIP");
    box->SetSubjectById("STRID_LOGIN_COUND_NOT_OPEN_QQ_IMAP");
    box->SetButtonTexts("STRID_OK", "", "");
    box->ShowAbove(GetHandle(), platform::Show::kNormal, ToWeakCallback([this](int) { Close(); }));
    return true;
  }
  if (const Json* const counter = event.Find("notifyStatisticsType")) {
    std::string type;
    if (!counter->Get("type", &type)) return false;
    for (const char* known : {"op_qq_login_new_open_security", "op_qq_login_new_click_security"}) {
      if (type == known) qx::Statistics::IncreaseCount(known);
    }
    return true;
  }
  if (event.Find("reOpenImapSwitch") && !session_.empty()) OpenSettings();
  return event.Find("reOpenImapSwitch");
}

bool QQWebLoginWindow::Login(const Json& login, const char* credential, int type) {
  std::string address, secret;
  if (!login.Get("email", &address) || !login.Get(credential, &secret)) return false;
  if (!address.empty()) address_ = address;
  login_type_ = type;
  if (secret.empty() || !completion_) return true;
  shared::PostTaskToMain(ToWeakCallback([this, secret] {
    const Completion completion = completion_;
    const auto reply = ToWeakCallback([this](const std::string& error) { DidVerifyAuthCode(error); });
    if (completion) completion(address_, secret, reply);
  }));
  return true;
}

void QQWebLoginWindow::DidVerifyAuthCode(const std::string& error) {
  if (error == "STRID_LOGIN_ERROR_NET_LINK" || error == "STRID_LOGIN_ERROR_PROXY_DISCONNECTED") {
    return ShowLoadFailed(GetStringById(error));
  }
  if (!error.empty()) {
    if (login_type_ == kAuthCode) CallJs("onVerifyFailed", "");
    return;
  }
  qx::Statistics::IncreaseCount("op_qq_login_new_success");
  if (!reverify_) return Close();
  constexpr std::array kCounters = {"op_qq_login_new_success_by_password",
                                    "op_qq_login_new_success_independent_password",
                                    "op_qq_login_new_success_authtoken"};  // by LoginType
  const auto type = static_cast<size_t>(login_type_);
  if (type < kCounters.size()) qx::Statistics::IncreaseCount(kCounters[type]);
  CallJs("onVerifySuccess", "");
  closing_.Start(1000, [this] { Close(); });  // the page tells the user
}

void QQWebLoginWindow::OnFinalMessage() {
  const Completion completion = std::exchange(completion_, nullptr);
  WebLoginWindow::OnFinalMessage();
  if (completion) completion("", "", {});
}

WeakReference<QQWebLoginWindow> ShowQQWebLoginWindow(WindowId owner, const std::string& address,
                                                     QQWebLoginWindow::Completion completion, bool reverify) {
  const std::string id = std::string(QQWebLoginWindow::kName) + "+" + address + "+" + (reverify ? "1" : "0");
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<QQWebLoginWindow>(id)) {
    open->ActivateWindow();
    return open;
  }
  auto* const window = new QQWebLoginWindow(id, address, std::move(completion), reverify);
  if (!window->OpenBeside(owner)) return nullptr;
  qx::Statistics::IncreaseCount("op_qq_login_new_open_web");
  return window;
}

}  // namespace ui
