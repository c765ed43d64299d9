#include "engine/downlink/downlink_service.h"

#include "engine/downlink/sync_downlink_step.h"
#include "engine/frame/flow_manager.h"

namespace qx {

void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->SyncMails(mailbox, mails, priority,
                                                                              std::move(done));
}

void SyncDownlinkDeleteMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkDeleteFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

}  // namespace qx
