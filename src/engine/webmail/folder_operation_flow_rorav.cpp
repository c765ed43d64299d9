#include "engine/webmail/folder_operation_flow_rorav.h"

#include "protocol/rorav/core.h"

namespace qx {

void FolderOperationFlowRorav::DoCreate(const RequestPtr& request) {
  rorav::Core::GetInstance()->CreateFolder(
      account_.id, request->folder.parent_id, request->folder.display_name,
      weak_.Bind([this, request](const shared::ErrorPtr& error, const std::string& id) {
        if (error) return Answer(request, error);
        request->folder.mailbox_id = id;
        DidAfterCreateSuccess(request);
      }));
}

void FolderOperationFlowRorav::DoRename(const RequestPtr& request) {
  rorav::Core::GetInstance()->UpdateFolder(account_.id,
                                           {.id = request->folder.mailbox_id, .name = request->folder.display_name},
                                           weak_.Bind([this, request](const shared::ErrorPtr& error) {
                                             error ? Answer(request, error) : TakeNewName(request);
                                           }));
}

void FolderOperationFlowRorav::DoDelete(const RequestPtr& request) {
  rorav::Core::GetInstance()->DeleteFolder(
      account_.id, request->folder.mailbox_id, weak_.Bind([this, request](const shared::ErrorPtr& error) {
        const bool is_gone = error && error->domain == rorav::kMailErrorDomain &&
                             (error->code == rorav::kFolderNotFound || error->code == rorav::kInvalidFolderId);
        error && !is_gone ? Answer(request, error) : DidAfterDeleteSuccess(request);
      }));
}

}  // namespace qx
