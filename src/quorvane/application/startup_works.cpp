#include "quorvane/application/startup_works.h"

#include "platform/base/log.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/notify/notification_center.h"
#include "shared/mail_address_auto_completion.h"

namespace qx {

void DispatchStartupWorks() {
  LOG(INFO) << "Initialization done";
  shared::MailAddressAutoCompletion::GetInstance();
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kLoaded, account->meta);
  }
}

}  // namespace qx
