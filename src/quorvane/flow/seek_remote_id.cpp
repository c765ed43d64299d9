/*
 * Starts the search for the real id of a mail whose remote id is a marker: a listing for
 * kOnItsWay, a rebinding of the mailbox for other values. A mailbox that cannot be listed is
 * answered at once.
 */
#include "quorvane/flow/seek_remote_id.h"

#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/rebind_mailbox_flow.h"
#include "qx/cache/mailbox_cache_util.h"
#include "qx/service/mail_list_service.h"
#include "qx/util/listable_mailbox.h"

namespace qx {
namespace {

constexpr std::string_view kOnItsWay = "-1", kVoid = "-3";

}  // namespace

bool WaitsForRemoteId(const storage::ServerPlace& place) {
  return place.remote_id == kOnItsWay || place.remote_id == kVoid;
}

void SeekRemoteId(int64_t account, const storage::ServerPlace& place, int priority, std::function<void()> done) {
  const entity::Mailbox mailbox = cache::GetMailboxById(account, place.mailbox);
  if (!IsListableRemoteMailbox(mailbox)) return done();
  // Errors are dropped too, so done says that the search has ended, not that an id was found.
  const auto reply = [done = std::move(done)](const auto&...) { done(); };
  if (place.remote_id == kOnItsWay) return ListNewMails(mailbox, {}, kAllMails, priority, reply);
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(mailbox, priority, reply);
}

}  // namespace qx
