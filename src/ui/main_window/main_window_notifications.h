#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/update/quorvane_updater.h"
#include "entity/mail_meta.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/main_window/missing_mails_tip.h"
#include "ui/network/network_status_manager.h"

namespace ui {

class MainWindow;

// What the main window does when something happens elsewhere. The window owns it, from the moment that its controls
// exist. A step whose page or window is not there is left out. UI thread.
//
//   main_window_notifications.cpp           mails, network, clock, updates
//   main_window_account_notifications.cpp   accounts and the cloud account
class MainWindowNotifications : private updater::QuorvaneUpdater::Observer {
 public:
  explicit MainWindowNotifications(MainWindow* window);
  ~MainWindowNotifications();

  void CheckCloudLogin();  // the tip and the windows that fit the cloud account as it is now
  // Mails of an account that the user has not seen: sound and popup, as the settings say.
  void OnNewMails(int64_t account, const entity::MailMetas& mails);
  void OnMailboxRefreshed(int64_t account, const std::string& mailbox, const std::vector<int64_t>& mails);

  void OnUpdaterStateChanged(int state, bool silent);  // silent: nobody is to be told
  void OnProductInfo(std::string text) { product_text_ = std::move(text); }

 private:
  void OnStateChanged(int state, int error) override { OnUpdaterStateChanged(state, error != 0); }
  void OnProductInfo(const updater::QuorvaneUpdater::ProductInfo& info) override { OnProductInfo(info.introduction); }

  void ListenToMails();
  void OnScheduleOutdatedMails(const std::vector<entity::MailKey>& mails);
  void ShowOutdatedMailsPrompt(int64_t account);

  void ListenToNetwork();
  void OnNetworkChanged(bool offline);

  void ListenToClock();
  void ListenToCalendars();
  void RegenerateReminders();
  void OnDateChanged();
  void OnPowerBroadcastChanged();
  void BeginDay();
  void ReloadStoreConfig();

  void ListenToAccounts();
  void OnAccountAdded(const entity::AccountMeta& account);
  void OnAccountVerified(int64_t account);
  void OnAccountRemoved();
  void ResetAccountViews();
  void OnCloudLoginChanged(bool logged_in);
  void OnCloudTokenExpired();
  void ShowTokenExpiredPrompt();

  MainWindow* const window_;
  int64_t start_time_;        // seconds since 1970: of the window, then of each new day
  std::string product_text_;  // what an update brings
  platform::Timer new_features_, token_prompt_, store_config_, questionnaire_;

  notify::MailNotificationDelegate mail_;
  notify::SenderNameNotificationDelegate sender_name_;
  notify::AttachmentNotificationDelegate attachment_;
  notify::MailExportNotificationDelegate mail_export_;
  notify::AccountNotificationDelegate account_;
  notify::CloudNotificationDelegate cloud_;
  notify::ProxyNotificationDelegate proxy_;
  notify::TimeChangedNotificationDelegate clock_;
  notify::CalendarNotificationDelegate calendars_;
  NetworkStatusDelegate network_;
  MissingMailsTip missing_mails_;
  platform::WeakBinder weak_;
};

}  // namespace ui
