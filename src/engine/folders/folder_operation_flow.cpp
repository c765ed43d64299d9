#include "engine/folders/folder_operation_flow.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "engine/folders/mailbox_util.h"
#include "engine/rules/rule_folders.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/uplink_service.h"
#include "entity/account_traits.h"
#include "entity/remind_state.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "protocol/base/error_code.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

using notify::FolderNotification;

shared::ErrorPtr MakeStorageError(const std::string& description) {
  return shared::MakeDatabaseError(1, "Database", description);
}

// Folders of the user are numbered from 1000.
std::string FindFreeNumber(const entity::Mailboxes& mailboxes) {
  int64_t highest = 999;
  for (const entity::Mailbox& mailbox : mailboxes) {
    const char* const end = mailbox.Id.data() + mailbox.Id.size();
    int64_t number = 0;
    if (std::from_chars(mailbox.Id.data(), end, number).ptr == end) highest = std::max(highest, number);
  }
  return std::to_string(highest + 1);
}

// QX_DB. A record without id: it failed.
entity::Mailbox InsertMailbox(const entity::AccountKey& account, const FolderOperationInfo& folder) {
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(account.id);
  entity::Mailboxes mailboxes;
  if (!provider || !provider->ReadMailboxes(&mailboxes)) return {};
  const entity::Mailbox mailbox{
      .account_id = account.id,
      .account_kind = account.kind,
      .Id = folder.mailbox_id.empty() ? FindFreeNumber(mailboxes) : folder.mailbox_id,
      .Parent = folder.parent_id,
      .DisplayName = folder.display_name,
      .Type = entity::kUserFolder,
      .SyncState = entity::TraitsOf(account.kind).keeps_folders ? entity::kOnServer : entity::kMadeHere,
      .Remind = entity::kRemindOff,
      .UIFlags = 3,
  };
  const auto known = std::ranges::find(mailboxes, mailbox.Id, &entity::Mailbox::Id);
  if (known != mailboxes.end()) return *known;  // a listing of the server's folders brought it
  return provider->InsertMailbox(mailbox) ? mailbox : entity::Mailbox();
}

bool HasMovesOutOf(int64_t account, const std::string& mailbox) {
  storage::SyncCache::Changes changes;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->GetAll(&changes);
  return std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && change.Mailbox == mailbox;
  });
}

// DeleteUnwantedFolders goes on with it, at the next start or look.
bool GoesOnLater(int64_t account, const FolderOperationInfo& deleted, bool is_user_told,
                 const shared::ErrorPtr& error) {
  if (!error) return false;
  if (mail::CodeOf(error) == mail::ErrorCode::Cancelled) return true;  // the client ends
  if (is_user_told) return false;                                      // he decides
  using enum mail::Meaning;
  const mail::Meaning meaning = mail::MeaningOf(error);
  return meaning == kNoConnection || meaning == kLater || meaning == kLoginRefused ||
         HasMovesOutOf(account, deleted.mailbox_id);
}

void NoteUnwanted(int64_t account, const std::string& mailbox, bool unwanted) {
  shared::PostTaskToDb([=] {
    if (auto* const provider = storage::GetMailboxProvider(account)) provider->SetUnwanted(mailbox, unwanted);
  });
}

}  // namespace

FolderOperationFlow::RequestPtr FolderOperationFlow::AddRequest(const FolderOperationInfo& reference,
                                                                const FolderOperationInfo& folder,
                                                                FolderOperationCallback callback) {
  return *requests_.insert(std::make_shared<Request>(reference, folder, std::move(callback))).first;
}

void FolderOperationFlow::Answer(const RequestPtr& request, const shared::ErrorPtr& error) {
  const RequestPtr answered = request;
  answered->uplink_hold.reset();
  if (answered->deletes && !GoesOnLater(account_.id, answered->folder, !answered->only_when_empty, error)) {
    NoteUnwanted(account_.id, answered->reference.mailbox_id, false);
  }
  if (requests_.erase(answered) && answered->callback) answered->callback(answered->folder, error);
}

