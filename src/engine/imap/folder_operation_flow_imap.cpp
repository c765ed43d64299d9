/*
 * Creates, renames, deletes and publishes folders on the IMAP server and keeps the local store in
 * step. Each request goes as a shared pointer from step to step, and each path ends in Answer.
 * ChangeFolders sends the commands and calls the next step with the result. Before a rename or
 * delete on the server, HoldUplink stops the sending of queued changes and WriteDown notes what is
 * begun; the note goes when the outcome is known. Folders that are only here are renamed without
 * the server, unless it has others below them.
 */
#include "engine/imap/folder_operation_flow_imap.h"

#include <algorithm>

#include "engine/folders/folder_service.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/imap/published_folders.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/folder_name.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FolderOperationFlowImap";

// The queue as it is now. It can change afterwards, so those who need it stable ask while they
// have the hold.
storage::SyncCache::Changes GetQueuedChanges(int64_t account) {
  storage::SyncCache::Changes changes;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->GetAll(&changes);
  return changes;
}

// Few servers want a folder to be empty before it is deleted, and say so. Some say the same of one that has folders
// below it, and many repeat its name.
bool HasToBeEmpty(int64_t account, const std::string& path, const shared::ErrorPtr& refusal) {
  if (mail::CodeOf(refusal) != mail::ErrorCode::Delete) return false;
  // A refusal such as: Cannot delete "Empty box" has the word only from the folder's name. That is
  // why the path is tested as well; taking it for a demand would delete the mails for nothing.
  const auto says_empty = [](const std::string& text) { return platform::ToLowerAscii(text).contains("empty"); };
  return says_empty(refusal->description) && !says_empty(path) && cache::FindMailboxesByName(account, path).empty();
}

bool IsOnlyHere(int64_t account, const std::string& mailbox) {
  return cache::GetMailboxById(account, mailbox).SyncState == entity::kNotOnServer;
}

shared::ErrorPtr MakeExistsError() {
  return shared::MakeLogicError(0, kName, "There is a folder of this name already.");
}

struct Renamed {
  bool stored = false;
  storage::AccountStorage::RenamedMailboxes mailboxes;
};

Renamed RenameInStore(int64_t account, const std::string& old_id, const entity::Mailbox& mailbox, char delimiter) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Renamed renamed;
  // Both in one transaction: the note of the begun change goes only if the new name is stored.
  renamed.stored = storage && storage->ExecuteInTransaction([&] {
    return storage->RenameMailbox(old_id, mailbox, delimiter, &renamed.mailboxes) &&
           storage->mailbox_provider()->EndFolderChange(old_id);
  });
  return renamed;
}

}  // namespace

void FolderOperationFlowImap::TakeKnownDelimiter() {
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_.id)) {
    // Zero stands for not known. The first folder that has a delimiter decides, and one already
    // known is kept.
    if (delimiter_ == 0 && !mailbox.Delimiter().empty()) delimiter_ = mailbox.Delimiter()[0];
  }
}

