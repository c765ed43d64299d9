#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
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
// what differs. Drafts and sent mails that have waited for their folder move there. One that another client has renamed
// is known by its UIDVALIDITY, or by its messages where the server has given it a new one: its mails stay, with all
// that the user did to them meanwhile.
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
  using Renames = std::vector<std::pair<std::string, mail::IMAPFolder>>;  // by the path here
  struct Settled {
    std::optional<entity::Mailboxes> mailboxes;  // as they are then
    storage::AccountStorage::RenamedMailboxes renamed;
    storage::MailChanges changes;
    entity::MailMetas restored;  // lie in their old folder again
  };
  // All on QX_DB.
  static std::optional<Local> ReadLocal(int64_t account);
  // Which of `removed` has had most of these messages, the newest of `count` in a folder that is new; "": none. One
  // that got a few of its mails before it was deleted is another.
  static std::string FindFormerFolder(int64_t account, const entity::Mailboxes& removed,
                                      const mail::MessagesResult& messages, uint64_t count);
  static Settled SettleChanges(int64_t account, const std::vector<mail::IMAPFolder>& remote, const Renames& renamed);
  static Stored Store(int64_t account, const MergedMailboxes& merged, bool keep_mails);

  // The steps, in the order in which they run.
  void SyncInternal() override;
  void GetRemoteFolders(const std::optional<Local>& local);
  void DidGetRemoteFolders(const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders);
  void AskForStatuses(const MergedMailboxes& merged);
  void DidAskForStatuses(const MergedMailboxes& merged, const std::map<std::string, entity::FolderStatus>& statuses);
  void LookIntoNext(const MergedMailboxes& merged);
  void DidLookInto(const MergedMailboxes& merged, const mail::IMAPFolder& folder, uint64_t count,
                   const shared::ErrorPtr& error, const mail::MessagesResult& messages);
  void DoSettleChanges();
  void DidSettleChanges(const Settled& settled);
  void CreateMissingFolders();
  void CreateRemoteFolders(const std::vector<std::string>& paths);
  void DidCreateRemoteFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void MergeRemoteMailboxes();
  void DidMergeRemoteMailboxes(const Stored& stored);

  const int priority_;
  Local local_;
  std::vector<mail::IMAPFolder> remote_;
  entity::Mailboxes removed_;  // that may have another name now
  std::vector<std::pair<mail::IMAPFolder, entity::FolderStatus>> unknown_;
  Renames renamed_;
};

}  // namespace qx
