#include "engine/folders/sync_folders_flow_scheduler.h"

#include "engine/imap/sync_folders_flow_imap.h"
#include "engine/imap/sync_local_folders_flow_imap.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncFoldersFlowScheduler";

// Null: go on.
shared::ErrorPtr Refuse(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return MakeNoAccountError(kName);
  if (!config->MigrationContext || !migration::IsAccountFolderSyncBlocked(*config->MigrationContext)) return nullptr;
  LOG(WARNING) << "Migration is running, can't sync folders.";
  return std::make_shared<shared::Error>(shared::Error::kMigration, 0, "Migration", "Migration is running.");
}

// Of an account without a flow. A POP3 server has no folders.
shared::ErrorPtr AnswerWithoutFlow(entity::AccountKind account_kind) {
  if (account_kind == entity::kPop) return nullptr;
  return shared::MakeLogicError(0, kName, "Folders of this kind of account cannot be synchronised.");
}

}  // namespace

void SyncFoldersFlowScheduler::Sync(int64_t account, int priority, SyncFoldersCallback callback) {
  shared::ErrorPtr error = Refuse(account);
  const entity::AccountKind kind = error ? entity::kNoAccountKind : cache::GetAccountMeta(account)->type;
  if (kind != entity::kImap) {
    if (!error) error = AnswerWithoutFlow(kind);
    if (callback) callback(account, {}, error);
    return;
  }
  SyncFoldersFlow* flow = flows_.Find(account);
  if (!flow) flow = flows_.Add(account, std::make_shared<SyncFoldersFlowIMAP>(account, priority));
  flow->Sync(std::move(callback));
}

void SyncFoldersFlowScheduler::SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback) {
  shared::ErrorPtr error = Refuse(account);
  const entity::AccountKind kind = error ? entity::kNoAccountKind : cache::GetAccountMeta(account)->type;
  if (kind != entity::kImap) {
    if (!error) error = AnswerWithoutFlow(kind);
    if (callback) callback(account, false, error);
    return;
  }
  if (SyncLocalFoldersFlow* const running = local_flows_.Find(account)) {
    return running->AddCallback(std::move(callback));
  }
  SyncLocalFoldersFlow* const flow =
      local_flows_.Add(account, std::make_shared<SyncLocalFoldersFlowIMAP>(account, priority));
  flow->AddCallback(std::move(callback));
  flow->Start();
}

void SyncFoldersFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  flows_.AbortAccount(account.id, error);
  local_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
