#pragma once

#include <cstdint>

#include "engine/folders/sync_local_folders_flow.h"
#include "storage/mail/account_storage.h"

namespace qx {

// The server numbers its folders: each takes its mails along to its new id.
class SyncLocalFoldersFlowRorav final : public SyncLocalFoldersFlow {
 public:
  using SyncLocalFoldersFlow::SyncLocalFoldersFlow;

 private:
  using Folders = storage::AccountStorage::RenamedMailboxes;
  static bool Store(int64_t account, const Folders& created);  // QX_DB

  // The steps, in the order in which they run.
  void DoSyncLocalFolders(const entity::Mailboxes& local) override;
  void DoCreate();
  void DoStore(const shared::ErrorPtr& error);

  entity::Mailboxes left_;
  Folders created_;
};

}  // namespace qx
