#pragma once

#include <memory>

#include "engine/exchange/hierarchy_command.h"
#include "engine/folders/sync_folders_flow.h"
#include "protocol/exchange/folder_commands.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Asks an ActiveSync server what has happened to the folders since the last time. When it knows the client no more, it
// lists all of them, and who is not among them goes.
class SyncFoldersFlowActiveSync final : public SyncFoldersFlow {
 public:
  using SyncFoldersFlow::SyncFoldersFlow;

 private:
  struct Stored {
    bool done = false;
    entity::Mailboxes mailboxes;
    storage::AccountStorage::RenamedMailboxes renamed;  // with other ids
    entity::Mailboxes renamed_elsewhere;
    storage::MailChanges changes;
  };
  static Stored Store(int64_t account, const as::FolderSyncResponse& answer, bool is_full, bool keep_mails);  // QX_DB

  // The steps, in the order in which they run.
  void SyncInternal() override;
  void DoSyncFolder();
  void DidSyncFolder(const std::shared_ptr<as::FolderSyncResponse>& answer, const shared::ErrorPtr& error);
  void DidUpdateOnDB(const std::string& sync_key, const Stored& stored);

  HierarchyCommand command_;
};

}  // namespace qx
