#include "storage/account/cleaners.h"

#include <algorithm>
#include <map>
#include <optional>

#include "entity/account_state.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/weak.h"
#include "platform/base/worker_pool.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/account/account_files.h"
#include "storage/account/account_path_provider.h"
#include "storage/account/account_removal.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {
namespace {

using Accounts = std::vector<entity::AccountMeta>;

// QX_DB. None: they cannot be read, and then nothing is known to be safe.
std::optional<Accounts> ReadAccountRows() {
  AccountMetaProvider* provider = MainStorage::GetInstance()->account_meta_provider();
  Accounts rows;
  if (!provider || !provider->ReadAll(&rows)) return std::nullopt;
  return rows;
}

std::vector<std::string> GetProtectedFolders(const Accounts& rows) {
  std::vector<std::string> folders = {platform::GetKnownFolder(platform::KnownFolder::kHome),
                                      shared::GetPath(shared::paths::DIR_DATA)};
  for (const entity::AccountMeta& account : rows) {
    if (account.valid != entity::kAccountDeleted) folders.push_back(account.data_path);
  }
  return folders;
}

// The files in its folder are by now those of another account, known to the client or not.
bool IsFolderOfAnother(const entity::AccountMeta& deleted, const Accounts& rows) {
  for (const entity::AccountMeta& other : rows) {
    if (other.valid != entity::kAccountDeleted && platform::IsSameFile(other.data_path, deleted.data_path)) return true;
  }
  entity::AccountConfig config;
  return ReadAccount(deleted.data_path, &config) && !platform::EqualsIgnoringCase(config.Email, deleted.email);
}

// True: its row may go.
bool DeleteAccountData(const entity::AccountMeta& account, const Accounts& rows) {
  const std::string& folder = account.data_path;
  if (!folder.starts_with('/')) return true;
  if (!platform::PathExists(folder)) return platform::PathExists(platform::FolderOf(folder));  // else its disk is away
  if (IsFolderOfAnother(account, rows)) return true;
  platform::FileLock lock;
  if (lock.TakeFolder(folder) == platform::FileLock::kHeldByOther) return false;  // another client works with it
  if (DeleteAccountFiles(folder, GetProtectedFolders(rows))) return true;
  LOG(INFO) << "Delete account data failed, account " << account.id;
  return false;
}

std::vector<int64_t> DeleteDataOfDeletedAccounts(const Accounts& rows) {
  std::vector<int64_t> cleaned;
  for (auto account = rows.rbegin(); account != rows.rend(); ++account) {
    if (account->valid == entity::kAccountDeleted && DeleteAccountData(*account, rows)) cleaned.push_back(account->id);
  }
  return cleaned;
}

void DeleteAccountRows(const std::vector<int64_t>& accounts) {
  AccountMetaProvider* const provider = MainStorage::GetInstance()->account_meta_provider();
  if (!provider || !GiveOnOfReplacedAccounts()) return;
  for (const int64_t account : accounts) provider->DeleteById(account);
}

// One run at a time; all requests that come during a run are served by one more. UI thread.
class AccountCleaner {
 public:
  void Request() {
    LOG(INFO) << "Clean account started";
    if (++requests_ == 1) DoRun();
  }

 private:
  void DoRun() {
    shared::PostTaskForResult(shared::QX_DB, ReadAccountRows, weak_.Bind([this](const std::optional<Accounts>& rows) {
      DoDeleteData(rows.value_or(Accounts()));
    }));
  }
  void DoDeleteData(Accounts rows) {
    platform::WorkerPool::PostForResult([rows = std::move(rows)] { return DeleteDataOfDeletedAccounts(rows); },
                                        weak_.Bind([this](const std::vector<int64_t>& ids) { DoDeleteRows(ids); }));
  }
  void DoDeleteRows(const std::vector<int64_t>& accounts) {
    shared::PostTaskAndReply(
        shared::QX_DB, [accounts] { DeleteAccountRows(accounts); }, weak_.Bind([this] { DidRun(); }));
  }
  void DidRun() {
    requests_ = requests_ > 1 ? 1 : 0;
    if (requests_ > 0) return DoRun();
    LOG(INFO) << "Clean account finished";
  }

