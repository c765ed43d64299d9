#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "engine/exchange/hierarchy_command.h"
#include "engine/folders/folder_operation_flow.h"

namespace qx {

// A folder keeps its id, whatever its name. The key that the server answers is stored behind the change: when the
// client ends in between, the next list of folders tells of it.
class FolderOperationFlowActiveSync final : public FolderOperationFlow {
 public:
  FolderOperationFlowActiveSync(const entity::AccountMeta& account, int priority)
      : FolderOperationFlow(account), priority_(priority) {}

 private:
  void DoCreate(const RequestPtr& request) override;
  void DoRename(const RequestPtr& request) override;
  void DoDelete(const RequestPtr& request) override;
  void DoUpdate(const RequestPtr& request) override;

  // then(answer): the server has done it.
  template <class Serializer, class Then>
  void Run(const RequestPtr& request, Serializer command, as::StatusOf kind, Then then, int repeats = 2);
  void StartOver(const RequestPtr& request, const shared::ErrorPtr& error, std::function<void()> then);
  void StoreKeyBehind(const RequestPtr& request, const std::string& sync_key);

  const int priority_;
  std::map<const Request*, std::unique_ptr<HierarchyCommand>> commands_;  // while it is their turn, or they wait
};

}  // namespace qx
