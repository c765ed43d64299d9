/*
 * Holds what server searches of all protocols share. Search keeps the callback and either refuses
 * during a migration or lets the derived class ask the server through DoSearchFromServer. That
 * class must end with Finish, which hands the result over in a task on the main thread.
 */
#include "engine/search/search_server_flow.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"

namespace qx {

bool CanSearchOnServer(int64_t account) {
  return std::ranges::any_of(cache::GetAuthenticatedAccountKeys(), [=](const entity::AccountKey& key) {
    return entity::TraitsOf(key.kind).can_search && (account <= 0 || key.id == account);
  });
}

void SearchServerFlow::Search(Callback callback) {
  callback_ = std::move(callback);
  LOG(INFO) << "SearchServer begin, account=" << account_;
  const shared::ErrorPtr refusal = RefuseWhileMigrating(account_, "Migration is running, can't search new mails");
  refusal ? Finish(refusal, {}) : DoSearchFromServer();
}

void SearchServerFlow::Finish(const shared::ErrorPtr& error, Hits hits) {
  // The first call has taken the callback, so a second one does nothing.
  if (!callback_) return;
  size_t count = 0;
  for (const auto& [mailbox, ids] : hits) count += ids.size();
  if (error) LOG(ERROR) << "SearchServer failed: account=" << account_ << ", error=" << error;
  LOG(INFO) << "SearchServer end: account=" << account_ << ", count=" << count;
  // The task owns all it needs and does not touch the flow, which may be gone by then. Posting
  // also keeps a refusal from answering inside Search.
  shared::PostTaskToMain(
      [callback = std::exchange(callback_, nullptr), error, hits = std::move(hits)] { callback(error, hits); });
}

}  // namespace qx
