/*
 * Starts the services that run beside the windows once initialization is done, then goes through
 * the loaded accounts to announce each one and resume what its last run left open.
 */
#include "quorvane/application/startup_works.h"

#include "platform/base/log.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/notify/notification_center.h"
#include "quorvane/push_service/poll_notification.h"
#include "quorvane/sent_auto_save/sent_auto_save_manager.h"
#include "quorvane/statistic/statistic_works.h"
#include "qx/service/mail_sync_service.h"
#include "shared/mail_address_auto_completion.h"
#include "storage/account/cleaners.h"

namespace qx {

void DispatchStartupWorks() {
  LOG(INFO) << "Initialization done";
  StartStatistics();
  shared::MailAddressAutoCompletion::GetInstance();
  storage::RunTmpFolderCleaner(10'000);
  storage::RunAccountCleaner(25'000);
  storage::RunMailboxCleaner(30'000);
  // Must exist before the loop below: kLoaded is sent there once for each account, and a listener
  // made later would miss it.
  PollNotification::GetInstance();  // hears of the accounts
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kLoaded, account->meta);
    SentAutoSaveManager::GetInstance()->Resume(account->meta.id);
    StartSyncUplinkLoop(account->meta.id, 1, {});  // what the last run could not tell the server
  }
}

}  // namespace qx
