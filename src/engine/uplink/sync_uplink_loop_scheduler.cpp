#include "engine/uplink/sync_uplink_loop_scheduler.h"

#include <vector>

#include "engine/frame/mail_server.h"
#include "shared/thread_manager.h"

namespace qx {

SyncUplinkLoop* SyncUplinkLoopScheduler::GetLoop(const entity::AccountKey& account, int priority) {
  const auto known = loops_.find(account.id);
  if (known != loops_.end()) return known->second.get();
  auto made = MailServer::Of(account.kind)->MakeUplinkLoop(account, priority);
  return made.flow ? loops_.emplace(account.id, std::move(made.flow)).first->second.get() : nullptr;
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

void SyncUplinkLoopScheduler::RunWhenReached(int64_t account, std::function<void()> task) {
  waiting_.emplace(account, std::move(task));
}

void SyncUplinkLoopScheduler::OnServerReached(int64_t account) {
  std::vector<std::function<void()>> tasks;
  while (auto waiting = waiting_.extract(account)) tasks.push_back(std::move(waiting.mapped()));
  for (const auto& task : tasks) task();
  if (const auto loop = loops_.find(account); loop != loops_.end()) loop->second->OnServerReached();
}

void SyncUplinkLoopScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  waiting_.erase(account.id);
  auto node = loops_.extract(account.id);
  if (!node) return;
  node.mapped()->Abort();
  shared::PostTaskToMain([loop = std::move(node.mapped())] {});  // it may be the one who told
}

}  // namespace qx
