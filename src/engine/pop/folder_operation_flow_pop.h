#pragma once

#include "engine/folders/folder_operation_flow.h"

namespace qx {

// A POP3 server has no folders: they are only here.
class FolderOperationFlowPop final : public FolderOperationFlow {
 public:
  using FolderOperationFlow::FolderOperationFlow;

 private:
  void DoCreate(const RequestPtr& request) override { DidAfterCreateSuccess(request); }
  void DoRename(const RequestPtr& request) override { TakeNewName(request); }
  void DoDelete(const RequestPtr& request) override { DeleteOnlyHere(request); }
  void DoUpdate(const RequestPtr& request) override { Answer(request, nullptr); }
};

}  // namespace qx
