/*
 * Picks the way to a missing UID by its kind: a listing for a mail whose id is on its way, a
 * rebind of the mailbox for any other.
 */
#include "engine/imap/seek_remote_id.h"

#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"

namespace qx {

void SeekRemoteId(int64_t account, const storage::ServerPlace& place, int priority, std::function<void()> done) {
  const entity::Mailbox mailbox = cache::GetMailboxById(account, place.mailbox);
  // Here done runs at once, before this function returns.
  if (!IsListableRemoteMailbox(mailbox)) return done();
  const auto reply = [done = std::move(done)](const auto&...) { done(); };
  if (place.remote_id == entity::kIdOnItsWay) return ListNewMails(mailbox, {}, kAllMails, priority, reply);
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(mailbox, priority, reply);
}

}  // namespace qx
