/*
 * Brings the stored folders of an account in line with those on the server. The answer to a
 * FolderSync holds either changes or a full list, and DidSyncFolder decides whether to use it, ask
 * again or give up. Store then applies it on QX_DB, in one transaction with the new sync key, and
 * DidUpdateOnDB takes the result to the caches and to those who listen. The cached key changes
 * only after that transaction has succeeded, so it does not run ahead of the stored folders.
 */
#include "engine/exchange/sync_folders_flow_active_sync.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/exchange/account_turns.h"
#include "engine/exchange/collection_sync.h"
#include "engine/exchange/exchange_account.h"
#include "engine/exchange/renumbered_folders.h"
#include "engine/folders/deleted_folder.h"
#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/rules/rule_folders.h"
#include "engine/server_ids/mail_changes.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sent_mail.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncFoldersFlowActiveSync";
constexpr int kKeyMismatch = 9, kInboxType = 2;

// What the user has chosen for a folder, and the key of its mails, stay.
bool StoreFolder(storage::MailboxProvider* provider, const entity::Mailbox& folder, entity::Mailboxes* renamed) {
  entity::Mailbox known;
  // A folder that is new here is inserted as it came. For a known one only the path and the sync
  // state are written, and only where they differ.
  if (!provider->GetMailbox(folder.Id, &known)) return provider->InsertMailbox(folder);
  const bool is_same = known.DisplayName == folder.DisplayName && known.Parent == folder.Parent;
  // Noted for ListAnew, which runs after the transaction.
  if (!is_same) renamed->push_back(folder);
  return (is_same || provider->UpdateMailboxPath(folder.Id, folder.Id, folder.Parent, folder.DisplayName)) &&
         (known.SyncState == entity::kOnServer || provider->UpdateSyncState(folder.Id, entity::kOnServer));
}

// While a folder gets its name some servers leave mails out of what they tell of it, and never tell of these again.
void ListAnew(const entity::Mailbox& mailbox) {
  // The inner callback does nothing with turn but hold it, so the turn lives as long as
  // ForgetFolder keeps the callback.
  const auto forget = [mailbox](const AccountTurns::Turn& turn) { ForgetFolder(mailbox, [turn](bool) {}); };
  AccountTurns::GetInstance()->Wait(mailbox.account_id, {mailbox.Id}, true, forget);
}

// With a folder go those below it, unless they have another place now.
entity::Mailboxes SelectGone(entity::Mailboxes known, const entity::Mailboxes& present,
                             std::vector<std::string> deleted, bool is_full) {
  std::set<std::string> listed;
  for (const entity::Mailbox& mailbox : present) listed.insert(mailbox.Id);
  // Folders that are only here, or have no proper type, are never taken for gone. A folder that
  // has moved is in present and drops out too, and so what lies below it stays.
  std::erase_if(known, [&](const entity::Mailbox& mailbox) {
    const bool is_of_server = mailbox.SyncState == entity::kOnServer && mailbox.Type > entity::kUnclassified;
    return !is_of_server || listed.contains(mailbox.Id);
  });
  // In a full list absence is enough; otherwise a folder goes only if it is named as deleted or
  // lies below one that goes.
  if (is_full) return known;
  const std::set<std::string> named(deleted.begin(), deleted.end());
  std::multimap<std::string, entity::Mailbox> going_with;  // itself, or its parent
  for (const entity::Mailbox& mailbox : known) {
    // Say A is named, B lies in A and C in B. A and B are filed under A, and C under B. The loop
    // takes A and B with the first id, and C when it comes to B.
    going_with.emplace(named.contains(mailbox.Id) ? mailbox.Id : mailbox.Parent, mailbox);
  }
  entity::Mailboxes gone;
  while (!deleted.empty()) {
    const auto [begin, end] = going_with.equal_range(deleted.back());
    deleted.pop_back();
    for (auto each = begin; each != end; ++each) {
      gone.push_back(each->second);
      deleted.push_back(each->second.Id);
    }
    // A named folder puts its own id back on the list. Without its entries the second look finds
    // nothing, and the loop ends.
    going_with.erase(begin, end);
  }
  return gone;
}

}  // namespace

void SyncFoldersFlowActiveSync::SyncInternal() {
  GetExchangeServer(account_id_) ? DoSyncFolder() : Finish({}, MakeNoAccountError(kName));
}

void SyncFoldersFlowActiveSync::DoSyncFolder() {
  command_.Run(account_id_, as::FolderSyncRequestSerializer(),
               weak_.Bind([this](const std::shared_ptr<as::FolderSyncResponse>& answer, const shared::ErrorPtr& error) {
                 DidSyncFolder(answer, error);
               }));
}

