/*
 * Passes the request for one mail to the shared fetch scheduler, together with the key of its
 * account.
 */
#include "qx/service/mail_fetch_service.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/flow/fetch_mail_flow_scheduler.h"
#include "quorvane/flow/flow_manager.h"

namespace qx {

void FetchMail(int64_t account, int64_t mail, bool content_only, int priority, FetchMailCallbacks callbacks) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // An unknown account goes on with kind 0, so that the callbacks still reach the scheduler.
  const entity::AccountKey key = meta ? meta->key() : entity::AccountKey{account, 0};
  FlowManager::GetInstance()->Get<FetchMailFlowScheduler>()->Fetch(key, mail, content_only, priority,
                                                                   std::move(callbacks));
}

}  // namespace qx
