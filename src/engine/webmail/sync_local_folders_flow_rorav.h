#pragma once

#include <cstdint>
#include <string>

#include "engine/folders/sync_local_folders_flow.h"
#include "storage/mail/account_storage.h"

namespace qx {

// Folders that were only here are on the server now, with new ids, and take their mails along. By their old ids.
using CreatedFolders = storage::AccountStorage::RenamedMailboxes;
bool StoreCreatedFolders(int64_t account, const CreatedFolders& created);  // QX_DB

// An earlier attempt may have made it there, though its answer was lost. "": the server has none of that name.
std::string FindFolderOnServer(int64_t account, const std::string& name);

// The server numbers its folders: each takes its mails along to its new id.
class SyncLocalFoldersFlowRorav final : public SyncLocalFoldersFlow {
 public:
  using SyncLocalFoldersFlow::SyncLocalFoldersFlow;

 private:
  // The steps, in the order in which they run.
  void DoSyncLocalFolders(const entity::Mailboxes& local) override;
  void DoCreate();
  void DoStore(const shared::ErrorPtr& error);

  entity::Mailboxes left_;
  CreatedFolders created_;
  bool has_listed_ = false;
};

}  // namespace qx
