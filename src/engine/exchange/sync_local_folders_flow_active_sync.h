#pragma once

#include <deque>
#include <memory>

#include "engine/exchange/hierarchy_command.h"
#include "engine/folders/sync_local_folders_flow.h"
#include "protocol/exchange/folder_commands.h"

namespace qx {

// Makes one folder after the other: each command needs the key of the last answer. What lies in a folder, and what is
// queued for it, comes along to its new id.
class SyncLocalFoldersFlowActiveSync final : public SyncLocalFoldersFlow {
 public:
  using SyncLocalFoldersFlow::SyncLocalFoldersFlow;

 private:
  struct Replaced {
    bool stored = false;
    entity::Mailbox mailbox;
  };
  static Replaced Replace(const entity::Mailbox& local, const as::FolderCreateResponse& created);  // QX_DB

  void DoSyncLocalFolders(const entity::Mailboxes& local) override;
  void CreateNext();
  void StoreFolder(const as::FolderCreateResponse& created);
  void DidCreateRemoteFolder(const std::shared_ptr<as::FolderCreateResponse>& created, const shared::ErrorPtr& error);
  void ListFolders(const shared::ErrorPtr& error);
  void DidReplace(const std::string& sync_key, const Replaced& replaced);

  std::deque<entity::Mailbox> waiting_;
  bool created_any_ = false, has_listed_ = false;
  std::unique_ptr<HierarchyCommand> command_ = std::make_unique<HierarchyCommand>();
};

}  // namespace qx
