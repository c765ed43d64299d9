/*
 * Keeps the main window in step with the accounts and the cloud login. ListenToAccounts ties the
 * events of account_ and cloud_ to the handlers below it. Changes of the cloud login end in
 * OnAccountRemoved as well, which looks at the present number of accounts and the cloud bindings
 * and chooses between the main window, its cloud page and the login window. An expired token goes
 * its own way: a short timer, a prompt, and from there LogInToCloudAgain.
 */
#include "engine/cloud/qun_flows.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/window/dialogs.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/cloud_page/add_cloud_email_window.h"
#include "ui/login_window/login_window.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/main_window/main_window_notifications.h"
#include "ui/main_window/sync_calendar_helper.h"
#include "ui/msgbox/msg_box.h"
#include "ui/remind/new_features_window.h"

namespace ui {
namespace {

constexpr int64_t kNewFeaturesMs = 200, kTokenPromptMs = 50;
constexpr char kTokenPromptId[] = "CloudTokenExpired";

bool IsCloudLoggedIn() {
  return cache::GetAppCloudCache()->HasAnyBinding();
}

WindowEx* FindLoginWindow() {
  return WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName);
}

// The caller must know that show_cloud_login_window is set, as it is called here without a test.
// If the owner is the login window itself, the login goes on there and no second window opens.
void LogInToCloudAgain(WindowId owner) {
  const WindowHooks& hooks = GetWindowHooks();
  if (const WindowEx* login = FindLoginWindow(); login && login->GetHandle() == owner) {
    if (hooks.continue_with_cloud_login) hooks.continue_with_cloud_login();
    return;
  }
  // The owner may have been closed while the prompt was open; 0 then stands for no owner. The
  // callback tests it again, since it can also go during the login.
  if (!platform::IsWindow(owner)) owner = 0;
  hooks.show_cloud_login_window(owner, [owner](const std::vector<std::string>& addresses) {
    if (!addresses.empty()) ShowAddCloudEmailWindow(platform::IsWindow(owner) ? owner : 0, addresses);
  });
}

}  // namespace

// The handlers hold a bare this, so neither source may call them once this object is gone.
void MainWindowNotifications::ListenToAccounts() {
  account_.OnAccountAdded = [this](const entity::AccountMeta& account) { OnAccountAdded(account); };
  account_.OnAccountVerified = [this](const entity::AccountMeta& account) { OnAccountVerified(account.id); };
  account_.OnAccountRemoved = [this](const entity::AccountMeta&) { OnAccountRemoved(); };
  cloud_.OnCloudDataChanged = [this] { CheckCloudLogin(); };
  cloud_.OnCloudLoginChanged = [this](bool logged_in) { OnCloudLoginChanged(logged_in); };
  cloud_.OnCloudBindingsChanged = [this] {  // the page offers the addresses that belong to it
    if (cache::GetAccountCount() == 0 && window_->IsCurrentTab(kTabCloud)) OnAccountRemoved();
  };
  cloud_.OnCloudTokenExpired = [this] { OnCloudTokenExpired(); };
  cloud_.OnRelatedEmailsRemoved = [](const std::vector<std::string>& addresses) {
    if (const auto& check = GetWindowHooks().check_cloud_emails) check(addresses);
  };
}

void MainWindowNotifications::OnAccountAdded(const entity::AccountMeta& account) {
  if (const auto& report = GetWindowHooks().report_new_user; report && !account.email.empty()) report(account.email);
  // The new account is counted already, so 1 means the first. A window that is visible keeps its
  // tab and its place.
  if (cache::GetAccountCount() == 1) {
    if (!platform::IsVisible(window_->GetHandle())) {
      window_->SelectMailTab();
      window_->ShowWindow();
      window_->CenterWindow();
    }
    if (GetSysSettingConfig().ShowFeaturesWindow == 0) {  // to a new user everything is new, and his mails are coming
      SetSysSetting(&config::SysSettingConfigValue::ShowFeaturesWindow, NewFeaturesWindow::kFeaturesVersion);
    }
    new_features_.Start(kNewFeaturesMs, ShowNewFeaturesWindow);
  }
  SyncCalendarHelper::SyncAccount(account.id);
}

