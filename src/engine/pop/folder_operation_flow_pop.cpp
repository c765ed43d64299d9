/*
 * Renames a folder by changing its stored display name, with no request to a server. Once that is
 * stored, the rules are committed, observers are notified and the request is answered; if storing
 * fails, the request gets only an error.
 */
#include "engine/pop/folder_operation_flow_pop.h"

#include "engine/folders/mailbox_util.h"
#include "engine/rules/rule_folders.h"
#include "model/notify/notification_center.h"

namespace qx {

void FolderOperationFlowPop::DoRename(const RequestPtr& request) {
  storage::MailboxUtil::SetDisplayName(
      account_.id, request->folder.mailbox_id, request->folder.display_name,
      weak_.Bind([this, request, rules = RulesMailboxUpdate(account_.id)](bool stored) {
        if (stored) rules.Commit();
        DidRename(request, stored);
      }));
}

void FolderOperationFlowPop::DidRename(const RequestPtr& request, bool stored) {
  if (!stored) return Answer(request, shared::MakeDatabaseError(1, "Database", "UpdateDisplayName error"));
  notify::FolderNotification::GetList()->Notify(&notify::FolderNotification::Observer::OnFolderUpdated, account_,
                                                request->reference, request->folder);
  Answer(request, nullptr);
}

}  // namespace qx
