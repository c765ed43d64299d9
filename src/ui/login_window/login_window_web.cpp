/*
 * Covers the logins that happen on a page and not by a typed password. FindProvider and
 * FindQQLogin decide whether such a page is used, in some cases after asking a switch, and have
 * the controls set to match. OpenWebLogin and OpenQQLogin then hide this window and open the
 * page's own, whose answer goes to the controller with the ids that DoLogin and the restoring have
 * left in the members. A failed web login brings this window back, while a failed QQ login is
 * answered on the page.
 */
#include "engine/accounts/oauth_switch_status.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "platform/base/time.h"
#include "shared/address_text.h"
#include "shared/service_settings.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/qq_error_window.h"
#include "ui/login_window/reback_pass_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/web_login/oauth_window.h"

namespace ui {

// A service may say that passwords are to be used after all.
void LoginWindow::FindProvider(const std::string& domain, const std::string& server) {
  // The domain of the address is tried first, then the mail server, which can show the provider
  // behind a domain that is not known itself.
  std::optional<int> kind = oauth::FindProviderOfDomain(domain);
  if (!kind) kind = oauth::FindProviderOfServer(server);
  auto provider = kind ? oauth::GetProvider(*kind) : std::nullopt;
  if (!provider) return;
  if (relogin_ || shared::GetServiceText("web_services.app_track").empty()) return SetProvider(std::move(provider));
  // The answer comes later: it is dropped when a login has begun or the address has changed, or it
  // would switch the form for another mailbox.
  const auto did_ask = [this, provider, address = GetAddress()](bool on) {
    if (on && !busy_ && GetAddress() == address) SetProvider(provider);
  };
  qx::OAuthSwitchStatus::GetInstance()->GetOAuthSwitch(static_cast<qx::OAuthSwitchStatus::Provider>(*kind),
                                                       ToWeakCallback(did_ask));
}

void LoginWindow::SetProvider(std::optional<oauth::Provider> provider) {
  // There is nothing to take back. Going on would show the password field and reset the button
  // that ShowQQAuthCodeMode may have changed.
  if (!provider && !provider_) return;
  provider_ = std::move(provider);
  const bool by_password = !provider_;
  FindControl("box_password_edit")->SetVisible(by_password);
  FindControl("btn_forget_pass")->SetVisible(by_password && !relogin_ && HasRebackPassPages());
  FindControl<Button>("btn_login")->SetTextId(by_password ? "STRID_LOGIN_LOGIN" : "STRID_LOGIN_NEXT");
  if (provider_ && relogin_) {
    FindControl<Label>("label_note")
        ->SetText(FormatString(GetStringById("STRID_LOGIN_ON_PAGE_OF"), provider_->name.c_str()));
  }
  if (provider_) {
    FindControl("btn_open_severs_config")->SetVisible(false);
    FindControl("tips_box")->SetVisible(false);
  }
}

void LoginWindow::OpenWebLogin() {
  // Another window of ours waits for this page, and hears its result alone.
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<OAuthWindow>(GetAddress())) {
    return open->ActivateWindow();
  }
  HideMessages();
  SetBusy(true);
  login_start_ = platform::TicksMs();
  ShowWindow(false);
  web_login_ = ShowOAuthWindow(GetHandle(), GetAddress(), *provider_,
                               ToWeakCallback(std::bind_front(&LoginWindow::DidWebLogin, this)), IsShownWhenLocked());
  if (web_login_ && other_has_logged_in_) web_login_->AskFor(GetAddress());
}

void LoginWindow::DidWebLogin(int result, const std::string& code, const std::string& address) {
  if (result == OAuthWindow::kAuthorised) {
    const bool is_address = !shared::GetMailDomain(address).empty();  // the page may take a telephone number
    // When an existing or removed account is being logged in, the address has to stay its own,
    // whatever the page reports. For a new one the page's address wins, unless it has no mail
    // domain; then the typed address is used.
    const std::string user = relogin_account_ || restored_ || !is_address ? GetAddress() : address;
    // The page is not closed yet: web_login_ is kept until DidLogin ends it through EndWebLogin.
    return controller_.Login({.address = user,
                              .relogin = relogin_account_,
                              .restored = restored_,
                              .replaced = replaced_,
                              .provider = provider_,
                              .code = code},
                             [this](const LoginController::Result& login) { DidLogin(login); });
  }
  web_login_ = nullptr;
  if (controller_.Cancel()) {  // else the account is there already
    SetBusy(false);
    const bool gives_up = result == OAuthWindow::kClosed || result == OAuthWindow::kDenied;
    if (relogin_ && gives_up) return Close();  // this window has nothing else to ask
  }
  ShowWindow();
  FocusField();
  if (result == OAuthWindow::kUnusable) ShowFailure({.text_id = "STRID_LOGIN_ERROR_INVALIED_PAGES"});
}

