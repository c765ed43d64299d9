/*
 * Lets the user reach the cloud account from the login window. LogInToCloud hides this window
 * while the cloud login runs, and DidLogInToCloud then either ends it or shows it again, with
 * ShowCloudState fitting the controls to the cached binding. After a logout the same refresh runs,
 * so the controls follow the cache and not a state of their own.
 */
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/cloud_msgbox.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/tavik_third_login_window.h"

namespace ui {

void LoginWindow::ShowCloudState() {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  const bool logged_in = cloud->HasAnyBinding(), is_first = cache::GetAccountCount() == 0;
  for (const char* const name : {"btn_wechat", "btn_qq", "btn_weibo"}) FindControl(name)->SetVisible(HasThirdLogin());
  FindControl("tavik_login_box")->SetVisible(!relogin_ && !logged_in && HasCloudAccountService());
  // Logging out is offered only before the first mail account is in the cache, and only if no
  // addresses are related to the cloud login.
  FindControl("btn_logout_tavik")->SetVisible(!relogin_ && logged_in && is_first && cloud->GetRelateEmails().empty());
}

void LoginWindow::LogInToCloud(int kind) {
  ShowWindow(false);
  ShowTavikLoginWindow(0, kind, "", ToWeakCallback([this](const TavikLogin& login) { DidLogInToCloud(login); }));
}

void LoginWindow::DidLogInToCloud(const TavikLogin& login) {
  const bool is_first = cache::GetAccountCount() == 0;
  // With addresses to add, the main window takes over, if there is one; this window goes in either
  // case.
  if (login.result == TavikLogin::kLoggedIn && !login.addresses.empty()) {
    if (MainWindowBase* const main = GetMainWindow()) main->ShowCloudPage(login.addresses);
    return Destroy();
  }
  // Without an account there is nothing behind this window, and closing it would end the client.
  if (login.result == TavikLogin::kClosed && !is_first) return Destroy();
  // Hidden since LogInToCloud, so it has to be shown again before anything is said or focused
  // here.
  ShowWindow();
  ShowCloudState();
  if (login.result == TavikLogin::kClosed) return FocusField();
  if (login.result == TavikLogin::kLoggedIn) FindControl("bb_to_entrance")->SetVisible(false);
  if (!login.address.empty()) {
    SetAddress(login.address);
    ShowTips(GetStringById("STRID_LOGIN_CONTINUE_FILL_PASSWORD_TIPS"));
  } else if (login.result == TavikLogin::kLoggedIn) {
    ShowTips(GetStringById("STRID_LOGIN_CONTINUE_ADD_ACCOUNT_TIPS"));
  }
  FocusField();
}

void LoginWindow::AskForCloudLogout() {
  CloudMsgbox::QueryLogout(GetHandle(), ToWeakCallback([this] {
                             HideMessages();
                             ShowCloudState();
                           }));
}

}  // namespace ui