void FolderOperationFlowImap::FindDelimiter(const RequestPtr& request, Step next) {
  TakeKnownDelimiter();
  // With a known delimiter the next step runs at once, within this call; otherwise only after the
  // server has listed its folders.
  if (delimiter_ != 0) return (this->*next)(request);
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_.id);
  if (!session) return Answer(request, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(session, priority_);
  operation->SetCallback(
      weak_.Bind([this, request, next](const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders) {
        DidListFolders(request, next, error, folders);
      }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void FolderOperationFlowImap::DidListFolders(const RequestPtr& request, Step next, const shared::ErrorPtr& error,
                                             const std::vector<mail::IMAPFolder>& folders) {
  if (error) return Answer(request, error);
  // It may stay zero after this, when no folder has one. The next step runs all the same, and
  // MakePath then allows only folders at the top.
  for (const mail::IMAPFolder& folder : folders) {
    if (delimiter_ == 0) delimiter_ = folder.delimiter;
  }
  (this->*next)(request);
}

// The answer may get lost. Who asks again for a folder to be made or deleted hears whether that is done; `lost` is the
// first error then.
void FolderOperationFlowImap::ChangeFolders(const RequestPtr& request, mail::FolderKind kind,
                                            const std::vector<std::string>& paths, FoldersStep next,
                                            const shared::ErrorPtr& lost) {
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_.id);
  if (!session) return Answer(request, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFolderOperation>(session, priority_);
  operation->SetOperationKind(kind);
  operation->SetFolders(paths);
  operation->SetCallback(weak_.Bind([=, this](const shared::ErrorPtr& error, const mail::FoldersResult& result) {
    // Asked and then cut off: the server may or may not have done it. Without `asked` nothing was
    // sent, and the error is simply true.
    const bool is_lost = result.asked && mail::CodeOf(error) == mail::ErrorCode::Connection;
    // Once only, as `lost` is set in the second round. A rename is not repeated, since after a
    // success the old name is gone and the repetition would be refused; CheckRenamed looks
    // instead.
    const bool asks_again = is_lost && !lost && kind != mail::FolderKind::Rename;
    asks_again ? ChangeFolders(request, kind, paths, next, error)
               : (this->*next)(request, error && lost ? lost : error, result);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

std::string FolderOperationFlowImap::MakePath(const std::string& parent, const std::string& name) const {
  std::string encoded;
  // An empty result means that there can be no such folder, and the callers turn it into an error.
  if (name.empty() || !mail::EncodeIMAPFolderName(name, &encoded)) return {};
  // With the delimiter "/" the name "A/B" would make a folder B below A, not one of that name.
  if (delimiter_ != 0 && encoded.contains(delimiter_)) return {};
  // IMAP knows INBOX in any case of letters, so "inbox" at the top is the same folder and gets the
  // one spelling.
  if (parent.empty()) return platform::EqualsIgnoringCase(encoded, "INBOX") ? "INBOX" : encoded;
  // Parent "Work", delimiter "/" and name "Plans" give "Work/Plans". Without a delimiter nothing
  // can be below another folder.
  return delimiter_ == 0 ? "" : parent + delimiter_ + encoded;
}

bool FolderOperationFlowImap::HasFoldersOnServerBelow(const std::string& path) const {
  // The delimiter belongs to the prefix: "Work/" fits "Work/Plans" but not "Workshop".
  return delimiter_ != 0 && std::ranges::any_of(cache::GetMailboxes(account_.id), [&](const entity::Mailbox& mailbox) {
           return mailbox.SyncState != entity::kNotOnServer && mailbox.Id.starts_with(path + delimiter_);
         });
}

// With those above it that are only here, too.
std::vector<std::string> FolderOperationFlowImap::GetPathsToMake(const std::string& path) const {
  std::vector<std::string> paths;
  entity::Mailbox mailbox = cache::GetMailboxById(account_.id, path);
  while (!mailbox.Id.empty()) {
    // Put in front, so that parents come before their children: if B and C of "A/B/C" are only
    // here, the result is "A/B", "A/B/C".
    if (mailbox.SyncState == entity::kNotOnServer) paths.insert(paths.begin(), mailbox.Id);
    // A parent's path has to be shorter. Without this a folder that names itself as its parent
    // would keep the loop going forever.
    if (mailbox.Parent.size() >= mailbox.Id.size()) break;
    mailbox = cache::GetMailboxById(account_.id, mailbox.Parent);
  }
  return paths;
}

// Changes that still wait may name a folder as it was before it was renamed. They come first: another one of that name
// would get their mails.
void FolderOperationFlowImap::RunWhenNameIsFree(const RequestPtr& request, Step next) {
  const std::string& path = request->folder.mailbox_id;
  // A different present id means that the folder once called this was renamed, and that changes
  // under its old name may still wait.
  if (cache::GetPresentMailboxId(account_.id, path) == path) return (this->*next)(request);
  ChangesInParts::GetInstance()->RunBehind(weak_.Bind([this, request, next] { (this->*next)(request); }),
                                           {.account_id = account_.id, .Type = entity::kStarred});
}

void FolderOperationFlowImap::DoCreate(const RequestPtr& request) {
  FindDelimiter(request, &FolderOperationFlowImap::CreateFolder);
}

void FolderOperationFlowImap::CreateFolder(const RequestPtr& request) {
  // Needs the delimiter, and so runs only as the step after FindDelimiter.
  request->folder.mailbox_id = MakePath(request->folder.parent_id, request->folder.display_name);
  if (request->folder.mailbox_id.empty()) {
    return Answer(request, shared::MakeLogicError(0, kName, "The server has no folders of this name there."));
  }
  ChangeFolders(request, mail::FolderKind::Create, {request->folder.mailbox_id},
                &FolderOperationFlowImap::DidCreateFolder);
}

void FolderOperationFlowImap::DidCreateFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                                              const mail::FoldersResult& result) {
  if (error) {
    LOG(ERROR) << "CreateFolder.imap error=" << error;
    return Answer(request, error);
  }
  // The server may keep all folders below a given one.
  const auto created = result.created.find(request->folder.mailbox_id);
  // Asked for "Plans", a server may make "INBOX.Plans". The request takes the real path and its
  // parent, because all later steps and the caller go by them.
  if (created != result.created.end()) {
    const mail::IMAPFolder folder{.path = created->second, .delimiter = delimiter_};
    request->folder.mailbox_id = folder.path;
    request->folder.parent_id = folder.GetParentPath();
  }
  // The operation takes one that exists for made.
  const entity::Mailbox known = cache::GetMailboxById(account_.id, request->folder.mailbox_id);
  // A folder that was known but could not be selected goes on: it was there only as a name above
  // others, and now it is a real one.
  if (!known.Id.empty() && known.Selectable) {
    return Answer(request, MakeExistsError());
  }
  RunWhenNameIsFree(request, &FolderOperationFlowImap::DidAfterCreateSuccess);
}

void FolderOperationFlowImap::DoRename(const RequestPtr& request) {
  if (!IsOnlyHere(account_.id, request->folder.mailbox_id)) {
    return FindDelimiter(request, &FolderOperationFlowImap::RenameFolder);
  }
  // No request to the server here: a folder that is only here can be renamed offline, with the
  // delimiter that the cached folders tell.
  TakeKnownDelimiter();
  RenameFolder(request);
}

void FolderOperationFlowImap::RenameFolder(const RequestPtr& request) {
  const std::string& old_path = request->reference.mailbox_id;
  // The folder stays where it is, and only the last part changes: "Work/Plans" renamed to "Ideas"
  // becomes "Work/Ideas".
  request->folder.parent_id = mail::IMAPFolder{.path = old_path, .delimiter = delimiter_}.GetParentPath();
  request->folder.mailbox_id = MakePath(request->folder.parent_id, request->folder.display_name);
  if (request->folder.mailbox_id.empty()) {
    return Answer(request, shared::MakeLogicError(0, kName, "The server has no folders of this name there."));
  }
  // Nothing to do, and that is a success. The server would refuse a rename to the same name.
  if (request->folder.mailbox_id == old_path) return Answer(request, nullptr);
  RunWhenNameIsFree(request, &FolderOperationFlowImap::RenameWhereItIs);
}

void FolderOperationFlowImap::RenameWhereItIs(const RequestPtr& request) {
  const std::string& old_path = request->reference.mailbox_id;
  // Asked again here, as the state may have changed since DoRename, or because PublishToRename has
  // just made the folder.
  if (!IsOnlyHere(account_.id, old_path)) return HoldUplink(request, &FolderOperationFlowImap::DoRenameOnServer);
  const bool exists = !cache::GetMailboxById(account_.id, request->folder.mailbox_id).Id.empty();
  if (exists) return Answer(request, MakeExistsError());
  // Alone it is made on the server under the new name.
  HasFoldersOnServerBelow(old_path) ? PublishToRename(request) : StoreRenamed(request);
}

// Not all servers rename those below a folder that they do not have.
void FolderOperationFlowImap::PublishToRename(const RequestPtr& request) {
  // The folder and those above it that are only here are made under their old names first; the
  // rename itself follows on the server.
  ChangeFolders(request, mail::FolderKind::Create, GetPathsToMake(request->reference.mailbox_id),
                &FolderOperationFlowImap::DidPublishToRename);
}

void FolderOperationFlowImap::DidPublishToRename(const RequestPtr& request, const shared::ErrorPtr& error,
                                                 const mail::FoldersResult& result) {
  if (error) LOG(ERROR) << "CreateFolder.imap error=" << error;
  const auto created = result.created.find(request->reference.mailbox_id);
  // What counts is whether this folder was made, not whether there was an error: another one of
  // the list may have failed.
  if (created == result.created.end()) {
    return Answer(request, error ? error : shared::MakeLogicError(0, kName, "The server does not make the folder."));
  }
  request->reference.mailbox_id = created->second;
  // Stored before the next step: RenameFolder comes to RenameWhereItIs again, and only a folder
  // known to be on the server takes the way through the server there.
  StorePublishedFolders(account_.id, result, weak_.Bind([this, request](const shared::ErrorPtr& not_stored) {
    not_stored ? Answer(request, not_stored) : RenameFolder(request);
  }));
}

// Of the mails of its folder, of those below that, and of the name that it is to have.
bool FolderOperationFlowImap::HasQueuedChanges(const Request& request) const {
  const std::string &old_path = request.reference.mailbox_id, &new_path = request.folder.mailbox_id;
  // Both ends of a change are tested, since a move names a source and a target. Folders below
  // count too, because their paths change along with this one.
  const auto is_about = [&](const std::string& id) {
    return id == old_path || id == new_path || (delimiter_ != 0 && id.starts_with(old_path + delimiter_));
  };
  return std::ranges::any_of(GetQueuedChanges(account_.id), [&](const entity::SyncInfo& change) {
    return is_about(change.Mailbox) || is_about(change.MailboxDest);
  });
}

// Until the store has the folder as it is then, the server would refuse the user's next changes for good. Only one
// request has the hold: the next may be about the same folder, or one below it.
void FolderOperationFlowImap::HoldUplink(const RequestPtr& request, Step next) {
  constexpr int64_t kPauseMs = 50;
  request->waits = true;
  // Read before the hold. If changes about these folders wait, the hold comes after a pass, so
  // that they can still go out under the old name; otherwise it comes before the next batch.
  request->is_behind_queue = HasQueuedChanges(*request);
  const auto when =
      request->is_behind_queue ? SyncUplinkLoop::HoldWhen::kAfterPass : SyncUplinkLoop::HoldWhen::kBeforeNextBatch;
  FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->StartAndHold(
      account_.key(), priority_, when, weak_.Bind([this, request, next](SyncUplinkLoop::Hold hold) {
        const auto again = weak_.Bind([this, request, next] { HoldUplink(request, next); });
        // Another request still has its hold. This one is dropped on return, and after 50 ms all
        // of it is done again, with a fresh look at the queue. If the delayed task cannot be
        // posted, it goes on at once.
        if (!uplink_hold_.expired() && shared::PostDelayedTask(shared::QX_MAIN, again, kPauseMs)) return;
        // uplink_hold_ only watches; the request owns the hold. It has to be set before the move
        // below empties `hold`.
        uplink_hold_ = hold;
        request->waits = false;
        request->uplink_hold = std::move(hold);
        (this->*next)(request);
      }));
}

void FolderOperationFlowImap::WriteDown(const RequestPtr& request, const std::string& path, const std::string& target,
                                        Step next) {
  // Written before the server is asked, so that the note is there if no answer comes; if it cannot
  // be written, the server is not asked. An unknown delimiter becomes an empty string, not a
  // string with a zero character in it.
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_.id,
       change = storage::BegunFolderChange{path, target, std::string(delimiter_ ? 1 : 0, delimiter_)}] {
        storage::MailboxProvider* const provider = storage::GetMailboxProvider(id);
        return provider && provider->BeginFolderChange(change);
      },
      weak_.Bind([this, request, next](bool written) {
        if (!written) return Answer(request, shared::MakeDatabaseError(1, kName, "The change cannot be noted."));
        (this->*next)(request);
      }));
  if (!posted) Answer(request, MakeNoAccountError(kName));
}

// Without an answer the server may have done it: the next list of its folders tells.
void FolderOperationFlowImap::AnswerRefusal(const RequestPtr& request, const std::string& path,
                                            const shared::ErrorPtr& error) {
  const mail::ErrorCode code = mail::CodeOf(error);
  // Any other error is a clear no: nothing has changed, and the note must not stay.
  if (code != mail::ErrorCode::Connection && code != mail::ErrorCode::Cancelled) ForgetWritten(path);
  Answer(request, error);
}

void FolderOperationFlowImap::ForgetWritten(const std::string& path) const {
  shared::PostTaskToDb([id = account_.id, path] {
    if (storage::MailboxProvider* const provider = storage::GetMailboxProvider(id)) provider->EndFolderChange(path);
  });
}

void FolderOperationFlowImap::DoRenameOnServer(const RequestPtr& request) {
  const std::string present = cache::GetPresentMailboxId(account_.id, request->reference.mailbox_id);
  // If "Work" became "Jobs" meanwhile, "Work/Plans" is now "Jobs/Plans", and the new path has to
  // be worked out from that.
  if (present != request->reference.mailbox_id) {  // renamed while this waited, perhaps with one above it
    request->reference.mailbox_id = present;
    // Given back first, because RenameFolder leads to HoldUplink again, which would wait for this
    // very hold without end.
    request->uplink_hold.reset();
    return RenameFolder(request);
  }
  WriteDown(request, request->reference.mailbox_id, request->folder.mailbox_id,
            &FolderOperationFlowImap::RenameOnServer);
}

void FolderOperationFlowImap::RenameOnServer(const RequestPtr& request) {
  ChangeFolders(request, mail::FolderKind::Rename, {request->reference.mailbox_id, request->folder.mailbox_id},
                &FolderOperationFlowImap::DidRenameFolder);
}

void FolderOperationFlowImap::DidRenameFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                                              const mail::FoldersResult& result) {
  if (!error) return StoreRenamed(request);
  LOG(ERROR) << "RenameFolder.imap error=" << error;
  const mail::ErrorCode code = mail::CodeOf(error);
  // Three outcomes: the answer got lost and the folders have to be listed, the server refused, or
  // it failed in another way. Only in the second is the present name looked up.
  if (result.asked && code == mail::ErrorCode::Connection) return CheckRenamed(request, error, 1);
  if (code == mail::ErrorCode::Rename) return FindPresentName(request, error);
  AnswerRefusal(request, request->reference.mailbox_id, error);
}

// Another client may have been quicker. Whoever hears of the refusal finds the folder under the name that it has now.
void FolderOperationFlowImap::FindPresentName(const RequestPtr& request, const shared::ErrorPtr& error) {
  ForgetWritten(request->reference.mailbox_id);
  request->waits = true;
  // The hold is not needed any more, as the rename will not happen. The caller gets the first
  // refusal, whatever comes of the listing.
  request->uplink_hold.reset();
  SyncImapFolders(
      account_.id, priority_,
      weak_.Bind([=, this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr&) { Answer(request, error); }));
}

// The connection broke, perhaps only after the server had done it. The next changes of mails would name a folder that
// is gone.
void FolderOperationFlowImap::CheckRenamed(const RequestPtr& request, const shared::ErrorPtr& error, int attempt) {
  constexpr int kMostAttempts = 3;
  constexpr int64_t kPauseMs = 3000;
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_.id);
  if (!session) return Answer(request, error);
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(session, priority_);
  operation->SetCallback(
      weak_.Bind([=, this](const shared::ErrorPtr& not_listed, const std::vector<mail::IMAPFolder>& folders) {
        const auto again = weak_.Bind([=, this] { CheckRenamed(request, error, attempt + 1); });
        // The first attempt is number 1, so the folders are listed three times at most, with two
        // pauses of 3 seconds. A sign-in error is not tried again, as waiting does not help there.
        const bool may_answer_later = not_listed && !shared::IsSignInError(not_listed) && attempt < kMostAttempts;
        if (may_answer_later && shared::PostDelayedTask(shared::QX_MAIN, again, kPauseMs)) return;
        const auto has = [&](const std::string& path) {
          return std::ranges::count(folders, path, &mail::IMAPFolder::path) > 0;
        };
        // Both are needed. If the old name is still there, a folder with the new one is a
        // different one.
        const bool is_renamed = has(request->folder.mailbox_id) && !has(request->reference.mailbox_id);
        if (is_renamed) return StoreRenamed(request);
        // Only a list that came proves that nothing was renamed. Without one the note stays for
        // the next list.
        if (!not_listed) ForgetWritten(request->reference.mailbox_id);
        Answer(request, error);
      }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void FolderOperationFlowImap::StoreRenamed(const RequestPtr& request) {
  // The fields not set here keep their defaults. RenameInStore passes this on together with the
  // old id, which the request still has.
  const entity::Mailbox mailbox{.Id = request->folder.mailbox_id,
                                .Parent = request->folder.parent_id,
                                .DisplayName = request->folder.display_name};
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_.id, old_id = request->reference.mailbox_id, mailbox, delimiter = delimiter_] {
        return RenameInStore(id, old_id, mailbox, delimiter);
      },
      weak_.Bind([this, request](const Renamed& renamed) {
        DidAfterRenameSuccess(request, renamed.stored, renamed.mailboxes);
      }));
  // Not posted counts as not stored, so the request is answered in either case.
  if (!posted) DidAfterRenameSuccess(request, false, {});
}

void FolderOperationFlowImap::DidAfterRenameSuccess(const RequestPtr& request, bool stored,
                                                    const storage::AccountStorage::RenamedMailboxes& renamed) {
  if (!stored) return Answer(request, shared::MakeDatabaseError(1, "Database", "RenameMailbox error"));
  // Before the answer, so that whoever hears of the success finds the new names.
  PublishRenamedMailboxes(account_.id, renamed);
  Answer(request, nullptr);
}

// The server deletes a folder with all that is still in it: what the user has taken out leaves first.
void FolderOperationFlowImap::DoDelete(const RequestPtr& request) {
  const std::string& path = request->folder.mailbox_id;
  if (IsOnlyHere(account_.id, path)) return DeleteOnlyHere(request);
  request->waits = true;
  // Gathered with |= since DoDeleteFolder may come back here. Once the folder was known this stays
  // true, even if it has vanished by the second round.
  request->was_here |= !cache::GetMailboxById(account_.id, path).Id.empty();
  const auto did_write = [this, request](bool) { HoldUplink(request, &FolderOperationFlowImap::DoDeleteFolder); };
  // The empty task only waits its turn on QX_DB, behind what was posted there before. Its result
  // does not matter, and if it cannot be posted the deletion goes on without it.
  const auto write = [=, this] {  // the uplink takes none that have no row yet
    if (!shared::PostTaskForResult(
            shared::QX_DB, [] { return true; }, weak_.Bind(did_write)))
      did_write(false);
  };
  // The order is essential: first the changes that are made in parts, then their rows in the
  // database, and only then the hold on the uplink.
  ChangesInParts::GetInstance()->RunBehind(weak_.Bind(write), {.account_id = account_.id, .Id = path});
}

void FolderOperationFlowImap::DoDeleteFolder(const RequestPtr& request) {
  // A reference, so the present name goes into the request, and the steps after this use it.
  std::string& path = request->folder.mailbox_id;
  path = cache::GetPresentMailboxId(account_.id, path);  // it may have got another name while this waited
  // Somebody else has deleted it while this waited. That is what was wanted, and so a success. A
  // folder that was never known is still tried on the server.
  if (request->was_here && cache::GetMailboxById(account_.id, path).Id.empty()) return Answer(request, nullptr);
  const bool would_lose_mails = std::ranges::any_of(GetQueuedChanges(account_.id), [&](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && change.Mailbox == path;
  });
  // A mail that waits to be moved out would be deleted with the folder. If no pass was awaited
  // yet, or changes in parts have come since, the whole round starts again.
  if ((would_lose_mails && !request->is_behind_queue) ||
      ChangesInParts::GetInstance()->MayBeAbout({.account_id = account_.id, .Id = path})) {
    // DoDelete will ask for a hold again and would otherwise wait for the one that this request
    // has.
    request->uplink_hold.reset();
    return DoDelete(request);
  }
  // A pass has gone by and the move is still there, so it did not succeed. Refusing keeps the
  // mails.
  if (would_lose_mails) {
    return Answer(request, shared::MakeLogicError(0, kName, "Mails that were moved away are still there."));
  }
  RunWhenEmpty(request, [this, request] {
    WriteDown(request, request->folder.mailbox_id, "", &FolderOperationFlowImap::DeleteOnServer);
  });
}

void FolderOperationFlowImap::DeleteOnServer(const RequestPtr& request) {
  ChangeFolders(request, mail::FolderKind::Delete, {request->folder.mailbox_id},
                &FolderOperationFlowImap::DidDeleteFolder);
}

void FolderOperationFlowImap::DidDeleteFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                                              const mail::FoldersResult&) {
  if (!error) return DidAfterDeleteSuccess(request);
  LOG(ERROR) << "DeleteFolder.imap error=" << error;
  const std::string& path = request->folder.mailbox_id;
  // Mails are deleted only if the server asks for it and the request allows it. With
  // only_when_empty the refusal stands.
  const bool may_empty = !request->only_when_empty && HasToBeEmpty(account_.id, path, error);
  if (!may_empty) return AnswerRefusal(request, path, error);  // its mails stay
  EmptyFolder(request);
}

void FolderOperationFlowImap::EmptyFolder(const RequestPtr& request) {
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_.id);
  if (!session) return Answer(request, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPMessagesOperation>(session, priority_);
  operation->SetFolder(request->folder.mailbox_id);
  operation->SetOperationKind(mail::MessagesKind::Delete);
  // The full range takes all mails, also those that are not known here. The request still has its
  // hold, so no queued change gets between this and the second deletion.
  operation->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
  operation->SetCallback(weak_.Bind(
      [this, request](const shared::ErrorPtr& error, const mail::MovedResult&) { DidEmptyFolder(request, error); }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void FolderOperationFlowImap::DidEmptyFolder(const RequestPtr& request, const shared::ErrorPtr& error) {
  if (error) {
    LOG(ERROR) << "EmptyFolder.imap error=" << error;
    return AnswerRefusal(request, request->folder.mailbox_id, error);
  }
  // With a callback of its own: if the server refuses again, DidDeleteEmptiedFolder gives up,
  // while DidDeleteFolder could empty the folder over and over.
  ChangeFolders(request, mail::FolderKind::Delete, {request->folder.mailbox_id},
                &FolderOperationFlowImap::DidDeleteEmptiedFolder);
}

void FolderOperationFlowImap::DidDeleteEmptiedFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                                                     const mail::FoldersResult&) {
  if (!error) return DidAfterDeleteSuccess(request);
  LOG(ERROR) << "DeleteFolder.imap error=" << error;
  AnswerRefusal(request, request->folder.mailbox_id, error);
}

void FolderOperationFlowImap::DoUpdate(const RequestPtr& request) {
  const std::vector<std::string> paths = GetPathsToMake(request->folder.mailbox_id);
  // The folder and all above it are on the server already, and there is nothing to publish.
  if (paths.empty()) return Answer(request, nullptr);
  ChangeFolders(request, mail::FolderKind::Create, paths, &FolderOperationFlowImap::DidUpdateFolder);
}

void FolderOperationFlowImap::DidUpdateFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                                              const mail::FoldersResult& result) {
  if (error) LOG(ERROR) << "CreateFolder.imap error=" << error;
  // With an error some folders may still have been made, as parents come first. Those have to be
  // stored, or they would go on counting as only here.
  if (result.created.empty()) return Answer(request, error);
  const auto created = result.created.find(request->folder.mailbox_id);
  if (created != result.created.end()) request->folder.mailbox_id = created->second;
  StorePublishedFolders(account_.id, result, weak_.Bind([this, request, error](const shared::ErrorPtr& not_stored) {
    // The server's error goes first; a failure to store is told only if the server made
    // everything.
    Answer(request, error ? error : not_stored);
  }));
}

}  // namespace qx
