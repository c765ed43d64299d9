/*
 * Keeps one upload loop for each IMAP account, made at its first start and used again later.
 * Accounts of another kind are answered at once. An account event aborts the loop and drops it, so
 * the next start makes a new one.
 */
#include "quorvane/flow/sync_uplink_loop_scheduler.h"

#include "quorvane/flow/sync_uplink_loop_imap.h"
#include "shared/thread_manager.h"

namespace qx {

void SyncUplinkLoopScheduler::Start(const entity::AccountKey& account, int priority, std::function<void()> done) {
  constexpr uint8_t kIMAP = 2;
  if (account.kind != kIMAP) {
    if (done) done();
    return;
  }
  std::unique_ptr<SyncUplinkLoop>& loop = loops_[account.id];
  // The priority counts only here; a later start does not change it.
  if (!loop) loop = std::make_unique<SyncUplinkLoopImap>(account, priority);
  loop->Start(std::move(done));
}

void SyncUplinkLoopScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  // Out of the map before the abort, so a start during it cannot get the aborted loop.
  auto node = loops_.extract(account.id);
  if (!node) return;
  std::shared_ptr<SyncUplinkLoop> loop = std::move(node.mapped());
  loop->Abort();
  shared::PostTaskToMain([loop = std::move(loop)] {});  // it may be the one who told
}

}  // namespace qx
