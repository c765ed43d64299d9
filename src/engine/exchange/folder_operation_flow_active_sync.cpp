/*
 * Creates, renames and deletes folders on the server through a HierarchyCommand for each attempt.
 * On success Run first wraps the callback of the request in StoreKeyBehind and then lets the base
 * class finish, so that storing the new key is tried before the caller hears of it. When the key
 * is unknown or the answer was lost, StartOver lists the folders and may try again. commands_
 * holds each command, and with it the turn of the account, until the request is answered or the
 * attempt has failed.
 */
#include "engine/exchange/folder_operation_flow_active_sync.h"

#include <algorithm>

#include "engine/exchange/exchange_account.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "protocol/exchange/folder_commands.h"

namespace qx {
namespace {

constexpr int kDone = 1, kExists = 2, kNotExists = 4, kUnknownKey = 9;

}  // namespace

// With repeats at 2 the command is tried up to three times. StartOver is called after the last
// failure too, so a change that did reach the server can still be noticed before the error is
// given.
template <class Serializer, class Then>
void FolderOperationFlowActiveSync::Run(const RequestPtr& request, Serializer command, as::StatusOf kind, Then then,
                                        int repeats) {
  using Result = typename Serializer::Result;
  std::unique_ptr<HierarchyCommand>& running = commands_[request.get()];
  running = std::make_unique<HierarchyCommand>();
  running->Run(account_.id, command,
               weak_.Bind([=, this](const std::shared_ptr<Result>& answer, const shared::ErrorPtr& error) {
                 // A folder that is already missing is what a delete was to achieve, so status 4
                 // counts as success there and only there.
                 const bool is_gone = answer && kind == as::StatusOf::kFolderDelete && answer->status == kNotExists;
                 if (!error && (answer->status == kDone || is_gone)) {
                   StoreKeyBehind(request, answer->sync_key);
                   return then(*answer);
                 }
                 const shared::ErrorPtr fault = error ? error : as::CreateStatusError(kind, answer->status);
                 if (error && kind == as::StatusOf::kFolderCreate)
                   LOG(ERROR) << "CreateFolder.exchange error=" << error;
                 // The turn of the account goes with the command at the end of this callback. Left
                 // in commands_, it would keep the listing in StartOver waiting.
                 const auto ended = commands_.extract(request.get());
                 // Status 9 does not always come from the server: HierarchyCommand gives it too
                 // when no key is known.
                 const bool starts_over = error ? mail::IsAnswerLost(*error) : answer->status == kUnknownKey;
                 if (!starts_over) return Answer(request, fault);
                 StartOver(request, fault, [=, this] {
                   repeats == 0 ? Answer(request, fault) : Run(request, command, kind, then, repeats - 1);
                 });
               }));
}

// The server knows the client no more, or its answer was lost. With the new list of folders it does what the user
// wants, unless that is done, or the id means another folder by now.
void FolderOperationFlowActiveSync::StartOver(const RequestPtr& request, const shared::ErrorPtr& error,
                                              std::function<void()> then) {
  const FolderOperationInfo& folder = request->folder;
  const std::string id = folder.mailbox_id.empty() ? folder.parent_id : folder.mailbox_id;
  // The name is taken before the listing and compared after it. If id 5 was Work and is Private
  // now, the request ends with the first error instead of changing the wrong folder.
  const auto get_name = [account = account_.id, id] { return cache::GetMailboxById(account, id).DisplayName; };
  SyncFolders(
      account_.id, priority_,
      weak_.Bind([=, this, name = get_name()](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& fault) {
        if (!fault && TakeWhatIsDone(request)) return;
        fault || get_name() != name ? Answer(request, error) : RunWhenEmpty(request, then);
      }));
}

void FolderOperationFlowActiveSync::StoreKeyBehind(const RequestPtr& request, const std::string& sync_key) {
  // Only the raw pointer is captured: the request owns this callback, and a shared pointer back to
  // it would form a cycle.
  request->callback = [this, request = request.get(), sync_key, callback = request->callback](
                          const FolderOperationInfo& folder, const shared::ErrorPtr& error) {
    const std::shared_ptr<HierarchyCommand> turn = std::move(commands_.extract(request).mapped());
    // After an error, or without a new key, nothing is stored; an empty key must not replace the
    // one that is there.
    if (error || sync_key.empty()) return callback ? callback(folder, error) : void();
    // The second lambda owns the turn until the store has answered, so the next command for this
    // account cannot start before that. Naming turn in its body is what captures it.
    ChangeExchangeServer(
        account_.id, [sync_key](auto* server) { server->sync_key = sync_key; },
        [=](bool) {
          if (callback) callback(folder, error);
          (void)turn;  // ends here
        });
  };
}

void FolderOperationFlowActiveSync::DoCreate(const RequestPtr& request) {
  const FolderOperationInfo& folder = request->folder;
  // Not every server has a status for that.
  const bool exists =
      std::ranges::any_of(cache::FindMailboxesByName(account_.id, folder.parent_id),
                          [&](const entity::Mailbox& mailbox) { return mailbox.DisplayName == folder.display_name; });
  if (exists) return Answer(request, as::CreateStatusError(as::StatusOf::kFolderCreate, kExists));
  as::FolderCreateRequestSerializer command;
  command.parent_id = folder.parent_id;
  command.display_name = folder.display_name;
  Run(request, std::move(command), as::StatusOf::kFolderCreate, [=, this](const as::FolderCreateResponse& created) {
    request->folder.mailbox_id = created.server_id;
    request->folder.sync_key = created.sync_key;
    DidAfterCreateSuccess(request);
  });
}

void FolderOperationFlowActiveSync::DoRename(const RequestPtr& request) {
  as::FolderUpdateRequestSerializer command;
  command.server_id = request->folder.mailbox_id;
  command.parent_id = cache::GetMailboxById(account_.id, request->folder.mailbox_id).Parent;
  command.display_name = request->folder.display_name;
  Run(request, std::move(command), as::StatusOf::kFolderUpdate,
      [=, this](const as::FolderChangeResponse&) { TakeNewName(request); });
}

// The server deletes it with all that still lies there. What comes into it from then on waits for the end.
void FolderOperationFlowActiveSync::DoDelete(const RequestPtr& request) {
  const entity::Mailbox folder = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  if (folder.SyncState == entity::kNotOnServer) return DeleteOnlyHere(request);
  const auto delete_folder = [this, request] {
    as::FolderDeleteRequestSerializer command;
    command.server_id = request->folder.mailbox_id;
    Run(request, std::move(command), as::StatusOf::kFolderDelete,
        [=, this](const as::FolderChangeResponse&) { DidAfterDeleteSuccess(request); });
  };
  // The uplink loop is held before the wait for an empty folder, so that no further batch starts
  // between that wait and the delete. The hold lies in the request and so outlasts this callback.
  RunWhenLeft(request, priority_, [this, request, delete_folder] {
    FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->StartAndHold(
        account_.key(), priority_, SyncUplinkLoop::HoldWhen::kBeforeNextBatch,
        weak_.Bind([this, request, delete_folder](SyncUplinkLoop::Hold hold) {
          request->uplink_hold = std::move(hold);
          RunWhenEmpty(request, delete_folder);
        }));
  });
}

void FolderOperationFlowActiveSync::DoUpdate(const RequestPtr& request) {
  SyncLocalFolders(account_.id, priority_, weak_.Bind([this, request](int64_t, bool, const shared::ErrorPtr& error) {
    std::string& id = request->folder.mailbox_id;
    id = cache::GetPresentMailboxId(account_.id, id);
    const bool is_there = cache::GetMailboxById(account_.id, id).SyncState != entity::kNotOnServer;
    // This reads as (error || is_there) ? error : the logic error. Without an error and with the
    // folder on the server, error is null, which means success.
    Answer(request, error || is_there ? error : shared::MakeLogicError(0, "Folder", "The server does not get it."));
  }));
}

}  // namespace qx
