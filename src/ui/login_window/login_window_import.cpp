#include "engine/accounts/account_life_span.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/login_window.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

int64_t LoginWindow::FindDeactivatedAccount() const {
  const std::string address = GetAddress();
  for (const entity::AccountMeta& removed : cache::GetCacheManager()->removed_accounts()) {
    if (platform::EqualsIgnoringCase(removed.email, address)) return removed.id;
  }
  return 0;
}

void LoginWindow::ShowActivationState(Activation state) {
  activates_ = state != kNoOffer;
  FindControl("box_password_edit")->SetVisible(!activates_);
  FindControl("box_active")->SetVisible(state == kOffered || state == kActivationFailed);
  SetBusy(state == kActivating);
  if (state == kActivating) HideMessages();
  FindControl<Button>("btn_login")
      ->SetTextId(state == kNoOffer            ? "STRID_LOGIN_LOGIN"
                  : state == kActivationFailed ? "STRID_LOGIN_ACTIVE_BTN_ACTIVE_AGAIN"
                                               : "STRID_LOGIN_ACTIVE_BTN_ACTIVE");
  if (state == kOffered) ShowTips(GetStringById("STRID_LOGIN_ACTIVE_EXIST"));
  if (state == kActivationFailed) ShowError(GetStringById("STRID_LOGIN_ACTIVE_FAILED"));
}

void LoginWindow::DoImport() {
  const int64_t account = FindDeactivatedAccount();
  if (!account) return;
  ShowActivationState(kActivating);
  qx::AccountLifeSpan::DoActive(account, ToWeakCallback([this](bool active) {
                                  active ? Finish(GetAddress()) : ShowActivationState(kActivationFailed);
                                }));
}

void LoginWindow::AddAgain() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_LOGIN_ACTIVE_ADD_ACCOUNT_TIP");
  box->SetButtonTexts("STRID_LOGIN_ACTIVE_BTN_ADD_ACCOUNT", "", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   const int64_t account = FindDeactivatedAccount();
                   if (result != MsgBox::kYes || !account) return;
                   cache::GetCacheManager()->EraseRemovedAccount(account);
                   qx::AccountLifeSpan::DoRemoveDeactive(account);
                   OnAddressChanged();
                   FocusField();
                 }));
}

}  // namespace ui