  int requests_ = 0;  // with the one that is being served
  platform::WeakBinder weak_;
};

// By account, the highest id that goes.
void RecycleLocalTempMails(const std::map<int64_t, int64_t>& highest_ids) {
  LOG(INFO) << "Clean mailbox started";
  for (const auto& [account, highest_id] : highest_ids) {
    if (const AccountStorage* storage = GetAccountStorage(account)) {
      storage->mailmeta_provider()->RecycleMailboxMails(GetLocalTempMailboxId(storage->account()), highest_id);
    }
  }
  LOG(INFO) << "Clean mailbox finished";
}

std::string GetOldTmpFolder() {
  const std::string tmp = shared::GetPath(shared::paths::DIR_TMP);
  return tmp.empty() ? "" : tmp + "_";
}

// QX_DB. The user may have moved his data there, or have made it a link to a folder that others use too.
bool MayEmpty(const std::string& folder) {
  const auto info = platform::GetFileInfo(folder);
  const std::optional<Accounts> rows = ReadAccountRows();
  return info && !info->link && rows && !HoldsAnyOf(folder, GetProtectedFolders(*rows));
}

}  // namespace

void RunAccountCleaner(int64_t delay_ms) {
  shared::PostDelayedTask(
      shared::QX_MAIN, [] { platform::Lazy<AccountCleaner>::Get()->Request(); }, delay_ms);
}

void RunMailboxCleaner(int64_t delay_ms) {
  shared::PostTaskToDb([delay_ms] {
    std::map<int64_t, int64_t> highest_ids;
    for (const AccountStorage* storage : MainStorage::GetInstance()->GetInitializedAccountStorages()) {
      const int64_t id = storage->mailmeta_provider()->GetMaxLocalId(GetLocalTempMailboxId(storage->account()));
      if (id != 0) highest_ids[storage->account().id] = id;
    }
    if (highest_ids.empty()) return;
    shared::PostDelayedTask(
        shared::QX_DB, [highest_ids] { RecycleLocalTempMails(highest_ids); }, delay_ms);
  });
}

void MoveTmpFolderAside() {
  const std::string tmp = shared::GetPath(shared::paths::DIR_TMP), old = GetOldTmpFolder();
  if (platform::ListFolder(tmp).empty() || !MayEmpty(tmp) || !platform::CreateFolder(old)) return;
  platform::MovePath(tmp, platform::JoinPath(old, platform::NewGuid()));
  platform::CreateFolder(tmp);
}

void RunTmpFolderCleaner(int64_t delay_ms) {
  const auto clean = [] {
    const std::string old = GetOldTmpFolder();
    if (!MayEmpty(old)) return;
    LOG(INFO) << "Clean tmp folder started.";
    platform::WorkerPool::Post([old] {
      const bool deleted = platform::DeletePath(old, true);
      LOG(INFO) << (deleted ? "Did clean tmp folder." : "DeleteTmpFolder: Delete tmp folder failed");
    });
  };
  shared::PostDelayedTask(shared::QX_DB, clean, delay_ms);
}

bool IsInThrowawayFolder(const std::string& folder) {
  using enum shared::paths;
  std::vector<std::string> places = {shared::GetPath(DIR_TMP), GetOldTmpFolder(), shared::GetPath(DIR_BLACKHOLE),
                                     shared::GetPath(DIR_WEB),
                                     platform::FolderOf(AccountPathProvider::GetInstance()->GetViewDir(0))};
  for (const entity::AccountMeta& account : ReadAccountRows().value_or(Accounts())) {
    places.push_back(GetOwnTemporaryFolder(account.data_path));
  }
  return std::ranges::any_of(places,
                             [&](const std::string& place) { return !place.empty() && HoldsAnyOf(place, {folder}); });
}

}  // namespace storage
