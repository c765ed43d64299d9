#include "qx/service/mail_sync_service.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/sync_downlink_delete_flow.h"
#include "quorvane/flow/sync_downlink_mail_flow.h"
#include "quorvane/flow/sync_uplink_flow.h"
#include "quorvane/flow/sync_uplink_loop_scheduler.h"

namespace qx {
namespace {

SyncUplinkFlow* GetUplinkFlow() {
  return FlowManager::GetInstance()->Get<SyncUplinkFlow>();
}

}  // namespace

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

void StartSyncUplinkLoop(int64_t account, int priority, std::function<void()> done) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const entity::AccountKey key = meta ? meta->key() : entity::AccountKey{account, 0};
  FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->Start(key, priority, std::move(done));
}

void SyncUplinkService::MarkAllRead(const entity::Mailbox& mailbox, int priority) {
  GetUplinkFlow()->MarkAllRead(mailbox, priority);
}

void SyncUplinkService::QueueRead(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueStar(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueDelete(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueDraft(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueReplied(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::MarkDelete(int64_t account, int, const entity::SyncInfo& change) {
  GetUplinkFlow()->MarkDelete(account, change);
}

}  // namespace qx
