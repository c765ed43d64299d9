#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/folders/sync_folders_flow.h"
#include "engine/imap/merge_mailboxes.h"
#include "entity/mailbox.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/outgoing_mail.h"

namespace qx {

// Lists the folders of an IMAP server, has it make those for drafts, sent and deleted mail when it has none, and stores
// what differs. Drafts and sent mails that have waited for their folder move there.
class SyncFoldersFlowIMAP final : public SyncFoldersFlow {
 public:
  SyncFoldersFlowIMAP(int64_t account, int priority) : SyncFoldersFlow(account), priority_(priority) {}

 private:
  struct Closed {  // a folder that only holds others now
    entity::Mailbox mailbox;
    std::vector<storage::UidEntry> mails;
  };
  struct Stored {
    entity::Mailboxes mailboxes;
    std::vector<Closed> closed;
    storage::MailChanges changes;
    shared::ErrorPtr error;
  };
  struct Local {
    entity::Mailboxes mailboxes;
    std::vector<storage::BegunFolderChange> begun;  // by the user, and without an answer
  };
  struct Settled {
    std::optional<entity::Mailboxes> mailboxes;  // as they are then
    storage::AccountStorage::RenamedMailboxes renamed;
    storage::MailChanges changes;
  };
  // All on QX_DB.
  static std::optional<Local> ReadLocal(int64_t account);
  static Settled SettleBegunChanges(int64_t account, const std::vector<mail::IMAPFolder>& remote);
  static Stored Store(int64_t account, const MergedMailboxes& merged, bool keep_mails);

  // The steps, in the order in which they run.
  void SyncInternal() override;
  void GetRemoteFolders(const std::optional<Local>& local);
  void DidGetRemoteFolders(const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders);
  void DidSettleBegunChanges(const Settled& settled);
  void CreateMissingFolders();
  void CreateRemoteFolders(const std::vector<std::string>& paths);
  void DidCreateRemoteFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void MergeRemoteMailboxes();
  void DidMergeRemoteMailboxes(const Stored& stored);

  const int priority_;
  Local local_;
  std::vector<mail::IMAPFolder> remote_;
};

}  // namespace qx
