// The questions to the full-text index.
#include "storage/mail/search_provider.h"

#include <atomic>

#include "platform/base/worker_pool.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/queue_tables.h"

namespace storage {
namespace {

// Answers on this thread, with nothing when there is no index.
template <class Found>
void Ask(int64_t account_id, std::function<bool(SearchStorage*, Found*)> question,
         std::function<void(Found)> callback) {
  // The callback is copied here, not moved, because it is needed again below when the task is not
  // accepted.
  const bool asked = platform::WorkerPool::PostForResult(
      [account_id, question = std::move(question)] {
        Found found;
        SearchStorageManager::GetInstance()->Ask(account_id,
                                                 [&](SearchStorage* storage) { return question(storage, &found); });
        return found;
      },
      callback);
  // Posted rather than called, so that the callback does not run while the caller is still inside
  // Ask.
  if (!asked) shared::PostTaskToCurrentThread([callback] { callback({}); });
}

}  // namespace

void SearchProvider::SearchMailIds(const MatchExpression& expression, IdsCallback callback) {
  using Ids = SearchStorage::IdsAndRanks;
  TryAgain();
  // The answer may lack mails when no index can be written to or when some are still queued. Then
  // the next batch is due at once, without its usual pause.
  asked_early_ = !apply_ || table_->Count() > 0;
  if (asked_early_) ScheduleBatch(0);
  // An index that is damaged is away for a moment, before all mails are queued for a new one.
  const auto was_asked = std::make_shared<std::atomic<bool>>(false);
  // The answer may come when this provider is gone, so it is reached through the weak binder and
  // not through a captured `this`.
  const std::function<void()> ask_again = weak_.Bind([this] { asked_early_ = true; });
  Ask<Ids>(
      storage_->account().id,
      [=](SearchStorage* storage, Ids* found) { return *was_asked = storage->QueryIds(expression, found); },
      [=, callback = std::move(callback)](Ids found) {
        // An empty result alone does not tell whether nothing matched or no index was asked. The
        // flag is set on the worker and read here, hence atomic and shared by both functions.
        if (!*was_asked) ask_again();
        callback(std::move(found));
      });
}

void SearchProvider::Search(const MatchExpression& expression, int limit, int offset, HitsCallback callback) {
  using Hits = std::vector<qx::SearchMailHit>;
  Ask<Hits>(
      storage_->account().id,
      [=](SearchStorage* storage, Hits* found) { return storage->QueryHits(expression, limit, offset, found); },
      std::move(callback));
}

void SearchProvider::SearchInScope(const MatchExpression& expression, std::set<int64_t> mail_ids,
                                   HitsCallback callback) {
  using Hits = std::vector<qx::SearchMailHit>;
  // The set moves into the question, which owns it for as long as the other thread works with it.
  Ask<Hits>(
      storage_->account().id,
      [expression, mail_ids = std::move(mail_ids)](SearchStorage* storage, Hits* found) {
        return storage->QueryHits(expression, mail_ids, found);
      },
      std::move(callback));
}

}  // namespace storage
