#include "engine/accounts/account_life_span.h"
#include "engine/care/kept_mails.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

int64_t LoginWindow::FindDeactivatedAccount() const {
  const std::string address = GetAddress();
  if (cache::FindAccountByEmail(address)) return 0;  // an import has brought another one
  for (const entity::AccountMeta& removed : cache::GetCacheManager()->removed_accounts()) {
    if (platform::EqualsIgnoringCase(removed.email, address)) return removed.id;
  }
  return 0;
}

int64_t LoginWindow::GetOfferedAccount() {
  const int64_t removed = FindDeactivatedAccount();
  if (replaced_ != removed) replaced_ = 0;  // another address: the answer was not about that
  return replaced_ ? 0 : removed;
}

void LoginWindow::SetRestoring(const std::string& address) {
  only_restores_ = true;
  SetTextId("STRID_LOGIN_ACTIVE_BTN_ACTIVE");
  FindControl<Label>("label_title")->SetTextId("STRID_LOGIN_ACTIVE_BTN_ACTIVE");
  FindControl<Label>("label_note")->SetTextId("STRID_LOGIN_ACTIVE_OLD_PASSWORD");
  FindControl("tavik_login_box")->SetVisible(false);
  SetAddress(address);
  account_edit_->SetEnabled(false);
}

// By the same login as a new account: its mails are for whoever has the password.
void LoginWindow::OfferRestoring(int64_t account) {
  restored_ = account;
  FindControl("box_active")->SetVisible(account != 0);
  FindControl<Button>("btn_login")->SetTextId(account ? "STRID_LOGIN_ACTIVE_BTN_ACTIVE" : "STRID_LOGIN_LOGIN");
  if (!account) return;
  ShowTips(GetStringById("STRID_LOGIN_ACTIVE_EXIST"));
  const auto did_read = [this, account](const cache::AccountConfigPtr& config) {
    if (restored_ != account || busy_ || !config || !config->IMAPServerConfig || !SignsInWithOAuth(*config)) return;
    FindProvider(shared::GetMailDomain(GetAddress()), config->IMAPServerConfig->host);
  };
  qx::AccountLifeSpan::ReadDeactivated(account, ToWeakCallback(did_read));
}

void LoginWindow::AddAgain() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_LOGIN_ACTIVE_ADD_ACCOUNT_TIP");
  box->SetButtonTexts("STRID_LOGIN_ACTIVE_BTN_ADD_ACCOUNT", "", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   const int64_t account = FindDeactivatedAccount();
                   if (result != MsgBox::kYes || !account) return;
                   replaced_ = account;
                   OnAddressChanged();
                   FocusField();
                 }));
}

// Only now: until somebody has logged in, nothing stands in the place of what is kept. An account of another kind may
// not bring the same mails again.
void LoginWindow::DeleteReplaced(int64_t added) {
  const int64_t replaced = std::exchange(replaced_, 0);
  const std::vector<entity::AccountMeta>& removed = cache::GetCacheManager()->removed_accounts();
  const auto kept = std::ranges::find(removed, replaced, &entity::AccountMeta::id);
  const cache::AccountMetaPtr account = cache::GetAccountMeta(added);
  if (!replaced || kept == removed.end() || !account) return;
  account->type == kept->type ? qx::AccountLifeSpan::DoRemoveDeactive(replaced)
                              : qx::TakeOverKeptMails(replaced, added);
}

void ShowRestoringWindow(WindowId owner, LoginCallback done, const std::string& address) {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName)) {
    return open->ActivateWindow();
  }
  auto* const window = new LoginWindow(std::move(done));
  if (!window->Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return;
  window->SetRestoring(address);
  owner ? window->ShowAsModal() : (window->CenterWindow(), window->ShowWindow());
}

}  // namespace ui
