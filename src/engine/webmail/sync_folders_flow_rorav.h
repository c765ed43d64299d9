#pragma once

#include <vector>

#include "engine/folders/sync_folders_flow.h"
#include "protocol/rorav/folder_calls.h"
#include "storage/mail/account_storage.h"

namespace qx {

// The folders of a webmail account are those that its server has; what it has no more goes here, too.
class SyncFoldersFlowRorav final : public SyncFoldersFlow {
 public:
  using SyncFoldersFlow::SyncFoldersFlow;

 private:
  struct Stored {
    entity::Mailboxes mailboxes;
    std::vector<int64_t> removed_mails;
    storage::AccountStorage::RenamedMailboxes renamed;  // imported ones, which have their ids now
    bool saved = false;
  };
  static bool SettleImported(storage::AccountStorage* storage, const std::vector<rorav::FolderEntry>& folders,
                             Stored* stored);  // likewise
  static Stored Store(int64_t account, const std::vector<rorav::FolderEntry>& folders,
                      const entity::Mailboxes& asked_for);  // QX_DB

  void SyncInternal() override;
  void DidListFolders(const shared::ErrorPtr& error, const std::vector<rorav::FolderEntry>& folders);
  void DidStore(const Stored& stored);

  entity::Mailboxes known_;  // when the server was asked: of later ones its answer says nothing
};

}  // namespace qx
