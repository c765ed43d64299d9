#pragma once

#include <string>

#include "engine/lock/app_locker.h"
#include "model/notify/delegates.h"
#include "platform/base/weak.h"
#include "platform/system/session.h"
#include "ui/network/network_status_manager.h"

namespace ui {

class TrayIcon;

// What the tray icon listens to. As it is there whatever windows are, it also tells the hub of the clock and of the
// return from sleep, and the user of an import that has failed.
class TrayEvents final : private qx::AppLockerObserver, private platform::SessionObserver {
 public:
  explicit TrayEvents(TrayIcon* icon);
  ~TrayEvents() override;

  void Start();  // with network and proxy as they are now

 private:
  void OnNewMails();
  void OnNetworkStatusChanged(bool offline);
  void OnMigrationEnded(const shared::ErrorPtr& error);
  void ShowMessageNotification(const std::string& text_id);

  void OnAppLocked() override;
  void OnAppUnlocked() override;
  void OnAppLockDisabled() override { OnAppUnlocked(); }
  void OnTimeChanged() override;
  void OnSessionSleeping() override;
  void OnSessionResumed() override;

  TrayIcon* const icon_;
  notify::MailNotificationDelegate mail_;
  notify::MigrateNotificationDelegate migration_;
  notify::ProxyNotificationDelegate proxy_;
  NetworkStatusDelegate network_;
  platform::WeakBinder weak_;
};

}  // namespace ui
