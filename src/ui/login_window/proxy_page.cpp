/*
 * Lets the user choose, check and apply a proxy from the login window. Each type has its own draft
 * in proxies_, and type_ says which one the shared edit fields show. Open loads the drafts from
 * the manager; KeepFields writes the fields back, and has to run before a draft is used or another
 * one is shown. Verify only tests the current draft, and Apply hands it to the manager whether or
 * not it was tested.
 */
#include "ui/login_window/proxy_page.h"

#include <charconv>

#include "engine/usage/statistics.h"
#include "protocol/base/proxy_tunnel.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/server_form.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

using proxy::CustomProxy;
using proxy::CustomProxyManager;

// The position is the type's number, from kNone to kSocks5, so the order must match CustomProxy;
// kUsualPorts and proxies_ are indexed the same way.
constexpr const char* kOptions[] = {"no_proxy", "http_proxy", "socks4_proxy", "socks5_proxy"};  // by type

// 0 stands for no usable port. "8080" gives 8080, "80x" gives 80 because reading stops at the
// first other character, and "70000" gives 0, since from_chars leaves the value alone when it does
// not fit.
uint16_t ReadPort(const std::string& text) {
  uint16_t port = 0;
  std::from_chars(text.data(), text.data() + text.size(), port);
  return port;
}

}  // namespace

void ProxyPage::DoInit() {
  BuildBoxFromXmlCached(this, "login_window/page_proxy.xml");
  const auto edit = [this](const char* name) { return static_cast<RichEdit*>(FindSubControl(name)); };
  server_ = edit("edt_ip_address");
  port_ = edit("edt_port");
  user_ = edit("edt_username");
  password_ = edit("edt_password");
  SetPasswordStyle(password_);
  for (RichEdit* field : {server_, port_, user_, password_}) {
    field->AttachTextChange([this](const EventArgs&) {
      UpdateButtons();
      return true;
    });
  }
  for (int type = CustomProxy::kNone; type <= CustomProxy::kSocks5; ++type) {
    FindSubControl(kOptions[type])->AttachSelect([this, type](const EventArgs&) {
      ChooseType(type);
      return true;
    });
  }
  FindSubControl("btn_proxy_check")->AttachClick([this](const EventArgs&) {
    Verify();
    return false;
  });
  FindSubControl("btn_proxy_ok")->AttachClick([this](const EventArgs&) {
    Apply();
    return false;
  });
}

void ProxyPage::Open() {
  constexpr uint16_t kUsualPorts[] = {0, 80, 1080, 1080};
  const CustomProxyManager* const manager = CustomProxyManager::GetInstance();
  // Starts after kNone, which has no settings: its draft is neither loaded here nor written by
  // KeepFields.
  for (int type = CustomProxy::kHttp; type <= CustomProxy::kSocks5; ++type) {
    const proxy::CustomProxyPtr known = manager->GetProxyConfigOfKind(type);
    proxies_[type] = known ? *known : CustomProxy{.type = type, .port = kUsualPorts[type]};
  }
  const proxy::CustomProxyPtr used = manager->GetProxyConfig();
  type_ = used ? used->type : CustomProxy::kNone;
  auto* const option = static_cast<Option*>(FindSubControl(kOptions[type_]));
  option->Selected(true);
  option->SetFocus();
  ShowFields();
}

void ProxyPage::ChooseType(int type) {
  // Must come before type_ changes: going from type 1 to 3, the fields belong in proxies_[1], and
  // then proxies_[3] is shown.
  KeepFields();
  type_ = type;
  ShowFields();
}

void ProxyPage::KeepFields() {
  if (type_ == CustomProxy::kNone) return;
  proxies_[type_] = {.type = type_,
                     .server = GetTrimmedText(server_),
                     .port = ReadPort(GetTrimmedText(port_)),
                     .username = user_->GetText(),
                     .password = password_->GetText()};
}

void ProxyPage::ShowFields() {
  const CustomProxy shown = proxies_[type_];
  server_->SetText(shown.server);
  port_->SetText(shown.port ? std::to_string(shown.port) : "");
  user_->SetText(shown.username);
  password_->SetText(shown.password);
  for (const char* name : {"box_labels", "box_edts"}) FindSubControl(name)->SetEnabled(type_ != CustomProxy::kNone);
  FindSubControl("btn_proxy_check")->SetVisible(type_ != CustomProxy::kNone);
  // The type counts for the buttons as well, and it can change without any text changing.
  UpdateButtons();
  if (type_ != CustomProxy::kNone) server_->SetFocus();
}

void ProxyPage::UpdateButtons() {
  const bool complete =
      type_ == CustomProxy::kNone || (!GetTrimmedText(server_).empty() && ReadPort(GetTrimmedText(port_)) != 0);
  FindSubControl("btn_proxy_ok")->SetEnabled(complete);
  FindSubControl("btn_proxy_check")->SetEnabled(complete);
  // The last check was for other values, so its message goes with the first edit.
  FindSubControl("lab_proxy_error")->SetVisible(false);
}

void ProxyPage::Verify() {
  KeepFields();
  SetBusy(true);
  qx::Statistics::IncreaseCount("op_proxy_apply_on_login");
  TestProxyValidity(proxies_[type_], ToWeakCallback([this](int result) { DidVerify(result); }));
}

void ProxyPage::DidVerify(int result) {
  SetBusy(false);
  const auto [text_id, color] = [result]() -> std::pair<const char*, const char*> {
    switch (static_cast<mail::ProxyResult>(result)) {
      case mail::ProxyResult::Ok:
        return {"STRID_PROXY_USEABLE", "sk_theme_text"};
      case mail::ProxyResult::Connection:
        return {"STRID_PROXY_ERROR_CONNECT", "error"};
      case mail::ProxyResult::Authentication:
        return {"STRID_PROXY_ERROR_AUTHFAIL", "error"};
      // A number that names none of the results above is told as an unknown error.
      default:
        return {"STRID_PROXY_ERROR_UNKNOWN", "error"};
    }
  }();
  auto* const label = static_cast<Label*>(FindSubControl("lab_proxy_error"));
  label->SetStateTextColor(kStateNormal, color);
  label->SetText(GetStringById(text_id));
  label->SetVisible(true);
}

void ProxyPage::SetBusy(bool busy) {
  for (const char* name : {"btn_proxy_ok", "btn_proxy_cancel", "box_config_area"}) {
    FindSubControl(name)->SetEnabled(!busy);
  }
  FindSubControl("btn_proxy_check")->SetVisible(!busy);
  FindSubControl("ctl_proxy_logging")->SetVisible(busy);
  if (busy) FindSubControl("lab_proxy_error")->SetVisible(false);
}

void ProxyPage::Apply() {
  KeepFields();
  if (type_ == CustomProxy::kNone) {
    CustomProxyManager::GetInstance()->ApplyProxy(CustomProxy::kNone);
  } else {
    // The manager gets a copy of its own, so later edits on the page do not reach the settings it
    // was given.
    CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<CustomProxy>(proxies_[type_]), true);
    qx::Statistics::IncreaseCount("op_proxy_apply_succeed_on_login");
  }
  if (applied_) applied_();
}

}  // namespace ui
