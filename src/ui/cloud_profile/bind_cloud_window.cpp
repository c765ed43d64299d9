/*
 * Shows one line per kind of login and lets the user bind, exchange or remove it. Refresh redraws
 * the lines from the cloud cache, at the start and on notifications; a click goes through Act,
 * which picks the login window or a question box. The login windows get an empty callback, so a
 * new binding shows up here only through a notification. A logout closes the window.
 */
#include "ui/cloud_profile/bind_cloud_window.h"

#include "engine/cloud/cloud_service.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "protocol/cloud/cloud_command.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/login_window/tavik_third_login_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/msgbox/need_upgrade_box.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

using enum cache::CloudBinding::Kind;

constexpr uint32_t kTooOld = 409;

std::string GetKindName(int kind) {
  // Indexed by the kind, so the order must follow the enum, with slot 0 kept empty. A new kind
  // needs an entry here, or the lookup runs past the end.
  constexpr const char* kNames[] = {"", "STRID_CLOUD_BIND_WINDOW_MOBILE", "STRID_CLOUD_BIND_WINDOW_WEIXIN",
                                    "STRID_CLOUD_BIND_WINDOW_QQ", "STRID_CLOUD_BIND_WINDOW_WEIBO"};
  return GetStringById(kNames[kind]);
}

}  // namespace

void BindCloudWindow::InitWindow() {
  cloud_.OnCloudDataChanged = [this] { Refresh(); };
  cloud_.OnCloudBindingsChanged = [this] { Refresh(); };
  cloud_.OnCloudLoginChanged = [this](bool logged_in) {
    if (!logged_in) Close(1);
  };
  Refresh();
  FindControl("btn_ok")->SetFocus();
}

void BindCloudWindow::Refresh() {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // Relies on the kinds being consecutive from kMobile to kWeibo. The control names are put
  // together from the type name, so the layout needs an icon, a label and a button for each.
  for (int kind = kMobile; kind <= kWeibo; ++kind) {
    const std::string name = qx::GetBindTypeName(kind);
    const bool bound = cloud->IsBound(kind);
    FindControl("icon_" + name)->SetEnabled(bound);
    auto* const who = FindControl<Label>("lab_" + name);
    who->SetText(bound ? cloud->GetBinding(kind).nickname : "未绑定");
    who->SetStateTextColor(kStateNormal, bound ? "summary" : "richedit_prompt");
    who->SetToolTipText(bound ? who->GetText() : "");
    auto* const button = FindControl<Button>("btn_op_" + name);
    // A bound phone can only be exchanged, so its button is not red. The other kinds switch
    // between bind and unbind.
    const bool removes = bound && kind != kMobile;
    button->SetTextId(!bound    ? "STRID_CLOUD_PROFILE_BIND"
                      : removes ? "STRID_CLOUD_PROFILE_UNBIND"
                                : "STRID_CLOUD_PROFILE_EXCHANGE");
    button->SetStateTextColor(kStateNormal, removes ? "red" : bound ? "textdefaultcolor" : "sk_theme_text");
    // Without third-party login an unbound kind has no button, but a bound one keeps it and can
    // still be removed.
    button->SetVisible(bound || kind == kMobile || HasThirdLogin());
  }
}

void BindCloudWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") Close(1);
  for (int kind = kMobile; kind <= kWeibo; ++kind) {
    if (name == "btn_op_" + qx::GetBindTypeName(kind)) Act(kind);
  }
}

void BindCloudWindow::Act(int kind) {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (!cloud->IsBound(kind)) return ShowTavikLoginWindow(GetHandle(), kind, "", {});
  if (kind == kMobile) return ShowTavikLoginWindow(GetHandle(), kind, cloud->GetBinding(kind).openid, {});
  // Keeps one way into the account. With only QQ bound the count is 1 and there is no phone, so
  // the user is asked to bind one; with QQ and Weibo the count is 2 and either may go.
  cloud->IsBound(kMobile) || cloud->CountBindings() > 1 ? AskForUnbinding(kind) : AskForMobile(kind);
}

void BindCloudWindow::AskForMobile(int kind) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_CLOUD_BIND_WINDOW_UNBIND_TIPS"), GetKindName(kind)));
  box->SetButtonTexts("STRID_CLOUD_BIND_WINDOW_BTN_BIND_MOBILE", "", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   // Reached while no phone is bound, so Act opens the login window to bind one.
                   if (result == MsgBox::kYes) Act(kMobile);
                 }));
}

void BindCloudWindow::AskForUnbinding(int kind) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_CLOUD_BIND_WINDOW_UNBIND_TIPS_WITH_TEL"), GetKindName(kind)));
  box->SetButtonTexts("", "STRID_OK", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this, kind](int result) {
                   // OK is the second button text here, and consent arrives as kNo.
                   if (result == MsgBox::kNo) UnBind(kind);
                 }));
}

void BindCloudWindow::UnBind(int kind) {
  Control* const button = FindControl("btn_op_" + qx::GetBindTypeName(kind));
  // Disabled while the request runs, so that a second click can't send another. The callback
  // enables it before it looks at the error, since the branch for kTooOld returns early.
  button->SetEnabled(false);
  qx::CloudService::UnBind(kind, ToWeakCallback([this, button](const shared::ErrorPtr& error) {
                             button->SetEnabled(true);
                             if (cloud::IsCloudError(error, kTooOld)) return ShowNeedUpgradeMsgBox(GetHandle());
                             if (error) ShowToast(GetHandle(), MsgBox::kIconWrong, "STRID_CLOUD_PROFILE_UNBIND_FAILED");
                           }));
}

void ShowBindCloudWindow(WindowId owner) {
  if (DialogWindow::ActivateOpen(BindCloudWindow::kName)) return;
  auto* const window = new BindCloudWindow;
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
