/*
 * Takes requests for the two directions of folder sync and joins each to the account's running
 * flow, if there is one. Otherwise the account's mail server makes a new flow, unless the account
 * has no config or a migration blocks it. A flow goes into its table before it starts, since its
 * completion is what takes it out again.
 */
#include "engine/folders/sync_folders_flow_scheduler.h"

#include "engine/frame/mail_server.h"
#include "entity/migration_context.h"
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

MailServer* GetServer(int64_t account) {
  return MailServer::Of(cache::GetAccountMeta(account)->type);
}

}  // namespace

void SyncFoldersFlowScheduler::Sync(int64_t account, int priority, SyncFoldersCallback callback) {
  shared::ErrorPtr refusal = Refuse(account);
  SyncFoldersFlow* flow = refusal ? nullptr : flows_.Find(account);
  if (!refusal && !flow) {
    auto made = GetServer(account)->MakeSyncFoldersFlow(account, priority);
    // The server may decline to make a flow; its reason then goes to the callback below.
    refusal = made.refusal;
    if (made.flow) flow = flows_.Add(account, std::move(made.flow));
  }
  if (flow) return flow->Sync(std::move(callback));
  // A refusal is answered at once, within this call, while the answers of a flow come in posted
  // tasks.
  if (callback) callback(account, {}, refusal);
}

void SyncFoldersFlowScheduler::SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback) {
  shared::ErrorPtr refusal = Refuse(account);
  SyncLocalFoldersFlow* const running = refusal ? nullptr : local_flows_.Find(account);
  if (running) return running->AddCallback(std::move(callback));
  FlowOrRefusal<SyncLocalFoldersFlow> made{.refusal = refusal};
  if (!refusal) made = GetServer(account)->MakeSyncLocalFoldersFlow(account, priority);
  if (made.flow) {
    SyncLocalFoldersFlow* const flow = local_flows_.Add(account, std::move(made.flow));
    // The callback goes in before Start, because Start may finish at once and then answers only
    // those already in the list.
    flow->AddCallback(std::move(callback));
    flow->Start();
  } else if (callback) {
    callback(account, false, made.refusal);
  }
}

void SyncFoldersFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  flows_.AbortAccount(account.id, error);
  local_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
