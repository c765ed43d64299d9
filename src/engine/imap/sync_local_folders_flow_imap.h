#pragma once

#include "engine/folders/sync_local_folders_flow.h"
#include "protocol/imap/imap_results.h"

namespace qx {

class SyncLocalFoldersFlowIMAP final : public SyncLocalFoldersFlow {
 public:
  SyncLocalFoldersFlowIMAP(int64_t account, int priority) : SyncLocalFoldersFlow(account), priority_(priority) {}

 private:
  // The steps, in the order in which they run.
  void DoSyncLocalFolders(const entity::Mailboxes& local) override;
  void DidSyncLocalFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result);

  const int priority_;
  entity::Mailboxes local_;
};

}  // namespace qx
