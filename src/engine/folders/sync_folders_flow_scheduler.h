#pragma once

#include "engine/folders/sync_folders_flow.h"
#include "engine/folders/sync_local_folders_flow.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Keeps the folders here and on the server in step, in two directions; one flow of each at a time for an account.
class SyncFoldersFlowScheduler final : public FlowScheduler {
 public:
  void Sync(int64_t account, int priority, SyncFoldersCallback callback);
  void SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<int64_t, SyncFoldersFlow> flows_;
  FlowTable<int64_t, SyncLocalFoldersFlow> local_flows_;
};

}  // namespace qx
