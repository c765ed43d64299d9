#include "engine/uplink/sync_uplink_loop_scheduler.h"

#include "engine/imap/sync_uplink_loop_imap.h"
#include "shared/thread_manager.h"

namespace qx {

SyncUplinkLoop* SyncUplinkLoopScheduler::GetLoop(const entity::AccountKey& account, int priority) {
  if (account.kind != entity::kImap) return nullptr;
  std::unique_ptr<SyncUplinkLoop>& loop = loops_[account.id];
  if (!loop) loop = std::make_unique<SyncUplinkLoopImap>(account, priority);
  return loop.get();
}

void SyncUplinkLoopScheduler::Start(const entity::AccountKey& account, int priority, std::function<void()> done) {
  if (SyncUplinkLoop* const loop = GetLoop(account, priority)) return loop->Start(std::move(done));
  if (done) done();
}

void SyncUplinkLoopScheduler::StartAndHold(const entity::AccountKey& account, int priority,
                                           SyncUplinkLoop::HoldWhen when,
                                           std::function<void(SyncUplinkLoop::Hold)> held) {
  if (SyncUplinkLoop* const loop = GetLoop(account, priority)) return loop->StartAndHold(when, std::move(held));
  held(nullptr);
}

void SyncUplinkLoopScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  auto node = loops_.extract(account.id);
  if (!node) return;
  std::shared_ptr<SyncUplinkLoop> loop = std::move(node.mapped());
  loop->Abort();
  shared::PostTaskToMain([loop = std::move(loop)] {});  // it may be the one who told
}

}  // namespace qx
