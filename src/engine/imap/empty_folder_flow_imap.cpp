/*
 * Empties a folder on the server in two requests: one lists the UIDs, the other deletes them, less
 * those that the user has moved out in the meantime. If it is not clear which these are, the flow
 * lets the pending changes go up to the server first and tries once more. Every path ends in
 * Finish, which answers the caller.
 */
#include "engine/imap/empty_folder_flow_imap.h"

#include "engine/frame/flow_scheduler.h"
#include "engine/uplink/uplink_service.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::EmptyFolderFlowImap";

}  // namespace

void EmptyFolderFlowImap::Start(DoneCallback done) {
  DetachFlow::Start();
  done_ = std::move(done);
  ListServerMails();
}

// A set with an open end would not do: to a server "6:*" is also its last message, when that has the UID 5.
void EmptyFolderFlowImap::ListServerMails() {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPSearchOperation>(info, priority_);
  operation->SetFolder(mailbox_.Id, uid_validity_);
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::UidResult& found) {
    if (error) return Finish(error);
    // The UIDs just listed belong to this uid_validity, so the deletion must name it and not the
    // one stored with the mailbox.
    uid_validity_ = found.uid_validity;
    on_server_ = found.uids;
    DeleteServerMails();
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// A move that waits in the sync cache has not reached the server, which still lists the mail here;
// deleting it would lose a mail the user kept. With 1, 2 and 5 listed and a move of 2 waiting, 1
// and 5 remain.
std::optional<shared::IndexSet> EmptyFolderFlowImap::GetUidsToDelete() const {
  shared::IndexSet uids = on_server_;
  storage::SyncCache::Changes changes;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox_.account_id)->GetAll(&changes);
  for (const entity::SyncInfo& change : changes) {
    if (change.Type != entity::kMoveMail || change.Mailbox != mailbox_.Id) continue;
    const uint32_t uid = storage::ParseUid(change.RemoteId);
    // A mail is leaving but its UID is unknown, so any of the listed ones could be it. Then
    // nothing may be deleted.
    if (uid == 0) return std::nullopt;
    uids.RemoveIndex(uid);
  }
  return uids;
}

void EmptyFolderFlowImap::DeleteServerMails() {
  const std::optional<shared::IndexSet> uids = GetUidsToDelete();
  // The flag is set only when UIDs are in doubt, and allows one wait. The second round uses the
  // same list from the server but reads the pending changes again.
  if (!uids && !std::exchange(has_waited_, true)) {
    return StartSyncUplinkLoop(mailbox_.account_id, priority_, weak_.Bind([this] { DeleteServerMails(); }));
  }
  if (!uids) return Finish(shared::MakeLogicError(0, kName, "Mails that were taken out are still on their way."));
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) return Finish(MakeNoAccountError(kName));
  VLOG(1) << "DeleteServerMails";
  auto operation = std::make_shared<mail::IMAPMessagesOperation>(info, priority_);
  operation->SetFolder(mailbox_.Id, uid_validity_);
  operation->SetOperationKind(mail::MessagesKind::Delete);
  operation->SetIndexes(*uids);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const mail::MovedResult&) { Finish(error); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void EmptyFolderFlowImap::Finish(const shared::ErrorPtr& error) {
  // done_ is emptied before the call, so the caller is answered once even if Finish is reached
  // again, and before the base class ends the flow.
  if (const DoneCallback done = std::exchange(done_, nullptr)) done(error);
  DetachFlow::Finish();
}

}  // namespace qx