bool FolderOperationFlow::IsChanging() const {
  return std::ranges::any_of(requests_, [](const RequestPtr& request) { return !request->waits; });
}

bool FolderOperationFlow::IsDeleting(const std::string& mailbox) const {
  return std::ranges::any_of(requests_, [&](const RequestPtr& request) {
    return request->deletes && cache::GetPresentMailboxId(account_.id, request->folder.mailbox_id) == mailbox;
  });
}

void FolderOperationFlow::Abort(const shared::ErrorPtr& error) {
  weak_.Invalidate();
  for (const RequestPtr& request : std::exchange(requests_, {})) {
    if (request->callback) request->callback(request->folder, error);
  }
}

void FolderOperationFlow::Create(const FolderOperationInfo& reference, const FolderOperationInfo& created,
                                 FolderOperationCallback callback) {
  DoCreate(AddRequest(reference, created, std::move(callback)));
}

void FolderOperationFlow::Rename(const FolderOperationInfo& info, FolderOperationCallback callback) {
  DoRename(AddRequest(info, info, std::move(callback)));
}

void FolderOperationFlow::Delete(const FolderOperationInfo& info, bool only_when_empty,
                                 FolderOperationCallback callback) {
  const RequestPtr request = AddRequest(info, info, std::move(callback));
  request->deletes = true;
  request->only_when_empty = only_when_empty;
  NoteUnwanted(account_.id, info.mailbox_id, true);
  DoDelete(request);
}

void FolderOperationFlow::Update(const FolderOperationInfo& info, FolderOperationCallback callback) {
  DoUpdate(AddRequest(info, info, std::move(callback)));
}

void FolderOperationFlow::DidAfterCreateSuccess(const RequestPtr& request) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_.key(), folder = request->folder] { return InsertMailbox(account, folder); },
      weak_.Bind([this, request](const entity::Mailbox& mailbox) { DidInsertMailbox(request, mailbox); }));
  if (!posted) DidInsertMailbox(request, {});
}

void FolderOperationFlow::DidInsertMailbox(const RequestPtr& request, const entity::Mailbox& mailbox) {
  if (mailbox.Id.empty()) return Answer(request, MakeStorageError("InsertMailbox error"));
  request->folder.mailbox_id = mailbox.Id;
  if (cache::MailboxCache* const cache = cache::GetMailboxCache(account_.id)) cache->AddMailboxes({mailbox});
  FolderNotification::GetList()->Notify(&FolderNotification::Observer::OnFolderCreated, account_, request->reference,
                                        request->folder);
  CheckRulesMailbox(account_.id);
  Answer(request, nullptr);
}

void FolderOperationFlow::TakeNewName(const RequestPtr& request) {
  storage::MailboxUtil::SetDisplayName(
      account_.id, request->folder.mailbox_id, request->folder.display_name,
      weak_.Bind([this, request, rules = RulesMailboxUpdate(account_.id)](bool stored) {
        if (stored) rules.Commit();
        DidStoreName(request, stored);
      }));
}

void FolderOperationFlow::DidStoreName(const RequestPtr& request, bool stored) {
  if (!stored) return Answer(request, shared::MakeDatabaseError(1, "Database", "UpdateDisplayName error"));
  FolderNotification::GetList()->Notify(&FolderNotification::Observer::OnFolderUpdated, account_, request->reference,
                                        request->folder);
  Answer(request, nullptr);
}

void FolderOperationFlow::RunWhenEmpty(const RequestPtr& request, std::function<void()> next) {
  if (!request->only_when_empty) return next();
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_.id, mailbox = request->folder.mailbox_id] {
        std::vector<int64_t> mails;
        storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
        return provider && provider->GetMailIdsOfMailbox(mailbox, &mails) && mails.empty();
      },
      weak_.Bind([this, request, next = std::move(next)](bool is_empty) {
        is_empty ? next() : Answer(request, shared::MakeLogicError(0, "Folder", "There are mails in it."));
      }));
  if (!posted) Answer(request, MakeStorageError("The folder cannot be read"));
}