void MainWindowNotifications::OnAccountVerified(int64_t account) {
  if (SyncCalendarHelper::HasCalendar(account)) window_->ReloadCalendars();
  SyncCalendarHelper::SyncAccount(account);
}

// Also called when only the cloud has changed, so it relies on the state and not on the event.
// With accounts left it merely leaves the cloud tab after a logout; without any, the cloud page
// comes first if there are addresses for it, then the login window.
void MainWindowNotifications::OnAccountRemoved() {
  if (cache::GetAccountCount() > 0) {
    if (!IsCloudLoggedIn() && window_->IsCurrentTab(kTabCloud)) window_->SelectMailTab();
    return;
  }
  ResetAccountViews();
  const std::vector<std::string> addresses = cache::GetAppCloudCache()->GetRelateEmails();
  if (IsCloudLoggedIn() && !addresses.empty()) {
    window_->ShowCloudPage(addresses);
    return window_->ActivateWindow();
  }
  // The main window gives way only to another one: without any, the client could not be reached.
  ShowFirstLoginWindow();
  // Whether a login window came up is learnt by looking for it. Only then is the main window
  // hidden.
  if (FindLoginWindow()) return window_->ShowWindow(false);
  if (window_->IsCurrentTab(kTabCloud)) window_->SelectMailTab();
}

void MainWindowNotifications::ResetAccountViews() {
  if (MailTabPage* page = window_->GetMailPage()) page->Clear();
  platform::CloseDialogs(0);
  if (const auto& close = GetWindowHooks().close_update_window) close();
}

void MainWindowNotifications::CheckCloudLogin() {
  OnCloudLoginChanged(IsCloudLoggedIn());
}

void MainWindowNotifications::OnCloudLoginChanged(bool logged_in) {
  const bool can_log_in = GetWindowHooks().show_cloud_login_window != nullptr;
  // NeverShowSyncCloudContactTip is set by both buttons of the tip (OnTipClick), so a later logout
  // does not bring the invitation back.
  const bool invite = !logged_in && can_log_in && !GetSysSettingConfig().NeverShowSyncCloudContactTip;
  window_->GetBottomTips()->Show(MainBottomTips::kSyncCloudContacts, invite, true);
  if (logged_in) qx::RefreshMailQuns(false);
  OnAccountRemoved();
}

// A prompt still open is replaced and the timer starts afresh: two reports 20 ms apart give one
// prompt, 50 ms after the second.
void MainWindowNotifications::OnCloudTokenExpired() {
  if (MsgBox* open = WindowsManager::GetInstance()->FindWindow<MsgBox>(kTokenPromptId)) open->Destroy();
  token_prompt_.Start(kTokenPromptMs, [this] { ShowTokenExpiredPrompt(); });
}

void MainWindowNotifications::ShowTokenExpiredPrompt() {
  // The login window owns the prompt only while there is no account, when the main window may be
  // hidden. The answer gets the id of the owner and not a pointer, because the window can be gone
  // by then.
  const WindowEx* login = cache::GetAccountCount() == 0 ? FindLoginWindow() : nullptr;
  const WindowId owner = login ? login->GetHandle() : window_->GetHandle();
  const bool can_log_in = GetWindowHooks().show_cloud_login_window != nullptr;
  auto* box = new MsgBox;
  box->SetWindowId(kTokenPromptId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_MSGBOX_TOKEN_EXPIRED");
  box->SetButtonTexts(can_log_in ? "STRID_LOGIN_RETRY" : "", "", "STRID_CANCEL");
  box->ShowModal(owner, [owner, can_log_in](int result) {
    if (result == MsgBox::kYes && can_log_in) LogInToCloudAgain(owner);
  });
}

}  // namespace ui