void SyncFoldersFlowActiveSync::DidSyncFolder(const std::shared_ptr<as::FolderSyncResponse>& answer,
                                              const shared::ErrorPtr& error) {
  const bool is_full = command_.lists_all();
  // A lost answer to a request for changes is asked for again; for a full list the error goes to
  // the caller.
  if (error && mail::IsAnswerLost(*error) && !is_full) return DoSyncFolder();
  if (error) return Finish({}, error);
  // An inbox is never deleted: the server cannot read its mails just now, or has given all folders other ids.
  const entity::Mailbox inbox = cache::GetMailboxByType(account_id_, entity::kInbox);
  const bool is_inbox_gone = std::ranges::count(answer->deleted, inbox.Id) > 0;
  // On a full list this is passed over, so a key mismatch there reaches the status check below and
  // ends the flow instead of starting over again.
  if (!is_full && (answer->status == kKeyMismatch || is_inbox_gone)) {
    LOG(INFO) << "Exchange full sync happen.";
    command_.StartOver();
    return DoSyncFolder();
  }
  if (answer->status != 1) return Finish({}, as::CreateStatusError(as::StatusOf::kFolderCreate, answer->status));
  // A server that cannot read its mails just now may list none of their folders. They and their mails stay here.
  const bool had_inbox = inbox.SyncState == entity::kOnServer;
  // An account that has had no inbox from the server yet is let through. For the others the flow
  // ends before Store, where a full list removes whatever it does not name.
  if (is_full && had_inbox && std::ranges::count(answer->added, kInboxType, &as::FolderSyncItem::folder_type) == 0) {
    return Finish({}, shared::MakeNetError(0, "Net", "Exchange.The list of folders has no inbox"));
  }
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  const bool keep_mails = config && config->MailBackupType != 0;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_id_, answer, is_full, keep_mails] { return Store(id, *answer, is_full, keep_mails); },
      weak_.Bind([this, answer](const Stored& stored) { DidUpdateOnDB(answer->sync_key, stored); }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

SyncFoldersFlowActiveSync::Stored SyncFoldersFlowActiveSync::Store(int64_t account,
                                                                   const as::FolderSyncResponse& answer, bool is_full,
                                                                   bool keep_mails) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return stored;
  storage::MailboxProvider* const provider = storage->mailbox_provider();
  entity::Mailboxes present = as::FolderSyncItemsToMailboxes(answer.added);
  // Added and updated folders are treated alike from here on: StoreFolder decides by what is
  // stored, not by what the server calls them.
  std::ranges::move(as::FolderSyncItemsToMailboxes(answer.updated), std::back_inserter(present));
  for (entity::Mailbox& mailbox : present) mailbox.account_id = account;
  const bool has_drafts = std::ranges::count(present, entity::kDrafts, &entity::Mailbox::Type) > 0;
  const auto remove = [&](const entity::Mailbox& mailbox) {
    const bool has_other_drafts = mailbox.Type == entity::kDrafts && has_drafts;
    // When the server lists a drafts folder, the drafts in a vanishing one are rescued before the
    // removal. If that fails the folder is not removed and the transaction function returns false.
    return (!has_other_drafts || RescueDrafts(storage, mailbox)) &&
           RemoveVanishedFolder(storage, mailbox, keep_mails, &stored.changes.removed);
  };
  stored.done = storage->ExecuteInTransaction([&] {
    entity::Mailboxes known;
    // The order matters. New ids are taken before the folders are read, or SelectGone would take
    // each renumbered folder for gone. Vanished folders go before the present ones are stored. The
    // sync key comes last and only if all else succeeded: with a newer key the server would not
    // tell of these changes again.
    return (!is_full || TakeNewFolderIds(storage, present, &stored.renamed)) && provider->ReadMailboxes(&known) &&
           std::ranges::all_of(SelectGone(known, present, answer.deleted, is_full), remove) &&
           std::ranges::all_of(
               present, [&](const auto& folder) { return StoreFolder(provider, folder, &stored.renamed_elsewhere); }) &&
           ChangeStoredExchangeServer(storage, [&](auto* server) { server->sync_key = answer.sync_key; });
  });
  if (!stored.done) return stored;
  // What has waited for these folders.
  storage::FileKeptDrafts(storage, &stored.changes);
  storage::FileSentMails(storage, &stored.changes);
  // Read after all changes, so the caches and the caller get the folders as stored, with what the
  // user has chosen, and not as the server listed them.
  storage->mailbox_provider()->ReadMailboxes(&stored.mailboxes);
  return stored;
}

void SyncFoldersFlowActiveSync::DidUpdateOnDB(const std::string& sync_key, const Stored& stored) {
  if (!stored.done) return Finish({}, shared::MakeDatabaseError(0, "ErrorDomainActiveSync", ""));
  ChangeCachedExchangeServer(account_id_, [&](auto* server) { server->sync_key = sync_key; });
  // Listeners hear of the new ids before the cache gets the folders that carry them.
  if (!stored.renamed.empty()) PublishRenamedMailboxes(account_id_, stored.renamed);
  // The store has forgotten the ids of these mails already; the cache has to follow, or it would
  // go on using the old ones.
  for (const auto& [old_id, mailbox] : stored.renamed) cache::ForgetRemoteIds(account_id_, mailbox.Id);
  // An empty list, as after a failed read, does not replace the folders in the cache.
  if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account_id_, stored.mailboxes);
  std::ranges::for_each(stored.renamed_elsewhere, ListAnew);
  if (!stored.changes.removed.empty() || !stored.changes.saved.empty()) PublishMailChanges(account_id_, stored.changes);
  // Comes after the cache update, so that the rules are checked against the new folders.
  CheckRulesMailbox(account_id_);
  Finish(stored.mailboxes, nullptr);
}

}  // namespace qx
