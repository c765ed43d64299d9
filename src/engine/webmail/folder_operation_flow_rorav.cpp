#include "engine/webmail/folder_operation_flow_rorav.h"

#include "engine/folders/folder_service.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/mail_server.h"
#include "engine/webmail/sync_local_folders_flow_rorav.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 2;

}  // namespace

void FolderOperationFlowRorav::DoCreate(const RequestPtr& request) {
  rorav::Core::GetInstance()->CreateFolder(
      account_.id, request->folder.parent_id, request->folder.display_name,
      weak_.Bind([this, request](const shared::ErrorPtr& error, const std::string& id) {
        if (error) return Fail(request, "CreateFolder", error);
        request->folder.mailbox_id = id;
        DidAfterCreateSuccess(request);
      }));
}

void FolderOperationFlowRorav::DoRename(const RequestPtr& request) {
  rorav::Core::GetInstance()->UpdateFolder(account_.id,
                                           {.id = request->folder.mailbox_id, .name = request->folder.display_name},
                                           weak_.Bind([this, request](const shared::ErrorPtr& error) {
                                             error ? Fail(request, "RenameFolder", error) : TakeNewName(request);
                                           }));
}

void FolderOperationFlowRorav::DoDelete(const RequestPtr& request) {
  const entity::Mailbox folder = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  if (folder.SyncState == entity::kNotOnServer) return DeleteOnlyHere(request);
  const auto delete_folder = [this, request] { DoDeleteFolder(request, !request->only_when_empty); };
  RunWhenLeft(request, kPriority, [this, request, delete_folder] { RunWhenEmpty(request, delete_folder); });
}

// The server takes only an empty one. Where it has another reason to refuse, as folders below, the mails stay, too.
void FolderOperationFlowRorav::DoDeleteFolder(const RequestPtr& request, bool may_empty) {
  rorav::Core::GetInstance()->DeleteFolder(
      account_.id, request->folder.mailbox_id, weak_.Bind([=, this](const shared::ErrorPtr& error) {
        const bool wants_empty =
            may_empty && error && error->domain == rorav::kMailErrorDomain && error->code == rorav::kFolderHasMails;
        wants_empty ? DoEmpty(request) : DidDelete(request, "DeleteFolder", error);
      }));
}

void FolderOperationFlowRorav::DoEmpty(const RequestPtr& request) {
  entity::Mailbox folder = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  folder.account_id = account_.id;
  folder.Id = request->folder.mailbox_id;
  MailServer::Of(account_.type)
      ->EmptyFolder(folder, kPriority, weak_.Bind([this, request](const shared::ErrorPtr& error) {
        error ? DidDelete(request, "EmptyFolder", error) : DoDeleteFolder(request, false);
      }));
}

void FolderOperationFlowRorav::DidDelete(const RequestPtr& request, const char* step, const shared::ErrorPtr& error) {
  const bool is_gone = error && error->domain == rorav::kMailErrorDomain &&
                       (error->code == rorav::kFolderNotFound || error->code == rorav::kInvalidFolderId);
  error && !is_gone ? Fail(request, step, error) : DidAfterDeleteSuccess(request);
}

void FolderOperationFlowRorav::Fail(const RequestPtr& request, const char* step, const shared::ErrorPtr& error) {
  LOG(ERROR) << step << ".rorav error=" << error;
  if (!mail::IsAnswerLost(*error)) return Answer(request, error);
  SyncFolders(account_.id, kPriority,
              weak_.Bind([=, this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& not_listed) {
                if (not_listed || !TakeWhatIsDone(request)) Answer(request, error);
              }));
}

void FolderOperationFlowRorav::DoUpdate(const RequestPtr& request) {
  const entity::Mailbox folder = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  if (folder.SyncState != entity::kNotOnServer) return Answer(request, nullptr);
  const std::string made = FindFolderOnServer(account_.id, folder.DisplayName);
  if (!made.empty()) return StoreCreated(request, made);
  rorav::Core::GetInstance()->CreateFolder(
      account_.id, "", folder.DisplayName, weak_.Bind([=, this](const shared::ErrorPtr& error, const std::string& id) {
        if (!error) return StoreCreated(request, id);
        LOG(ERROR) << "UpdateFolder(CreateFolder).rorav error=" << error;
        // It may be there all the same.
        SyncFolders(account_.id, kPriority,
                    weak_.Bind([=, this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr&) {
                      const std::string found = FindFolderOnServer(account_.id, folder.DisplayName);
                      found.empty() ? Answer(request, error) : StoreCreated(request, found);
                    }));
      }));
}

void FolderOperationFlowRorav::StoreCreated(const RequestPtr& request, const std::string& id) {
  entity::Mailbox folder = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  folder.Id = id;
  folder.SyncState = entity::kOnServer;
  const CreatedFolders created = {{request->folder.mailbox_id, folder}};
  const auto did_store = [this, request, created](bool stored) {
    if (!stored) return Answer(request, shared::MakeDatabaseError(1, "Database", "The folder cannot be stored."));
    PublishRenamedMailboxes(account_.id, created);
    request->folder.mailbox_id = created.front().second.Id;
    Answer(request, nullptr);
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_.id, created] { return StoreCreatedFolders(account, created); },
      weak_.Bind(did_store));
  if (!posted) did_store(false);
}

}  // namespace qx
