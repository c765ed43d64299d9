#pragma once

#include <map>
#include <memory>
#include <string>

#include "engine/folders/folder_operation_flow.h"
#include "engine/frame/flow_scheduler.h"

namespace qx {

// Keeps one flow for each account, with the priority of its first request.
class FolderOperationFlowScheduler final : public FlowScheduler {
 public:
  FolderOperationFlow* GetFlow(const entity::AccountMeta& account, int priority, shared::ErrorPtr* refusal);
  bool IsRunning(int64_t account) const;
  bool IsChanging(int64_t account) const;  // what its server lists may be older than what is stored soon
  bool IsDeleting(int64_t account, const std::string& mailbox) const;
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  std::map<int64_t, std::shared_ptr<FolderOperationFlow>> flows_;
};

}  // namespace qx
