#include "engine/uplink/uplink_service.h"

#include "engine/frame/flow_manager.h"
#include "engine/uplink/sync_uplink_flow.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

SyncUplinkFlow* GetUplinkFlow() {
  return FlowManager::GetInstance()->Get<SyncUplinkFlow>();
}

}  // namespace

void StartSyncUplinkLoop(int64_t account, int priority, std::function<void()> done) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const entity::AccountKey key = meta ? meta->key() : entity::AccountKey{account};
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

}  // namespace qx
