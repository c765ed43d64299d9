/*
 * Handles an address whose account was removed but is still kept: the user can restore it or put a
 * new account in its place. FindDeactivatedAccount looks the address up, GetOfferedAccount decides
 * whether restoring is still to be offered, and OfferRestoring shows it. AddAgain has the kept
 * mails counted and AskToReplace asks; the answer stays in replaced_, as the account to restore
 * does in restored_, and DoLogin hands both on with its request.
 */
#include "engine/accounts/account_life_span.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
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
  // Say the user agreed to replace account 7: while the address still leads to 7, the result is 0
  // and nothing is offered. If he types an address that leads to 9, replaced_ is cleared and 9 is
  // returned.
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
    // The settings are read later, so the answer counts only while the same account is offered and
    // no login runs. Only an account that signs in with OAuth needs a provider.
    if (restored_ != account || busy_ || !config || !config->IMAPServerConfig || !SignsInWithOAuth(*config)) return;
    FindProvider(shared::GetMailDomain(GetAddress()), config->IMAPServerConfig->host);
  };
  qx::AccountLifeSpan::ReadDeactivated(account, ToWeakCallback(did_read));
}

void LoginWindow::AddAgain() {
  const int64_t account = FindDeactivatedAccount();
  qx::AccountLifeSpan::CountDeactivatedMails(
      account, ToWeakCallback([this, account](std::optional<int64_t> mails) { AskToReplace(account, mails); }));
}

// The mails go when the new account is there: until somebody has logged in, nothing stands in their place.
void LoginWindow::AskToReplace(int64_t account, std::optional<int64_t> mails) {
  constexpr char kBox[] = "ReplaceRemovedAccount";
  if (WindowsManager::GetInstance()->FindWindow<MsgBox>(kBox)) return;  // he has clicked twice
  auto* const box = new MsgBox;
  box->SetWindowId(kBox);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(mails ? FormatString(GetStringById("STRID_LOGIN_ACTIVE_ADD_ACCOUNT_TIP"), *mails)
                        : GetStringById("STRID_LOGIN_ACTIVE_ADD_ACCOUNT_UNREADABLE"));
  box->SetButtonTexts("STRID_LOGIN_ACTIVE_BTN_ADD_ACCOUNT", "", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this, account](int result) {
                   // The address is looked up again, because it may have changed since the mails
                   // were counted; a yes counts only for the account that was asked about.
                   if (result != MsgBox::kYes || account != FindDeactivatedAccount()) return;
                   replaced_ = account;
                   OnAddressChanged();
                   FocusField();
                 }));
}

void ShowRestoringWindow(WindowId owner, LoginCallback done, const std::string& address) {
  // An open login window is only activated: the address is not passed to it, and done is not
  // called.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName)) {
    return open->ActivateWindow();
  }
  auto* const window = new LoginWindow(std::move(done));
  if (!window->Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return;
  window->SetRestoring(address);
  owner ? window->ShowAsModal() : (window->CenterWindow(), window->ShowWindow());
}

}  // namespace ui
