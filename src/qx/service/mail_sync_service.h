#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "entity/mailbox.h"
#include "qx/flow_types.h"

namespace qx {

// Makes the folders here those of the server. Answers all folders that are stored then; none for a POP3 account, whose
// server has none. UI thread, as all here.
void SyncFolders(int64_t account, int priority, SyncFoldersCallback callback);
void SyncImapFolders(int64_t account, int priority, SyncFoldersCallback callback);  // other kinds: success, no list
// Makes the folders on the server that are only here.
void SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback);

// What the user does to folders, on the server and here; the priority is that of the account's first request. The
// callback gets the folder as it is afterwards, a created one with its id.
void CreateFolder(int64_t account, const FolderOperationInfo& selected, const FolderOperationInfo& created,
                  int priority, FolderOperationCallback callback);
void RenameFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback);
void DeleteFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback);
// Makes a folder on the server that is only here.
void RunFolderOperation(int64_t account, const FolderOperationInfo& folder, int priority,
                        FolderOperationCallback callback);

// What other clients did to known mails: in a mailbox, to those that lists have shown, or to chosen ones.
void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done);
void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done);
// The stored mails that the server no longer has.
void SyncDownlinkDeleteMails(const entity::Mailbox& mailbox, int priority, DoneCallback done);

// Replays the account's queued changes on its server; priority is that of the mail operations. `done` runs when the
// queue is empty or a batch has failed; a pass that runs already is joined.
void StartSyncUplinkLoop(int64_t account, int priority, std::function<void()> done);

// Changes that the user makes to mails are written to the store, and queued to be replayed on the server soon, in their
// order. Nothing happens for a POP3 account: its server learns nothing. The caches are the caller's work.
class SyncUplinkService {
 public:
  void MarkAllRead(const entity::Mailbox& mailbox, int priority);  // a folder of the server, here and there
  void QueueRead(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);     // types 3, 4
  void QueueStar(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);     // 1, 2 and moves, 6
  void QueueDelete(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);   // 5
  void QueueDraft(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);    // 7
  void QueueReplied(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);  // 8
  void MarkDelete(int64_t account, int priority, const entity::SyncInfo& change);                  // a replaced draft
};

}  // namespace qx
