/*
 * Governs whether the main window is shown, minimised or in the tray, remembers its place, and
 * saves what must outlive the client. ShowMainWindow gives way to the lock and leaves a wish that
 * OnAppUnlocked fulfils. Whatever hides the window must end in KeepReachable, which finds the user
 * a way back. OnShow and OnSize follow what the platform reports and keep in_tray_ and maximized_
 * true to it. The place goes into the settings at once and to the disk later; PrepareQuit gathers
 * the rest for both kinds of ending.
 */
#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/time.h"
#include "platform/system/system_info.h"
#include "platform/window/dialogs.h"
#include "ui/base/quit.h"
#include "ui/base/unsaved_mails.h"
#include "ui/base/window_size_config.h"
#include "ui/lock/lock_tips_window.h"
#include "ui/login_window/entrance_window.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/login_window.h"
#include "ui/mail_page/folder_tree_state.h"
#include "ui/main_window/global_settings.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/main_window/main_window.h"
#include "ui/network/network_status_manager.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/tray/main_tray_menu.h"

namespace ui {

using platform::Show;
using platform::WindowState;

constexpr int64_t kTrayWatchMs = 3000;

// Showing and closing.

void MainWindow::ShowAtStart(bool by_autorun) {
  if (by_autorun) return tray_watch_.Start(kTrayWatchMs, [this] { KeepReachable(); });  // the panel may start later
  ShowWindow(true, maximized_ ? Show::kMaximized : Show::kNormal);
  qx::AppLocker::GetInstance()->ShowUnlockWindow();
}

void MainWindow::ShowMainWindow() {
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  if (locker->IsLocked()) {
    // The unlock window comes instead; OnAppUnlocked reads this flag and shows the main window
    // afterwards.
    show_when_unlocked_ = true;
    return locker->ShowUnlockWindow();
  }
  // Asked before ShowWindow, which would make the answer useless. Only a window that was hidden
  // refreshes its mailbox.
  const bool was_hidden = !platform::IsVisible(GetHandle());
  ShowWindow(true, maximized_ ? Show::kMaximized : Show::kNormal);
  if (was_hidden) RefreshCurrentMailbox();
}

bool MainWindow::OnCloseRequest() {
  constexpr int kQuitOnClose = 1;
  // Ends the editing of a contact on both ways out, before the page is hidden or the client asks
  // about quitting.
  if (ContactsTabPage* page = GetContactsPage()) page->EndEditing();
  if (config::GetAppInt("MainWindowCloseAction") == kQuitOnClose) {
    MainTrayMenu::Quit();
  } else {
    PutAway();
  }
  return true;
}

void MainWindow::PutAway() {
  if (!GetTrayIcon()->IsVisible()) return ShowWindow(true, Show::kMinimized);
  ShowWindow(false);
  platform::TrimMemory();
  // Sets in_tray_ for the hidden window, so that OnTrayGone can bring it back should the tray end
  // later.
  KeepReachable();
}

// Of a hidden window. Without a tray, or when that ends, the task bar is the way back.
void MainWindow::KeepReachable() {
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  in_tray_ = GetTrayIcon()->IsVisible();
  if (in_tray_) return;
  // Minimising would go past the lock. ShowMainWindow puts up the unlock window, which is then the
  // way back.
  if (locker->IsLocked()) return ShowMainWindow();
  // A window that was left maximised but has not been shown yet is still in the normal state.
  // Minimised like that, it would come back in normal size, so OnSize maximises it on its first
  // return.
  maximize_when_restored_ = maximized_ && platform::GetState(GetHandle()) == WindowState::kNormal;
  ShowWindow(true, Show::kMinimized);
}

void MainWindow::OnShow(bool shown) {
  WindowEx::OnShow(shown);
  if (!shown) return active_check_.Stop();
  // A visible window needs no rescue: a KeepReachable still waiting from ShowAtStart or
  // OnAppLocked would minimise it if there is no tray.
  tray_watch_.Stop();
  in_tray_ = false;
  active_check_.Start();
  if (started_) {
    ShowNetBrokenTip(NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline);
  }
}

void MainWindow::OnActivate(bool active) {
  WindowEx::OnActivate(active);
  if (!active || !tabs_) return;
  // A popup or dialog that closes gives the activation back to this window. The time keeps the
  // Escape that closed it from closing the window as well (OnShortcut).
  last_closed_ = platform::TicksMs();
  GetTrayIcon()->SetState(TrayIcon::kNormal);
  if (!IsCurrentTab(kTabContacts)) tabs_->FocusPage(walks_by_keys_ && IsMailTabActive());
  if (IsCurrentTab(kTabSettings)) GetSettingsViewController()->PushDefaultClientEnabled();
  // The user may have mended elsewhere what a tip complains of.
  if (bottom_tips_->IsTipShown(MainBottomTips::kDefaultClient)) CheckDefaultClient();
  if (bottom_tips_->IsTipShown(MainBottomTips::kNetError)) NetworkStatusManager::GetInstance()->GetConnectionState();
}

// Its place.

void MainWindow::OnMove(Point screen) {
  WindowEx::OnMove(screen);
  // What moves the window before its first paint is not the user, so it is not stored.
  if (painted_) DeferredSaveWindowPos();
}

void MainWindow::OnSize(Size size, WindowState state) {
  WindowEx::OnSize(size, state);
  if (!tabs_ || !platform::IsVisible(GetHandle())) return;
  // Returns before maximized_ is compared, so a maximised window is still remembered as such while
  // it is minimised.
  if (state == WindowState::kMinimized) return active_check_.Stop();
  // The exchange clears the flag at the first size that is not minimised, so it works once.
  // ShowWindow then brings another OnSize, which does the rest.
  if (std::exchange(maximize_when_restored_, false) && state == WindowState::kNormal) {
    return ShowWindow(true, Show::kMaximized);
  }
  active_check_.Start();
  if (maximized_ != (state == WindowState::kMaximized)) {
    maximized_ = !maximized_;
    UpdateMaxRestoreButton(maximized_);
    // Calls the framework directly: OnPointer of this class would tell the mail page, too, that
    // the pointer has left.
    WindowEx::OnPointer({.type = platform::PointerEvent::kLeave});  // the button has gone from under the pointer
  }
  const int last_width = std::exchange(last_width_, size.width);
  if (MailTabPage* page = GetMailPage()) {
    page->SetMaximizedLayout(maximized_);
    // The page gets the difference: from 1000 to 1200 it is 200, and back again -200.
    if (last_width != size.width) page->OnWidthChanged(size.width - last_width);
  }
  if (ContactsTabPage* page = GetContactsPage(); page && IsCurrentTab(kTabContacts)) page->Relayout();
  if (painted_) DeferredSaveWindowPos();
}

void MainWindow::UpdateMaxRestoreButton(bool maximized) {
  Control* const button = FindControl("max_restore_btn");
  button->SetClass(maximized ? "btn_white_restore" : "btn_white_max");
  button->SetToolTipTextId(maximized ? "TOOLTIP_MAIN_RESTORE" : "TOOLTIP_MAIN_MAXIMIZE");
}

void MainWindow::SaveWindowPos() {
  const MailTabPage* const page = GetMailPage();
  ChangeWindowSizeConfig([&](config::WindowSizeConfigValue* sizes) {
    sizes->MainWindowMaximize = maximized_;
    StorePlace(*this, &sizes->MainWindowPos);
    // Without a mail page there are no widths to read, and the stored ones stay as they are.
    if (!page) return;
    sizes->MainWindowMailboxWidth = page->GetColumnWidths().folders;
    sizes->MainWindowMailListWidth = page->GetColumnWidths().list;
  });
  if (page) SetAccountListStatus(page->GetTreeState());
}

void MainWindow::DeferredSaveWindowPos() {
  constexpr int64_t kRestMs = 3000;
  // The values change at once and only the writing waits. Each call starts the 3 s anew, so
  // dragging the window ends in one write.
  SaveWindowPos();
  save_timer_.Start(kRestMs, [] { config::GetAppConfigService()->Serialize(); });
}

// The tray.

void MainWindow::OnTrayClick() {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // The same test as in OnAccountRemoved: without accounts, only a cloud login with addresses
  // gives the window something to show. Otherwise a step of the login that is already open comes
  // to the front before a new one is made.
  const bool has_content =
      cache::GetAccountCount() > 0 || (cloud->HasAnyBinding() && !cloud->GetRelateEmails().empty());
  if (!has_content) {
    const bool brought =
        DialogWindow::ActivateOpen(EntranceWindow::kName) || DialogWindow::ActivateOpen(LoadMailDataWindow::kName);
    return brought ? void() : ShowFirstLoginWindow();
  }
  ShowMainWindow();
  qx::GetServices().cloud->SyncSettings();
}

void MainWindow::OnTrayRightClick() {
  const qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  MainTrayMenu::Show(locker->IsEnabled(), locker->IsLocked());
}

void MainWindow::OnTrayGone() {
  // in_tray_ is false while the window is visible, so the end of the tray does not disturb it
  // then.
  if (in_tray_) KeepReachable();
}

// The lock.

void MainWindow::OnAppLocked() {
  tray_watch_.Start(0, [this] { KeepReachable(); });  // when the windows are hidden
}

void MainWindow::OnAppUnlocked() {
  // In a task: the windows may hear of the unlocking after this one.
  if (std::exchange(show_when_unlocked_, false)) RunLater(0, [this] { ShowMainWindow(); });
}

void MainWindow::OnAppLockEnabled() {
  constexpr int64_t kLayoutMs = 100;
  UpdateLockButton();
  // The button has only just become visible; ShowLockTip reads its position, which a layout must
  // set first.
  RunLater(kLayoutMs, [this] { ShowLockTip(); });
}

void MainWindow::OnAppLockDisabled() {
  UpdateLockButton();
  // Without a lock nothing else would unlock, so a wish to show the window is fulfilled here.
  OnAppUnlocked();
}

void MainWindow::UpdateLockButton() {
  FindControl("btn_lock")->SetVisible(qx::AppLocker::GetInstance()->IsEnabled());
}

void MainWindow::ShowLockTip() {
  constexpr int kInset = 10;
  const Rect button = FindControl("btn_lock")->GetPos();
  const Point point = {FindControl("box_help_btns")->GetPos().right - ScaleInt(kInset),
                       (button.top + button.bottom) / 2};
  ShowLockTipsWindow(GetHandle(), platform::ToScreen(GetHandle(), point));
}

// The end.

// The user may still call the end of the session off.
void MainWindow::OnSaveRequested() {
  // Starts the saving and does not wait for it; the result is dropped, as the end of the session
  // cannot be refused.
  SaveAllDrafts([](bool) {});
  PrepareQuit();
  // Written now, since the timer of DeferredSaveWindowPos may not get its 3 s any more.
  config::GetAppConfigService()->Serialize();
}

// May run more than once: after a session end that was called off the client goes on and quits
// later. So it only saves, ends editing and closes dialogs, and must not tear down what the window
// still needs.
void MainWindow::PrepareQuit() {
  SaveWindowPos();
  SaveGlobalSettings();
  if (ContactsTabPage* page = GetContactsPage()) page->EndEditing();
  qx::ShortcutManager::GetInstance()->Save();
  cache::GetPhotoCache()->Save();
  qx::Statistics::SaveStat();
  platform::CloseDialogs(0);
}

void MainWindow::Quit() {
  // Comes first, while the pages that it reads still exist.
  PrepareQuit();
  QuitApplication();
}

}  // namespace ui
