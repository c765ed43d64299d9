/*
 * Brings the stored folders of an account in line with those that its IMAP server lists. Control
 * alternates between tasks on QX_DB and server operations, and each callback starts the next step
 * or ends the flow through Finish. local_ and remote_ hold the two lists on the way, and
 * MergeMailboxes compares them anew whenever a step has changed one of them. Renames have to be
 * settled before the merge is stored, as a renamed folder would otherwise count as one removed and
 * one added, and its mails would go with the removed one.
 */
#include "engine/imap/sync_folders_flow_imap.h"

#include <algorithm>
#include <set>

#include "engine/folders/deleted_folder.h"
#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_manager.h"
#include "engine/rules/rule_folders.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/server_ids/mail_changes.h"
#include "engine/server_ids/vanished_mails.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncFoldersFlowIMAP";
// Folders that every account needs, and how they are named where the server has none.
struct NeededFolder {
  // MergedMailboxes::HasType is asked for this type to tell whether the folder is lacking.
  entity::MailboxType type;
  // Becomes the flags of the folder in remote_ once the server has made it, as no new list is
  // fetched then.
  uint32_t role;
  // In the modified UTF-7 of IMAP, since it goes to the server as it stands. It is also the key by
  // which DidCreateRemoteFolders finds the entry again.
  const char* path;
};
constexpr NeededFolder kNeededFolders[] = {{entity::kDrafts, mail::kFolderDrafts, "&g0l6P3ux-"},        // 草稿箱
                                           {entity::kSent, mail::kFolderSent, "&XfJT0ZAB-"},            // 已发送
                                           {entity::kDeletedItems, mail::kFolderTrash, "&XfJSIJZk-"}};  // 已删除

// A folder that is already stored gets only its type, its selectable state and its sync state. Its
// path and names are left alone here, because SettleChanges has renamed it before. A false return
// ends the transaction in Store.
bool StoreMailbox(storage::MailboxProvider* provider, const entity::Mailbox& mailbox) {
  if (!provider->HasMailbox(mailbox.Id)) return provider->InsertMailbox(mailbox);
  return provider->UpdateImapState(mailbox.Id, mailbox.Type, mailbox.Selectable) &&
         provider->UpdateSyncState(mailbox.Id, mailbox.SyncState);
}

// A folder that is only here is an ordinary one when the server has another in its role.
bool YieldRoles(storage::MailboxProvider* provider, const MergedMailboxes& merged) {
  // Read from the table and not from `merged`, so that the rows which the same transaction has
  // just written count too. That is why Store calls this last.
  entity::Mailboxes mailboxes;
  return provider->ReadMailboxes(&mailboxes) && std::ranges::all_of(mailboxes, [&](const entity::Mailbox& mailbox) {
           // Relies on the order of the enum: the types from kDrafts to kSpam are taken as the
           // roles.
           const bool has_role = mailbox.Type >= entity::kDrafts && mailbox.Type <= entity::kSpam;
           // Only a folder that passes all three tests is written. A kSent folder that is not on
           // the server becomes a kUserFolder if `merged` has a kSent, and keeps its role if not.
           return mailbox.SyncState != entity::kNotOnServer || !has_role || !merged.HasType(mailbox.Type) ||
                  provider->UpdateImapState(mailbox.Id, entity::kUserFolder, mailbox.Selectable);
         });
}

}  // namespace

