#include "engine/folders/folder_operation_flow_scheduler.h"

#include "engine/frame/mail_server.h"
#include "shared/thread_manager.h"

namespace qx {

FolderOperationFlow* FolderOperationFlowScheduler::GetFlow(const entity::AccountMeta& account, int priority,
                                                           shared::ErrorPtr* refusal) {
  const auto found = flows_.find(account.id);
  if (found != flows_.end()) return found->second.get();
  auto made = MailServer::Of(account.type)->MakeFolderOperationFlow(account, priority);
  *refusal = made.refusal;
  return made.flow ? flows_.emplace(account.id, std::move(made.flow)).first->second.get() : nullptr;
}

bool FolderOperationFlowScheduler::IsRunning(int64_t account) const {
  const auto found = flows_.find(account);
  return found != flows_.end() && found->second->IsRunning();
}

bool FolderOperationFlowScheduler::IsChanging(int64_t account) const {
  const auto found = flows_.find(account);
  return found != flows_.end() && found->second->IsChanging();
}

bool FolderOperationFlowScheduler::IsDeleting(int64_t account, const std::string& mailbox) const {
  const auto found = flows_.find(account);
  return found != flows_.end() && found->second->IsDeleting(mailbox);
}

void FolderOperationFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  auto node = flows_.extract(account.id);
  if (!node) return;
  node.mapped()->Abort(MakeNoAccountError("qx::FolderOperationFlowScheduler"));
  shared::PostTaskToMain([flow = std::move(node.mapped())] {});  // it may be the one who told
}

}  // namespace qx
