#include "engine/folders/folder_service.h"

#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/sync_folders_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

SyncFoldersFlowScheduler* GetFoldersScheduler() {
  return FlowManager::GetInstance()->Get<SyncFoldersFlowScheduler>();
}

// Null: there is none, and the request is answered.
FolderOperationFlow* GetFolderFlow(int64_t account, const FolderOperationInfo& folder, int priority,
                                   const FolderOperationCallback& callback) {
  constexpr const char* kName = "qx::FolderOperationFlowScheduler";
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  auto* const scheduler = FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>();
  shared::ErrorPtr refusal = MakeNoAccountError(kName);
  FolderOperationFlow* const flow = meta ? scheduler->GetFlow(*meta, priority, &refusal) : nullptr;
  if (!flow && callback) callback(folder, refusal);
  return flow;
}

}  // namespace

void SyncFolders(int64_t account, int priority, SyncFoldersCallback callback) {
  GetFoldersScheduler()->Sync(account, priority, std::move(callback));
}

void SyncImapFolders(int64_t account, int priority, SyncFoldersCallback callback) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || entity::TraitsOf(meta->type).folder_ids_are_paths)
    return SyncFolders(account, priority, std::move(callback));
  if (callback) callback(account, {}, nullptr);
}

void SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback) {
  GetFoldersScheduler()->SyncLocalFolders(account, priority, std::move(callback));
}

void CreateFolder(int64_t account, const FolderOperationInfo& selected, const FolderOperationInfo& created,
                  int priority, FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, created, priority, callback);
  if (flow) flow->Create(selected, created, std::move(callback));
}

void RenameFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Rename(folder, std::move(callback));
}

void DeleteFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Delete(folder, false, std::move(callback));
}

void DeleteEmptyFolder(int64_t account, const FolderOperationInfo& folder, int priority) {
  if (FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, {})) flow->Delete(folder, true, {});
}

void RunFolderOperation(int64_t account, const FolderOperationInfo& folder, int priority,
                        FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Update(folder, std::move(callback));
}

}  // namespace qx