void FolderOperationFlow::RunWhenLeft(const RequestPtr& request, int priority, std::function<void()> next) {
  const entity::Mailbox mailbox{.account_id = account_.id, .Id = request->folder.mailbox_id};
  const auto did_replay = weak_.Bind([=, this] {
    if (!HasMovesOutOf(account_.id, mailbox.Id)) return next();
    // The pass may have run already, and failed before it came to them.
    if (!std::exchange(request->is_behind_queue, true)) return RunWhenLeft(request, priority, next);
    Answer(request, shared::MakeLogicError(0, "Folder", "Mails that were moved away are still there."));
  });
  const std::function<void()> replay =
      weak_.Bind([=, this] { StartSyncUplinkLoop(account_.id, priority, did_replay); });
  // Only what is written reaches the server.
  const auto write = [replay] {
    shared::PostTaskAndReply(
        shared::QX_DB, [] {}, replay);
  };
  ChangesInParts::GetInstance()->RunBehind(weak_.Bind(write), mailbox);
}

void FolderOperationFlow::DeleteOnlyHere(const RequestPtr& request) {
  const auto delete_it = [this, request] {
    RunWhenEmpty(request, [this, request] { DidAfterDeleteSuccess(request); });
  };
  ChangesInParts::GetInstance()->RunBehind(weak_.Bind(delete_it),
                                           {.account_id = account_.id, .Id = request->folder.mailbox_id});
}

bool FolderOperationFlow::TakeWhatIsDone(const RequestPtr& request) {
  FolderOperationInfo& folder = request->folder;
  const entity::Mailbox now = cache::GetMailboxById(account_.id, folder.mailbox_id);
  if (request->deletes) {
    if (!now.Id.empty() && now.SyncState == entity::kOnServer) return false;
    RunWhenEmpty(request, [this, request] { DidAfterDeleteSuccess(request); });
  } else if (!folder.mailbox_id.empty()) {
    if (now.DisplayName != folder.display_name) return false;
    TakeNewName(request);
  } else {
    const entity::Mailboxes siblings = cache::FindMailboxesByName(account_.id, folder.parent_id);
    const auto made = std::ranges::find_if(siblings, [&](const entity::Mailbox& mailbox) {
      return mailbox.DisplayName == folder.display_name && mailbox.SyncState == entity::kOnServer;
    });
    if (made == siblings.end()) return false;
    folder.mailbox_id = made->Id;
    DidAfterCreateSuccess(request);
  }
  return true;
}

// What the user has begun to take out of it meanwhile is kept, too.
void FolderOperationFlow::DidAfterDeleteSuccess(const RequestPtr& request) {
  ChangesInParts::GetInstance()->RunBehind(weak_.Bind([this, request] { DoDeleteMailbox(request); }),
                                           {.account_id = account_.id, .Id = request->folder.mailbox_id});
}

void FolderOperationFlow::DoDeleteMailbox(const RequestPtr& request) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_.id, mailbox = request->folder.mailbox_id] { return DeleteFolderHere(id, mailbox); },
      weak_.Bind([this, request](const std::optional<DeletedFolder>& deleted) { DidDeleteMailbox(request, deleted); }));
  if (!posted) DidDeleteMailbox(request, std::nullopt);
}

void FolderOperationFlow::DidDeleteMailbox(const RequestPtr& request, const std::optional<DeletedFolder>& deleted) {
  if (!deleted) return Answer(request, MakeStorageError("DeleteMailbox error"));
  const std::string& mailbox = request->folder.mailbox_id;
  PublishMailChanges(account_.id, {.removed = deleted->removed});
  PublishRestoredMails(account_.id, deleted->restored);
  cache::MailboxCache* const cache = cache::GetMailboxCache(account_.id);
  if (cache && cache->RemoveMailbox(mailbox)) {
    FolderNotification::GetList()->Notify(&FolderNotification::Observer::OnMailboxesChanged, account_.id,
                                          std::vector<std::string>(), std::vector{mailbox});
  }
  CheckRulesMailbox(account_.id);
  Answer(request, nullptr);
}

}  // namespace qx
