#pragma once

#include <string>

#include "engine/folders/folder_operation_flow.h"

namespace qx {

// A folder keeps its number, whatever its name.
class FolderOperationFlowRorav final : public FolderOperationFlow {
 public:
  using FolderOperationFlow::FolderOperationFlow;

 private:
  void DoCreate(const RequestPtr& request) override;
  void DoRename(const RequestPtr& request) override;
  void DoDelete(const RequestPtr& request) override;
  void DoDeleteFolder(const RequestPtr& request, bool may_empty);
  void DoEmpty(const RequestPtr& request);
  void DidDelete(const RequestPtr& request, const char* step, const shared::ErrorPtr& error);
  void DoUpdate(const RequestPtr& request) override;
  void StoreCreated(const RequestPtr& request, const std::string& id);
  void Fail(const RequestPtr& request, const char* step, const shared::ErrorPtr& error);
};

}  // namespace qx