// DidLogin calls this after password logins too; then web_login_ is empty and nothing happens. The
// member is cleared before End, so it no longer points to a window that is closing.
void LoginWindow::EndWebLogin(bool come_back) {
  OAuthWindow* const window = web_login_.get();
  web_login_ = nullptr;
  if (!window) return;
  window->End();
  if (come_back) ShowWindow();
}

// QQ mail.

void LoginWindow::FindQQLogin() {
  by_qq_code_ = !QQWebLoginWindow::IsOffered();
  if (by_qq_code_) return;
  // Until the answer comes, the form stays as it is; a late one for another address, or during a
  // login, is ignored.
  const auto did_ask = [this, address = GetAddress()](int variant) {
    if (busy_ || GetAddress() != address) return;
    by_qq_code_ = variant == kQQLoginByCode;
    if (!by_qq_code_) ShowQQAuthCodeMode();
  };
  qx::OAuthSwitchStatus::GetInstance()->GetQQLoginVariant(ToWeakCallback(did_ask));
}

void LoginWindow::ShowQQAuthCodeMode() {
  by_qq_pages_ = true;
  FindControl("box_password_edit")->SetVisible(false);
  FindControl<Button>("btn_login")->SetTextId("STRID_LOGIN_GET_AUTH_CODE");
  FindControl<Button>("btn_text_button")->SetTextId("STRID_LOGIN_HAVE_AUTH_CODE");
  FindControl("btn_text_button")->SetVisible(true);
}

void LoginWindow::ShowQQCodeEntry(bool has_pages) {
  FindControl("btn_text_button")->SetVisible(has_pages);
  // If the pages were not in use, only the visibility of the second button changes. With has_pages
  // false the password form is restored, but nothing is focused or counted.
  if (!std::exchange(by_qq_pages_, false)) return;
  FindControl("box_password_edit")->SetVisible(true);
  FindControl<Button>("btn_login")->SetTextId("STRID_LOGIN_LOGIN");
  FindControl<Button>("btn_text_button")->SetTextId("STRID_LOGIN_GET_AUTH_CODE");
  if (!has_pages) return;
  password_edit_->SetFocus();
  qx::Statistics::IncreaseCount("op_qq_login_with_authcode_clicked_count");
}

void LoginWindow::OpenQQLogin() {
  HideMessages();
  SetBusy(true);
  if (!relogin_) qx::Statistics::IncreaseCount("op_qq_login_new_next");
  ShowWindow(false);
  qq_login_ = ShowQQWebLoginWindow(GetHandle(), GetAddress(),
                                   ToWeakCallback(std::bind_front(&LoginWindow::DidQQLogin, this)), relogin_ != 0);
}

// What goes wrong is told on the page, where the user can get another code.
void LoginWindow::DidQQLogin(const std::string& address, const std::string& credential,
                             const QQWebLoginWindow::Reply& reply) {
  // No credential means that the page ended without a login, so this window takes over again.
  if (credential.empty()) {
    qq_login_ = nullptr;
    if (controller_.Cancel()) SetBusy(false);
    ShowWindow();
    return FocusField();
  }
  const std::string user = relogin_account_ || restored_ ? GetAddress() : address;
  const auto did_login = [this, reply](const LoginController::Result& result) {
    const std::string& error = result.failure.text_id;
    // On failure this window stays hidden and busy, and the next code from the page comes through
    // DidQQLogin again, with the same ids in the members.
    if (!result.account) return reply(error.empty() ? "STRID_LOGIN_ERROR_DEFAULT" : error);
    qq_login_ = nullptr;  // it closes itself
    reply("");
    DidLogin(result);
  };
  controller_.Login({.address = user,
                     .password = credential,
                     .relogin = relogin_account_,
                     .restored = restored_,
                     .replaced = replaced_},
                    did_login);
}

void LoginWindow::ShowQQGuide() {
  if (IsShownWhenLocked()) return;
  // DidLogin reads this to count a later success as one with the guide or without it.
  saw_qq_guide_ = true;
  if (by_qq_code_) qx::Statistics::IncreaseCount("op_qq_login_old_open_guide");
  ShowWindow(false);
  const auto did_read = [this](bool back) {
    // Leaving the guide without coming back closes the window, except when a first account is
    // being added.
    if (!back && (relogin_ || cache::GetAccountCount() > 0)) return Close();
    ShowWindow();  // without an account there is nothing behind it
    if (!back) return FocusField();
    password_edit_->SetText("");
    ShowTips(GetStringById("STRID_LOGIN_QQ_RETRY_TIPS_EX"));
    password_edit_->SetFocus();
  };
  ShowQQErrorWindow(platform::GetOwner(GetHandle()), ToWeakCallback(did_read));
}

}  // namespace ui
