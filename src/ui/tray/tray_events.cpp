#include "ui/tray/tray_events.h"

#include "platform/base/worker_pool.h"
#include "platform/window/window.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/network/proxy_check.h"
#include "ui/toast/message_notification_window.h"
#include "ui/tray/tray_icon.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

bool IsOffline() {
  return NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline;
}

// Null: there is none, or it is hidden or minimised.
MainWindowBase* GetOpenMainWindow() {
  MainWindowBase* window = GetMainWindow();
  const bool open = window && platform::IsVisible(window->GetHandle()) &&
                    platform::GetState(window->GetHandle()) != platform::WindowState::kMinimized;
  return open ? window : nullptr;
}

// logind may be slow to answer.
void DelaySleep() {
  platform::WorkerPool::Post([] { platform::HoldSleep("Quorvane正在锁定..."); });
}

}  // namespace

TrayEvents::TrayEvents(TrayIcon* icon) : icon_(icon) {
  qx::AppLocker::GetInstance()->AddObserver(this);
  platform::SessionObservers().Add(this);
  DelaySleep();
  mail_.OnNewMails = [this](const entity::Mailbox&, const entity::MailMetas&) { OnNewMails(); };
  migration_.OnMigrateFinished = [this](const shared::ErrorPtr& error) { OnMigrationEnded(error); };
  proxy_.OnProxyConnected = [this] { icon_->RestoreState(); };
  proxy_.OnProxyDisconnected = [this] { icon_->SetState(TrayIcon::kOffline); };
  proxy_.OnCustomProxyChanged = [this](bool has_proxy) {
    if (!has_proxy && !IsOffline()) icon_->RestoreState();
  };
}

TrayEvents::~TrayEvents() {
  platform::SessionObservers().Remove(this);
  platform::ReleaseSleep();
  qx::AppLocker::GetInstance()->RemoveObserver(this);
}

void TrayEvents::Start() {
  OnTimeChanged();  // from now on each new day is told
  OnNetworkStatusChanged(IsOffline());
  network_.network_status_changed = [this](bool offline) { OnNetworkStatusChanged(offline); };
}

void TrayEvents::OnNewMails() {
  const MainWindowBase* window = GetOpenMainWindow();
  if (!window || platform::GetActiveWindow() != window->GetHandle()) icon_->SetState(TrayIcon::kNewMail);
}

void TrayEvents::OnNetworkStatusChanged(bool offline) {
  if (offline) {
    icon_->SetState(TrayIcon::kOffline);
    return ShowMessageNotification("STRID_MAIN_BTT_NET_BROKEN_TIPS");
  }
  CheckProxyValidity(weak_.Bind([this](ProxyValidity validity) {
    if (validity == ProxyValidity::kBroken) return ShowMessageNotification("TOOLTIP_MAIN_PROXY_DISCONNECTED");
    icon_->RestoreState();
  }));
}

void TrayEvents::OnMigrationEnded(const shared::ErrorPtr& error) {
  if (!error) return;
  for (WindowEx* loading : WindowsManager::GetInstance()->GetWindowsByName("LoadMailDataWindow")) loading->Destroy();
  if (const auto& show = GetWindowHooks().show_migrate_result) show(GetMainWindowHWND(), error);
}

// An open main window says it in its bottom tips.
void TrayEvents::ShowMessageNotification(const std::string& text_id) {
  if (!GetOpenMainWindow()) ShowMessageNotificationWindow(text_id + "TrayIcon", text_id);
}

void TrayEvents::OnAppLocked() {
  icon_->SetState(TrayIcon::kLocked);
}

void TrayEvents::OnAppUnlocked() {
  icon_->SetState(TrayIcon::kNormal);
}

void TrayEvents::OnTimeChanged() {
  notify::TimeChangedNotification::GetList()->NotifyTimeChanged();
}

// Locked before, so that nothing of the user's is on the screen that the machine wakes with.
void TrayEvents::OnSessionSleeping() {
  constexpr int64_t kPaintMs = 300;  // the desktop paints what lay below the windows
  qx::AppLocker::GetInstance()->Lock();
  shared::PostDelayedTask(shared::QX_MAIN, platform::ReleaseSleep, kPaintMs);
}

// The machine may have slept without a word. The user's input is not counted meanwhile, so the lock's own clock would
// let that pass.
void TrayEvents::OnSessionResumed() {
  if (!qx::AppLocker::GetInstance()->IsLocked()) qx::AppLocker::GetInstance()->Lock();
  DelaySleep();
  notify::TimeChangedNotification::GetList()->NotifyResumed();
}

}  // namespace ui
