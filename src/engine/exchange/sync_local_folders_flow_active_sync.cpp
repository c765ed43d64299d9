#include "engine/exchange/sync_local_folders_flow_active_sync.h"

#include "engine/exchange/exchange_account.h"
#include "engine/folders/folder_service.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_scheduler.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {

void SyncLocalFoldersFlowActiveSync::DoSyncLocalFolders(const entity::Mailboxes& local) {
  waiting_.assign(local.begin(), local.end());
  CreateNext();
}

void SyncLocalFoldersFlowActiveSync::CreateNext() {
  if (waiting_.empty()) return Finish(created_any_, nullptr);
  // The client may have ended before it stored the answer to an earlier attempt.
  for (const entity::Mailbox& known : cache::FindMailboxesByName(account_id_, waiting_.front().Parent)) {
    const bool is_it = known.DisplayName == waiting_.front().DisplayName && known.SyncState == entity::kOnServer &&
                       known.Type == entity::kUserFolder;
    if (is_it) return StoreFolder({.server_id = known.Id});
  }
  as::FolderCreateRequestSerializer command;
  command.display_name = waiting_.front().DisplayName;
  command.parent_id = waiting_.front().Parent;
  command_->Run(account_id_, std::move(command),
                weak_.Bind([this](const std::shared_ptr<as::FolderCreateResponse>& created,
                                  const shared::ErrorPtr& error) { DidCreateRemoteFolder(created, error); }));
}

// Only what the server refuses for good is given up: the user's rules go with it.
void SyncLocalFoldersFlowActiveSync::DidCreateRemoteFolder(const std::shared_ptr<as::FolderCreateResponse>& created,
                                                           const shared::ErrorPtr& error) {
  constexpr int kExists = 2, kParentIsSystem = 3, kNoParent = 5, kUnknownKey = 9;
  if (error) return mail::IsAnswerLost(*error) ? ListFolders(error) : Finish(created_any_, error);
  const int status = created->status;
  if (status == kUnknownKey) return ListFolders(as::CreateStatusError(as::StatusOf::kFolderCreate, status));
  if (status == kExists || status == kParentIsSystem || status == kNoParent) {
    GiveUp(waiting_.front());
    waiting_.pop_front();
    return CreateNext();
  }
  if (status != 1 || created->server_id.empty()) {
    return Finish(created_any_, as::CreateStatusError(as::StatusOf::kFolderCreate, status));
  }
  StoreFolder(*created);
}

// It may be there by now, and without a new list of folders the server takes no other.
void SyncLocalFoldersFlowActiveSync::ListFolders(const shared::ErrorPtr& error) {
  if (std::exchange(has_listed_, true)) return Finish(created_any_, error);
  command_ = std::make_unique<HierarchyCommand>();  // the list needs its turn
  SyncFolders(account_id_, 2,
              weak_.Bind([this, error](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& fault) {
                fault ? Finish(created_any_, error) : CreateNext();
              }));
}

void SyncLocalFoldersFlowActiveSync::StoreFolder(const as::FolderCreateResponse& created) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [local = waiting_.front(), created] { return Replace(local, created); },
      weak_.Bind([this, key = created.sync_key](const Replaced& replaced) { DidReplace(key, replaced); }));
  if (!posted) Finish(created_any_, MakeNoAccountError("qx::SyncLocalFoldersFlowActiveSync"));
}

SyncLocalFoldersFlowActiveSync::Replaced SyncLocalFoldersFlowActiveSync::Replace(
    const entity::Mailbox& local, const as::FolderCreateResponse& created) {
  Replaced replaced{.mailbox = local};
  entity::Mailbox& mailbox = replaced.mailbox;
  mailbox.Id = created.server_id;
  mailbox.SyncState = entity::kOnServer;
  mailbox.ActiveSyncKey = "0";
  storage::AccountStorage* const storage = storage::GetAccountStorage(local.account_id);
  storage::AccountStorage::RenamedMailboxes renamed;
  replaced.stored = storage && storage->ExecuteInTransaction([&] {
    return storage->RenameMailbox(local.Id, mailbox, 0, &renamed) &&
           storage->mailbox_provider()->UpdateSyncState(mailbox.Id, entity::kOnServer) &&
           storage->mailbox_provider()->UpdateActiveSyncKey(mailbox.Id, mailbox.ActiveSyncKey) &&
           (created.sync_key.empty() ||
            ChangeStoredExchangeServer(storage, [&](auto* server) { server->sync_key = created.sync_key; }));
  });
  return replaced;
}

void SyncLocalFoldersFlowActiveSync::DidReplace(const std::string& sync_key, const Replaced& replaced) {
  if (!replaced.stored) {
    return Finish(created_any_, shared::MakeDatabaseError(0, "ErrorDomainActiveSync", "A folder cannot be stored."));
  }
  if (!sync_key.empty()) {
    ChangeCachedExchangeServer(account_id_, [&](auto* server) { server->sync_key = sync_key; });
  }
  PublishRenamedMailboxes(account_id_, {{waiting_.front().Id, replaced.mailbox}});
  created_any_ = true;
  waiting_.pop_front();
  CreateNext();
}

}  // namespace qx
