#pragma once

#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "quorvane/flow/merge_mailboxes.h"
#include "quorvane/flow/sync_folders_flow.h"

namespace qx {

// Lists the folders of an IMAP server, has it make those for drafts and sent mail when it has none, and stores what
// differs.
class SyncFoldersFlowIMAP final : public SyncFoldersFlow {
 public:
  SyncFoldersFlowIMAP(int64_t account, int priority) : SyncFoldersFlow(account), priority_(priority) {}

 private:
  struct Stored {
    entity::Mailboxes mailboxes;
    shared::ErrorPtr error;
  };
  static Stored Store(int64_t account, const MergedMailboxes& merged, bool keep_mails);  // QX_DB

  // The steps, in the order in which they run.
  void SyncInternal() override;
  void GetRemoteFolders(const entity::Mailboxes& local);
  void DidGetRemoteFolders(const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders);
  void CreateRemoteFolders(const std::vector<std::string>& paths);
  void DidCreateRemoteFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void MergeRemoteMailboxes();
  void DidMergeRemoteMailboxes(const Stored& stored);

  const int priority_;
  entity::Mailboxes local_;
  std::vector<mail::IMAPFolder> remote_;
};

}  // namespace qx