// Also the point of return when DidGetRemoteFolders finds a folder operation under way, so both
// lists are then read again.
void SyncFoldersFlowIMAP::SyncInternal() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_id_] { return ReadLocal(id); },
      weak_.Bind([this](const std::optional<Local>& local) { GetRemoteFolders(local); }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

// Gives nothing unless both the folders and the begun changes could be read, as half of it would
// look like an account without changes. SettleChanges calls it too, already on QX_DB.
std::optional<SyncFoldersFlowIMAP::Local> SyncFoldersFlowIMAP::ReadLocal(int64_t account) {
  Local local;
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(account);
  const bool read =
      provider && provider->ReadMailboxes(&local.mailboxes) && provider->GetBegunFolderChanges(&local.begun);
  return read ? std::optional(local) : std::nullopt;
}

void SyncFoldersFlowIMAP::GetRemoteFolders(const std::optional<Local>& local) {
  if (!local) return Finish({}, shared::MakeDatabaseError(0, kName, "Folders cannot be read."));
  local_ = *local;
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return Finish({}, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(session, priority_);
  operation->SetCallback(
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<mail::IMAPFolder>& folders) {
        DidGetRemoteFolders(error, folders);
      }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SyncFoldersFlowIMAP::DidGetRemoteFolders(const shared::ErrorPtr& error,
                                              const std::vector<mail::IMAPFolder>& folders) {
  if (error) return Finish({}, error);
  // Asked only now that the list has arrived, since a change may have begun while the server was
  // answering. The whole pass starts over, because local_ may be as outdated as the list. This
  // repeats every 500 ms until no change is running.
  if (FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>()->IsChanging(account_id_)) {
    // The list may have a folder under another name than the store has in a moment.
    shared::PostDelayedTask(shared::QX_MAIN, weak_.Bind([this] { SyncInternal(); }), 500);
    return;
  }
  remote_ = folders;
  AskForStatuses(MergeMailboxes({account_id_, entity::kImap}, remote_, local_.mailboxes));
}

// Begins the search for folders that another client has renamed. removed_ holds the stored folders
// that still need an explanation, and it shrinks as DidAskForStatuses and DidLookInto find their
// new paths. `merged` travels along in the callbacks, as it is no member.
void SyncFoldersFlowIMAP::AskForStatuses(const MergedMailboxes& merged) {
  removed_ = merged.removed;
  // Without a stored UIDVALIDITY there is nothing to compare, so these are not looked for under
  // another name. They stay in merged.removed.
  std::erase_if(removed_, [](const entity::Mailbox& mailbox) { return mailbox.UidValid == 0; });
  renamed_.clear();
  unknown_.clear();
  std::vector<std::string> added;
  for (const entity::Mailbox& mailbox : merged.added) {
    // IMAP gives no status for a folder that cannot be selected.
    if (mailbox.Selectable) added.push_back(mailbox.Id);
  }
  // A rename shows as one folder missing and another one new. If either is lacking, the server
  // need not be asked.
  if (removed_.empty() || added.empty()) return DoSettleChanges();
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return Finish({}, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPStatusOperation>(session, priority_);
  operation->SetFolders(added);
  operation->SetCallback(weak_.Bind(
      [this, merged, added](const shared::ErrorPtr& error, std::map<std::string, entity::FolderStatus> statuses) {
        if (error) return Finish({}, error);
        // DidAskForStatuses takes every folder with a status for a new one, so a status that was
        // not asked for must not get through.
        std::erase_if(statuses, [&](const auto& status) { return std::ranges::count(added, status.first) == 0; });
        DidAskForStatuses(merged, statuses);
      }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// Sorts out what UIDVALIDITY can explain. Folders that FindRenamed matches leave removed_ together
// with those below them, and new folders that remain unexplained go to unknown_, to be recognized
// by their messages.
void SyncFoldersFlowIMAP::DidAskForStatuses(const MergedMailboxes& merged,
                                            const std::map<std::string, entity::FolderStatus>& statuses) {
  renamed_ = FindRenamed(merged, remote_, statuses);
  const auto is_at = [](const std::string& path, const std::string& top, char delimiter) {
    // With '/' as the delimiter, "A/x" is at "A" but "AB" is not, which a bare prefix test would
    // confuse.
    return path == top || path.starts_with(top + delimiter);  // those below it go with it
  };
  std::erase_if(removed_, [&](const entity::Mailbox& mailbox) {
    return std::ranges::any_of(renamed_,
                               [&](const auto& each) { return is_at(mailbox.Id, each.first, each.second.delimiter); });
  });
  for (const mail::IMAPFolder& folder : remote_) {
    const auto status = statuses.find(folder.path);
    const bool is_known = std::ranges::any_of(
        renamed_, [&](const auto& each) { return is_at(folder.path, each.second.path, each.second.delimiter); });
    // An empty folder has no messages by which it could be recognized, so it is left as a new one.
    if (status != statuses.end() && status->second.messages > 0 && !is_known) {
      unknown_.emplace_back(folder, status->second);
    }
  }
  LookIntoNext(merged);
}

// A few of its newest messages tell, and cost little.
void SyncFoldersFlowIMAP::LookIntoNext(const MergedMailboxes& merged) {
  // Handles one folder per call. DidLookInto calls it again until unknown_ is used up or removed_
  // has nothing left to find, and then the flow goes on to DoSettleChanges.
  constexpr uint32_t kMost = 30;
  if (removed_.empty() || unknown_.empty()) return DoSettleChanges();
  // A copy, not a reference, because pop_back destroys the element.
  const auto [folder, status] = unknown_.back();
  unknown_.pop_back();
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return Finish({}, MakeNoAccountError(kName));
  // A uid_next of 131 gives 101, one of 12 gives 1. Without the test the subtraction would wrap
  // for small values. UIDs have gaps where messages were deleted, so fewer messages than kMost may
  // come back.
  const uint32_t first = status.uid_next > kMost ? status.uid_next - kMost : 1;
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(session, priority_);
  operation->SetFolder(folder.path, status.uid_validity);
  operation->SetIndexes(shared::IndexSet::CreateWithRange({first, kMost}));
  operation->SetKind(mail::kFetchIdentity);
  operation->SetCallback(weak_.Bind([this, merged, folder, count = status.messages](
                                        const shared::ErrorPtr& error, const mail::MessagesResult& messages) {
    DidLookInto(merged, folder, count, error, messages);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SyncFoldersFlowIMAP::DidLookInto(const MergedMailboxes& merged, const mail::IMAPFolder& folder, uint64_t count,
                                      const shared::ErrorPtr& error, const mail::MessagesResult& messages) {
  // Only a lost connection ends the flow. After another error the search goes on, and if no
  // messages came, FindFormerFolder names no folder.
  if (mail::CodeOf(error) == mail::ErrorCode::Connection) return Finish({}, error);
  // Narrowed down in a copy, since a folder that cannot have become this one may still have become
  // the next.
  entity::Mailboxes candidates = removed_;
  std::erase_if(candidates,
                [&](const entity::Mailbox& mailbox) { return !MayBeRenamed(merged, mailbox, folder.path); });
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_id_, candidates, messages, count] { return FindFormerFolder(id, candidates, messages, count); },
      weak_.Bind([this, merged, folder](const std::string& former) {
        if (!former.empty()) renamed_.emplace_back(former, folder);
        // A former folder is given away once, so no second new folder can claim the same mails.
        std::erase_if(removed_, [&](const entity::Mailbox& mailbox) { return mailbox.Id == former; });
        LookIntoNext(merged);
      }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

// Looks up each message among the live mails of the account and counts in which folders it is
// known. The first folder in `removed` that passes both tests is the answer.
std::string SyncFoldersFlowIMAP::FindFormerFolder(int64_t account, const entity::Mailboxes& removed,
                                                  const mail::MessagesResult& messages, uint64_t count) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  std::map<std::string, size_t> known;  // by folder
  for (const auto& message : messages.messages) {
    entity::MailMetas mails;
    if (!provider || !provider->FindSameMessages(*message->ToMail({}, {})->meta, storage::RowScope::kLive, &mails)) {
      continue;
    }
    // A set, so that two copies of a message in one folder count once. Otherwise duplicates could
    // make up a majority.
    std::set<std::string> folders;
    for (const entity::MailMetaPtr& mail : mails) folders.insert(mail->Mailbox);
    for (const std::string& folder : folders) ++known[folder];
  }
  const auto former = std::ranges::find_if(removed, [&](const entity::Mailbox& mailbox) {
    // Of 30 messages, 16 must be known in the folder, 15 are not enough. With a `count` of 200,
    // the folder may have at most 399 mails here. Without a provider nothing has been counted, so
    // the first test fails and the provider is not used.
    return 2 * known[mailbox.Id] > messages.messages.size() &&
           2 * static_cast<int64_t>(count) > provider->CountMails(mailbox.Id);
  });
  return former == removed.end() ? "" : former->Id;
}

void SyncFoldersFlowIMAP::DoSettleChanges() {
  // The usual case, in which nothing was begun or renamed, saves the task on QX_DB.
  if (local_.begun.empty() && renamed_.empty() && FindOtherPaths(remote_, local_.mailboxes).empty()) {
    return CreateMissingFolders();
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_id_, remote = remote_, renamed = renamed_] { return SettleChanges(id, remote, renamed); },
      weak_.Bind([this](const Settled& settled) { DidSettleChanges(settled); }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

// What the server has done is done here, too. What it has not done was not done at all.
SyncFoldersFlowIMAP::Settled SyncFoldersFlowIMAP::SettleChanges(int64_t account,
                                                                const std::vector<mail::IMAPFolder>& remote,
                                                                const Renames& renamed_elsewhere) {
  // A return before the end leaves settled.mailboxes empty, which DidSettleChanges reports as an
  // error. What was stored until then is in the other fields and still gets published.
  Settled settled;
  // Read afresh, as local_ dates from before the server was asked.
  const std::optional<Local> local = ReadLocal(account);
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!local || !storage) return settled;
  const auto has = [&](const std::string& path) {
    return std::ranges::find(remote, path, &mail::IMAPFolder::path) != remote.end();
  };
  for (const storage::BegunFolderChange& change : local->begun) {
    const bool is_gone = !has(change.mailbox);
    // A begun change without a target is a deletion. If the folder is gone from the server, the
    // deletion is completed here. If the server still has it, only the note of the change is ended
    // below.
    if (is_gone && change.target.empty()) {
      const auto deleted = DeleteFolderHere(account, change.mailbox);
      if (!deleted) return settled;
      std::ranges::copy(deleted->removed, std::back_inserter(settled.changes.removed));
      std::ranges::copy(deleted->restored, std::back_inserter(settled.restored));
      continue;
    }
    storage::AccountStorage::RenamedMailboxes renamed;
    const char delimiter = change.delimiter.empty() ? 0 : change.delimiter[0];
    // Serves to split the target path into its parent and its display name.
    const mail::IMAPFolder target{.path = change.target, .delimiter = delimiter};
    const entity::Mailbox mailbox{
        .Id = target.path, .Parent = target.GetParentPath(), .DisplayName = target.GetDisplayName()};
    // The rename and the end of the change are stored together. If only the rename were kept, the
    // next sync would find a change that is still open for a path that no longer exists here.
    const bool stored = storage->ExecuteInTransaction([&] {
      // Both signs are needed: the old path is gone and the new one is there. In other cases the
      // folder keeps its path here.
      const bool is_renamed = is_gone && has(change.target);
      return (!is_renamed || storage->RenameMailbox(change.mailbox, mailbox, delimiter, &renamed)) &&
             storage->mailbox_provider()->EndFolderChange(change.mailbox);
    });
    if (!stored) return settled;
    settled.renamed.insert(settled.renamed.end(), renamed.begin(), renamed.end());
  }
  Renames others = FindOtherPaths(remote, local->mailboxes);
  others.insert(others.end(), renamed_elsewhere.begin(), renamed_elsewhere.end());
  std::ranges::sort(others, {}, &Renames::value_type::first);  // a folder comes before those below it
  for (const auto& [id, folder] : others) {
    // When "A" has become "B", the loop below has turned the entry "A/x" into "B/x", which may
    // already be the path on the server.
    if (id == folder.path) continue;  // with the one above it
    storage::AccountStorage::RenamedMailboxes renamed;
    const entity::Mailbox mailbox{
        .Id = folder.path, .Parent = folder.GetParentPath(), .DisplayName = folder.GetDisplayName()};
    // If the server still lists folders below the old path, they have not moved with this one.
    // RenameMailbox then gets 0 in place of the delimiter.
    const bool has_left_some = std::ranges::any_of(
        remote, [&](const mail::IMAPFolder& each) { return each.path.starts_with(id + folder.delimiter); });
    if (!storage->RenameMailbox(id, mailbox, has_left_some ? 0 : folder.delimiter, &renamed)) return settled;
    // Later entries must name the folders as they are stored now. If "A" went to "B" and "A/x" is
    // "B/y" on the server, that entry now starts from "B/x" and is renamed once more in its turn.
    for (const auto& [before, now] : renamed) {
      for (auto& other : others) {
        // `id` refers to an element of `others`, so the current entry is recognized by its address
        // and left as it is.
        if (other.first == before && &other.first != &id) other.first = now.Id;
      }
    }
    settled.renamed.insert(settled.renamed.end(), renamed.begin(), renamed.end());
  }
  entity::Mailboxes mailboxes;
  if (storage->mailbox_provider()->ReadMailboxes(&mailboxes)) settled.mailboxes = std::move(mailboxes);
  return settled;
}

void SyncFoldersFlowIMAP::DidSettleChanges(const Settled& settled) {
  // Published before the check for an error, since these changes are in the database even if a
  // later one failed.
  if (!settled.renamed.empty()) PublishRenamedMailboxes(account_id_, settled.renamed);
  if (!settled.changes.removed.empty()) PublishMailChanges(account_id_, settled.changes);
  PublishRestoredMails(account_id_, settled.restored);
  if (!settled.mailboxes) return Finish({}, shared::MakeDatabaseError(0, kName, "Folders cannot be stored."));
  // Leaves `begun` empty, as those changes are settled. With the new paths in local_, the next
  // merge matches the renamed folders.
  local_ = {.mailboxes = *settled.mailboxes};
  CreateMissingFolders();
}

void SyncFoldersFlowIMAP::CreateMissingFolders() {
  // Merged again, because the result that started the search for renames may be outdated by now.
  const MergedMailboxes merged = MergeMailboxes({account_id_, entity::kImap}, remote_, local_.mailboxes);
  std::vector<std::string> missing;
  for (const NeededFolder& needed : kNeededFolders) {
    if (!merged.HasType(needed.type)) missing.push_back(needed.path);
  }
  if (missing.empty()) return MergeRemoteMailboxes();
  CreateRemoteFolders(missing);
}

void SyncFoldersFlowIMAP::CreateRemoteFolders(const std::vector<std::string>& paths) {
  const mail::SessionInfoPtr session = CreateReceivingSessionInfo(account_id_);
  if (!session) return Finish({}, MakeNoAccountError(kName));
  auto operation = std::make_shared<mail::IMAPFolderOperation>(session, priority_);
  operation->SetOperationKind(mail::FolderKind::Create);
  operation->SetFolders(paths);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::FoldersResult& result) {
    DidCreateRemoteFolders(error, result);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

// A server that lets nobody make folders has mails all the same.
void SyncFoldersFlowIMAP::DidCreateRemoteFolders(const shared::ErrorPtr& error, const mail::FoldersResult& result) {
  const mail::ErrorCode code = mail::CodeOf(error);
  // With these two codes the flow goes on without the folders that were not made. Any other error
  // ends it before anything is merged.
  if (error && code != mail::ErrorCode::Create && code != mail::ErrorCode::SystemBusy) return Finish({}, error);
  if (error) LOG(WARNING) << "Account " << account_id_ << " does not get the folders that its server lacks: " << error;
  // Runs after a tolerated error too, so folders that were made before it are not lost. The role
  // is looked up by the path that was asked for, while remote_ gets the one that the server
  // reports.
  for (const auto& [wanted, path] : result.created) {
    const auto* const needed = std::ranges::find(kNeededFolders, wanted, &NeededFolder::path);
    remote_.push_back({.path = path, .delimiter = result.delimiter ? result.delimiter : '/', .flags = needed->role});
  }
  MergeRemoteMailboxes();
}

// Merges for the last time, now that remote_ also has the folders just made.
void SyncFoldersFlowIMAP::MergeRemoteMailboxes() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  // Without a configuration the mails of vanished folders are not kept.
  const bool keep_mails = config && config->MailBackupType != 0;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_id_, merged = MergeMailboxes({account_id_, entity::kImap}, remote_, local_.mailboxes), keep_mails] {
        return Store(id, merged, keep_mails);
      },
      weak_.Bind([this](const Stored& stored) { DidMergeRemoteMailboxes(stored); }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

SyncFoldersFlowIMAP::Stored SyncFoldersFlowIMAP::Store(int64_t account, const MergedMailboxes& merged,
                                                       bool keep_mails) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return {.error = MakeNoAccountError(kName)};
  storage::MailboxProvider* const provider = storage->mailbox_provider();
  const auto store = [&](const entity::Mailbox& mailbox) { return StoreMailbox(provider, mailbox); };
  std::vector<int64_t> removed_mails;
  const auto remove = [&](const entity::Mailbox& mailbox) {
    // Drafts have to be rescued before their folder is removed, and only where `merged` has
    // another folder for them. If that fails, the false return stops the whole transaction and the
    // old folder stays.
    if (mailbox.Type == entity::kDrafts && merged.HasType(entity::kDrafts) && !RescueDrafts(storage, mailbox))
      return false;
    return RemoveVanishedFolder(storage, mailbox, keep_mails, &removed_mails);
  };
  const bool stored = storage->ExecuteInTransaction([&] {
    // Each all_of stops at the first failure, and the steps after it do not run.
    return std::ranges::all_of(merged.removed, remove) && std::ranges::all_of(merged.changed, store) &&
           std::ranges::all_of(merged.added, store) && YieldRoles(provider, merged);
  });
  Stored result;
  if (stored) {
    // Handed on only after success, because otherwise the mails are still stored and must not be
    // announced as removed.
    result.changes.removed = std::move(removed_mails);
    // These two come after the transaction, when the folders for drafts and sent mails are in the
    // table. They add to the same changes, so one call publishes everything.
    storage::FileKeptDrafts(storage, &result.changes);
    storage::FileSentMails(storage, &result.changes);
    for (const entity::Mailbox& mailbox : merged.on_server) {
      Closed closed{.mailbox = mailbox};
      // Looks for folders that the server still lists but no longer lets anyone select. Mails
      // stored under them cannot be reached there any more, so they are collected for
      // RemoveMissingMails. A folder whose UIDs cannot be read is passed over.
      if (mailbox.Selectable || !storage->mailmeta_provider()->GetUidMap(mailbox.Id, false, &closed.mails)) continue;
      if (!closed.mails.empty()) result.closed.push_back(std::move(closed));
    }
  } else {
    result.error = storage->GetLastError();
    // A step can fail without leaving an error in the storage. One is made up then, so that the
    // failure does not pass for success in Finish.
    if (!result.error) result.error = shared::MakeDatabaseError(0, kName, "Folders cannot be stored.");
  }
  // Also read after a failure, so that the caller gets what the table really has.
  provider->ReadMailboxes(&result.mailboxes);
  return result;
}

void SyncFoldersFlowIMAP::DidMergeRemoteMailboxes(const Stored& stored) {
  // An empty list means that the folders could not be read, so it must not replace the cached
  // ones. The cache comes first, so that whoever hears of the mail changes finds the new folders
  // in it.
  if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account_id_, stored.mailboxes);
  if (!stored.changes.removed.empty() || !stored.changes.saved.empty()) PublishMailChanges(account_id_, stored.changes);
  // The empty callback means that the flow does not use the outcome and finishes regardless of it.
  for (const Closed& closed : stored.closed) RemoveMissingMails(closed.mailbox, closed.mails, [](const auto&) {});
  if (!stored.changes.saved.empty()) SentAutoSaveManager::GetInstance()->Resume(account_id_);
  CheckRulesMailbox(account_id_);
  // After a failure the folders are passed along with the error.
  Finish(stored.mailboxes, stored.error);
}

}  // namespace qx
