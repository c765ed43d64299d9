#pragma once

#include "quorvane/flow/flow_scheduler.h"
#include "quorvane/flow/flow_table.h"
#include "quorvane/flow/sync_folders_flow.h"
#include "quorvane/flow/sync_local_folders_flow.h"
#include "qx/flow_types.h"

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
