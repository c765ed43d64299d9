#pragma once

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
  void DoUpdate(const RequestPtr& request) override { Answer(request, nullptr); }  // none is only here
};

}  // namespace qx
