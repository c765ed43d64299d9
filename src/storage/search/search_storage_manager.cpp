/*
 * Keeps the open index of each account and mends those that fail. Add opens an index and has the
 * account's SearchProvider feed it through Learn; Ask runs a question on the caller's thread. An
 * index that could not be opened waits in `failed_` for another try, a damaged one is deleted and
 * goes through Add again. `storages_` changes only on QX_SEARCH and under `lock_`, so Find may
 * read it there without the lock, while Ask has to take it.
 */
#include "platform/base/log.h"
#include "platform/files/path.h"
#include "shared/thread_check.h"
#include "shared/thread_manager.h"
#include "storage/base/database_files.h"
#include "storage/mail/search_provider.h"
#include "storage/search/search_storage.h"

namespace storage {

SearchStorageManager* SearchStorageManager::GetInstance() {
  return platform::Lazy<SearchStorageManager>::Get();
}

std::shared_ptr<SearchStorage> SearchStorageManager::Add(int64_t account_id, const std::string& path) {
  shared::CheckThread(shared::QX_SEARCH);
  if (const auto storage = Find(account_id)) {
    LOG(WARNING) << "Try to add an existing search: " << account_id;
    return storage;
  }
  const auto storage = std::make_shared<SearchStorage>(path);
  bool is_new = false;
  if (!storage->Initialize(&is_new)) {
    LOG(ERROR) << "Add search failed";
    // Only the first failure starts the timer. A try that Ask causes in between finds the entry
    // already there and starts no second one.
    if (failed_.emplace(account_id, path).second) RetryLater(account_id);
    return nullptr;
  }
  failed_.erase(account_id);
  {
    const std::lock_guard lock(lock_);
    storages_[account_id] = storage;
  }
  StartIndexing(account_id, is_new);
  return storage;
}

void SearchStorageManager::AsyncAdd(const entity::AccountKey& account, const std::string& data_path) {
  const std::string path = platform::JoinPath(data_path, GetDatabaseFileName(Database::kSearch));
  shared::PostTaskToSearch([id = account.id, path] { GetInstance()->Add(id, path); });
}

std::shared_ptr<SearchStorage> SearchStorageManager::Find(int64_t account_id) const {
  shared::CheckThread(shared::QX_SEARCH);
  const auto found = storages_.find(account_id);
  return found == storages_.end() ? nullptr : found->second;
}

std::shared_ptr<SearchStorage> SearchStorageManager::Retry(int64_t account_id) {
  const auto failed = failed_.find(account_id);
  // A copy of the path, because Add erases the entry it comes from.
  return failed == failed_.end() ? nullptr : Add(account_id, std::string(failed->second));
}

void SearchStorageManager::RetryLater(int64_t account_id) {
  constexpr int64_t kRetryMs = 60'000;
  const auto retry = [account_id] {
    SearchStorageManager* const self = GetInstance();
    // The entry in `failed_` keeps this going: after a failure at 0 s it is tried at about 60 s,
    // 120 s and so on, until Add succeeds or RemoveSearchStorage or Close drops the entry.
    if (!self->Retry(account_id) && self->failed_.contains(account_id)) self->RetryLater(account_id);
  };
  shared::PostDelayedTask(shared::QX_SEARCH, retry, kRetryMs);
}

bool SearchStorageManager::RemoveSearchStorage(int64_t account_id) {
  shared::CheckThread(shared::QX_SEARCH);
  failed_.erase(account_id);
  const std::lock_guard lock(lock_);
  // A question that still runs has its own pointer, so the storage lives until that ends.
  if (storages_.erase(account_id) > 0) LOG(INFO) << "Search storage " << account_id << " removed";
  return true;
}

void SearchStorageManager::Close() {
  shared::CheckThread(shared::QX_SEARCH);
  if (!initialized_) return;
  {
    const std::lock_guard lock(lock_);
    storages_.clear();
  }
  failed_.clear();
  initialized_ = false;
  LOG(INFO) << "Search storage manager closed.";
}

bool SearchStorageManager::Ask(int64_t account_id, const std::function<bool(SearchStorage*)>& question) {
  std::shared_ptr<SearchStorage> storage;
  {
    const std::lock_guard lock(lock_);
    if (const auto found = storages_.find(account_id); found != storages_.end()) storage = found->second;
  }
  // Without the lock, so that a slow question holds up neither those to other accounts nor a
  // change of the map.
  if (storage && question(storage.get())) return true;
  // Retry acts only on an index that could not be opened, Renew only on one marked as damaged.
  shared::PostTaskToSearch([account_id] {
    GetInstance()->Retry(account_id);
    GetInstance()->Renew(account_id);
  });
  return false;
}

bool SearchStorageManager::Learn(int64_t account_id, const std::vector<SearchStorage::Item>& items) {
  const auto storage = Find(account_id);
  if (!storage) return false;
  if (storage->Apply(items)) return true;
  // Later, because the queue first hears of the failure.
  if (storage->is_damaged()) shared::PostTaskToSearch([account_id] { GetInstance()->Renew(account_id); });
  return false;
}

void SearchStorageManager::Renew(int64_t account_id) {
  const auto storage = Find(account_id);
  if (!storage || !storage->is_damaged()) return;
  LOG(WARNING) << "The search index is damaged and made anew, account " << account_id;
  {
    // Out of the map before it is deleted, so that no new question is given it.
    const std::lock_guard lock(lock_);
    storages_.erase(account_id);
  }
  if (storage->Delete()) Add(account_id, storage->path());
}

void SearchStorageManager::StartIndexing(int64_t account_id, bool is_new) {
  const auto apply = [account_id](const std::vector<SearchStorage::Item>& items) {
    return GetInstance()->Learn(account_id, items);
  };
  // The pointer is taken now, which is why Add stores the index first. It is weak, so an index
  // removed or replaced meanwhile is not kept open, and its successor is not marked complete in
  // its place.
  shared::PostTaskForResult(
      shared::QX_DB,
      [account_id, apply, is_new] {
        SearchProvider* provider = GetSearchProvider(account_id);
        return provider && provider->StartIndexing(apply, is_new);
      },
      [is_new, index = std::weak_ptr(Find(account_id))](bool started) {
        const auto storage = index.lock();
        if (started && is_new && storage) storage->SetComplete();
      });
}

}  // namespace storage
