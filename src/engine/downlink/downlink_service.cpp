#include "engine/downlink/downlink_service.h"

#include "engine/downlink/sync_downlink_step.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "entity/account_traits.h"

namespace qx {

void BringIntoStep(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  // A listing that runs may have looked before the mail came. Then one of our own follows it.
  const bool is_late = FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->IsListingNew(mailbox);
  ListNewMails(mailbox, {}, kAllMails, priority,
               [=](const shared::ErrorPtr& error, const entity::MailMetas&, const ListMailResult&) {
                 if (is_late && !error) return BringIntoStep(mailbox, priority, done);
                 const bool knows_all = entity::TraitsOf(mailbox.account_kind).listing_tells_changes;
                 if (!error && !knows_all) return SyncDownlinkMails(mailbox, priority, done);
                 if (done) done(error);
               });
}

void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->SyncMails(mailbox, mails, priority,
                                                                              std::move(done));
}

}  // namespace qx
