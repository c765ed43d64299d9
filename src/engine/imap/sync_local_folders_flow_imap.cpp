#include "engine/imap/sync_local_folders_flow_imap.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/imap/published_folders.h"
#include "model/lookup/session_info.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

void SyncLocalFoldersFlowIMAP::DoSyncLocalFolders(const entity::Mailboxes& local) {
  local_ = local;
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return Finish(false, MakeNoAccountError("qx::SyncLocalFoldersFlowIMAP"));
  std::vector<std::string> paths;
  for (const entity::Mailbox& mailbox : local_) paths.push_back(mailbox.Id);
  std::ranges::sort(paths);  // a folder comes before those below it
  auto operation = std::make_shared<mail::IMAPFolderOperation>(session, priority_);
  operation->SetOperationKind(mail::FolderKind::Create);
  operation->SetFolders(std::move(paths));
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::FoldersResult& result) {
    DidSyncLocalFolders(error, result);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// Every folder was tried, unless the connection broke. Then, and when the server cannot make one just now, those that
// are missing come the next time.
void SyncLocalFoldersFlowIMAP::DidSyncLocalFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result) {
  const mail::ErrorCode code = mail::CodeOf(error);
  const bool refused = code == mail::ErrorCode::Create || code == mail::ErrorCode::NonExistantFolder;  // no such name
  for (const entity::Mailbox& mailbox : local_) {
    if (refused && !result.created.contains(mailbox.Id)) GiveUp(mailbox);
  }
  const shared::ErrorPtr broken = refused ? nullptr : error;
  if (result.created.empty()) return Finish(false, broken);
  StorePublishedFolders(account_id_, result, weak_.Bind([this, broken](const shared::ErrorPtr& not_stored) {
    Finish(!not_stored, not_stored ? not_stored : broken);
  }));
}

}  // namespace qx
