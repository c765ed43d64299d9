/*
 * Takes requests to synchronize folders and mails and passes them to the flows and schedulers that
 * FlowManager holds; it keeps no state of its own. Folder changes first look for a flow that fits
 * the account, and are answered here if there is none. Local changes to mails are queued in the
 * uplink flow, while StartSyncUplinkLoop starts the loop of an account.
 */
#include "qx/service/mail_sync_service.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/folder_operation_flow_scheduler.h"
#include "quorvane/flow/sync_downlink_delete_flow.h"
#include "quorvane/flow/sync_downlink_mail_flow.h"
#include "quorvane/flow/sync_folders_flow_scheduler.h"
#include "quorvane/flow/sync_uplink_flow.h"
#include "quorvane/flow/sync_uplink_loop_scheduler.h"
#include "storage/mail/account_kind.h"

namespace qx {
namespace {

SyncUplinkFlow* GetUplinkFlow() {
  return FlowManager::GetInstance()->Get<SyncUplinkFlow>();
}

SyncFoldersFlowScheduler* GetFoldersScheduler() {
  return FlowManager::GetInstance()->Get<SyncFoldersFlowScheduler>();
}

// Null: there is none, and the request is answered.
FolderOperationFlow* GetFolderFlow(int64_t account, const FolderOperationInfo& folder, int priority,
                                   const FolderOperationCallback& callback) {
  constexpr const char* kName = "qx::FolderOperationFlowScheduler";
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // Null in two cases: the account is not known, or the scheduler has no flow for it. The answer
  // below tells them apart by its error.
  FolderOperationFlow* const flow =
      meta ? FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>()->GetFlow(*meta, priority) : nullptr;
  // The callback comes by reference and is only called here. The callers move it away only after
  // they have got a flow, so it is used by one side or the other and not by both.
  if (!flow && callback) {
    callback(folder, meta ? shared::MakeLogicError(0, kName, "Folders of this kind of account cannot be changed.")
                          : MakeNoAccountError(kName));
  }
  return flow;
}

}  // namespace

void SyncFolders(int64_t account, int priority, SyncFoldersCallback callback) {
  GetFoldersScheduler()->Sync(account, priority, std::move(callback));
}

void SyncImapFolders(int64_t account, int priority, SyncFoldersCallback callback) {
  // An unknown account takes the normal way, too, and is not passed off as a success here.
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || meta->type == storage::kImap) return SyncFolders(account, priority, std::move(callback));
  // For another kind of account there is nothing to do, which is a success with an empty list and
  // no error.
  if (callback) callback(account, {}, nullptr);
}

void SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback) {
  GetFoldersScheduler()->SyncLocalFolders(account, priority, std::move(callback));
}

void CreateFolder(int64_t account, const FolderOperationInfo& selected, const FolderOperationInfo& created,
                  int priority, FolderOperationCallback callback) {
  // A refusal is answered with the folder to be created, not with the selected one.
  FolderOperationFlow* const flow = GetFolderFlow(account, created, priority, callback);
  if (flow) flow->Create(selected, created, std::move(callback));
}

void RenameFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Rename(folder, std::move(callback));
}

void DeleteFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Delete(folder, std::move(callback));
}

// Here the flow's Update decides what to do from the folder's own description, whereas the three
// calls above name the operation.
void RunFolderOperation(int64_t account, const FolderOperationInfo& folder, int priority,
                        FolderOperationCallback callback) {
  FolderOperationFlow* const flow = GetFolderFlow(account, folder, priority, callback);
  if (flow) flow->Update(folder, std::move(callback));
}

void SyncDownlinkMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

// Concerns just the given mails of the mailbox, whereas SyncDownlinkMails names no mails. Both go
// to the same scheduler.
void SyncMailsStatus(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->SyncMails(mailbox, mails, priority,
                                                                              std::move(done));
}

void SyncDownlinkDeleteMails(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  FlowManager::GetInstance()->Get<SyncDownlinkDeleteFlowScheduler>()->Start(mailbox, priority, std::move(done));
}

void StartSyncUplinkLoop(int64_t account, int priority, std::function<void()> done) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // With kind 0 an unknown account is not taken for an IMAP one: the loop scheduler makes no loop
  // and calls done at once, so the caller does not wait in vain.
  const entity::AccountKey key = meta ? meta->key() : entity::AccountKey{account, 0};
  FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->Start(key, priority, std::move(done));
}

// Names a mailbox instead of single mails, and unlike the queued changes it passes its priority
// on.
void SyncUplinkService::MarkAllRead(const entity::Mailbox& mailbox, int priority) {
  GetUplinkFlow()->MarkAllRead(mailbox, priority);
}

// The unnamed number has no effect. What is to be done stands in the changes themselves, so this
// and the other Queue calls all end in the same queue.
void SyncUplinkService::QueueRead(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueStar(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueDelete(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueDraft(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

void SyncUplinkService::QueueReplied(int64_t account, int, const std::vector<entity::SyncInfo>& changes) {
  GetUplinkFlow()->Queue(account, changes);
}

// A single change that goes to MarkDelete of the uplink flow and not through Queue; the unnamed
// number has no effect here either.
void SyncUplinkService::MarkDelete(int64_t account, int, const entity::SyncInfo& change) {
  GetUplinkFlow()->MarkDelete(account, change);
}

}  // namespace qx
