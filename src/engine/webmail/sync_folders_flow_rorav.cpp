/*
 * Makes the stored folders of an account match the list that the server gives. SyncInternal notes
 * the cached folders and asks; DidListFolders checks the answer and passes it to Store on QX_DB.
 * Store settles imported folders, writes new and changed ones and removes those that are gone, all
 * in one transaction. DidStore then publishes the result and brings the cache up to date, or ends
 * with an error.
 */
#include "engine/webmail/sync_folders_flow_rorav.h"

#include <algorithm>

#include "engine/folders/renamed_mailboxes.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/rules/rule_folders.h"
#include "engine/server_ids/mail_changes.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncFoldersFlowRorav";

// The mails that the server files there, such as those with a virus.
bool IsNotKeptHere(const std::string& folder) {
  const int32_t type = storage::MailboxTypeOfWebmailFolder(folder);
  return type == entity::kVirus || type == entity::kPopDeletedItems;
}

entity::Mailbox MakeMailbox(const entity::AccountKey& account, const rorav::FolderEntry& folder) {
  entity::Mailbox mailbox;
  mailbox.account_id = account.id;
  mailbox.account_kind = account.kind;
  mailbox.Id = folder.id;
  mailbox.DisplayName = folder.name;
  mailbox.Type = static_cast<entity::MailboxType>(storage::MailboxTypeOfWebmailFolder(folder.id));
  // A locked folder is stored, but hidden.
  mailbox.SyncState = folder.locked ? entity::kHidden : entity::kOnServer;
  return mailbox;
}

// Fixed folders have names of our own.
bool StoreFolder(storage::MailboxProvider* provider, const entity::Mailboxes& known, const entity::Mailbox& folder) {
  const auto found = std::ranges::find(known, folder.Id, &entity::Mailbox::Id);
  if (found == known.end()) return provider->InsertMailbox(folder);
  // A different name counts only for a user's folder. Nothing is written when name and state are
  // as before, and the first update that fails makes the result false.
  const bool is_renamed = found->DisplayName != folder.DisplayName && folder.Type == entity::kUserFolder;
  return (!is_renamed || provider->UpdateDisplayName(folder.Id, folder.DisplayName)) &&
         (found->SyncState == folder.SyncState || provider->UpdateSyncState(folder.Id, folder.SyncState));
}

}  // namespace

void SyncFoldersFlowRorav::SyncInternal() {
  // Taken before the request goes out, so that Store can tell folders that the server could have
  // known of from later ones.
  known_ = cache::GetMailboxes(account_id_);
  rorav::Core::GetInstance()->ListAllFolders(
      account_id_, weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<rorav::FolderEntry>& folders) {
        DidListFolders(error, folders);
      }));
}

void SyncFoldersFlowRorav::DidListFolders(const shared::ErrorPtr& error,
                                          const std::vector<rorav::FolderEntry>& folders) {
  if (error) return Finish({}, error);
  std::vector<rorav::FolderEntry> shown = folders;
  // The inbox is looked for in the full answer, whereas Store gets the list without the folders
  // that are not kept here.
  std::erase_if(shown, [](const rorav::FolderEntry& folder) { return IsNotKeptHere(folder.id); });
  // Every account has an inbox: an answer without it says nothing of the others either.
  if (std::ranges::find(folders, std::to_string(entity::kInbox), &rorav::FolderEntry::id) == folders.end()) {
    return Finish({}, shared::MakeLogicError(0, kName, "The server tells no inbox."));
  }
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [account = account_id_, shown, known = known_] { return Store(account, shown, known); },
      weak_.Bind([this](const Stored& stored) { DidStore(stored); }));
  if (!posted) Finish({}, MakeNoAccountError(kName));
}

// A folder that the earlier client had is the server's of the same name, or the server gets it.
bool SyncFoldersFlowRorav::SettleImported(storage::AccountStorage* storage,
                                          const std::vector<rorav::FolderEntry>& folders, Stored* stored) {
  entity::Mailboxes known;
  if (!storage->mailbox_provider()->ReadMailboxes(&known)) return false;
  const auto has_id = [&](const std::string& id) {
    return std::ranges::find(folders, id, &rorav::FolderEntry::id) != folders.end();
  };
  return std::ranges::all_of(known, [&](const entity::Mailbox& mailbox) {
    // A waiting folder whose id the server already lists needs no settling: StoreFolder finds it
    // by that id and corrects its state.
    if (mailbox.SyncState != entity::kAwaitsServerId || has_id(mailbox.Id)) return true;
    const auto same = std::ranges::find(folders, mailbox.DisplayName, &rorav::FolderEntry::name);
    if (same == folders.end()) {
      // Not found by name either, the folder is marked as one that the server has yet to get.
      return storage->mailbox_provider()->UpdateSyncState(mailbox.Id, entity::kNotOnServer);
    }
    LOG(INFO) << "Move mailbox from " << mailbox.Id << " to " << same->id;
    const entity::Mailbox target = MakeMailbox(storage->account(), *same);
    // Noted before the replacement is known to succeed. That does no harm, since DidStore
    // publishes renames only after the whole transaction was stored.
    stored->renamed.emplace_back(mailbox.Id, target);
    return storage->ReplaceMailbox(mailbox.Id, target);
  });
}

SyncFoldersFlowRorav::Stored SyncFoldersFlowRorav::Store(int64_t account,
                                                         const std::vector<rorav::FolderEntry>& folders,
                                                         const entity::Mailboxes& asked_for) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::Mailboxes known;
  if (!storage || !storage->mailbox_provider()->ReadMailboxes(&known)) return stored;
  const auto is_gone = [&](const entity::Mailbox& mailbox) {
    // Absence from the answer is not enough for removal. The folder must have been on the server
    // or made here, be listable, and have been in the cache when the server was asked. One that
    // was made while the request was under way is missing from asked_for and therefore stays.
    const bool was_there = mailbox.SyncState == entity::kOnServer || mailbox.SyncState == entity::kMadeHere;
    return was_there && mailbox.Type > 0 && IsListableRemoteMailbox(mailbox) &&
           std::ranges::find(asked_for, mailbox.Id, &entity::Mailbox::Id) != asked_for.end() &&
           std::ranges::find(folders, mailbox.Id, &rorav::FolderEntry::id) == folders.end();
  };
  stored.saved = storage->ExecuteInTransaction([&] {
    // Read again because SettleImported may have replaced mailboxes, and the comparison by id
    // below needs their present ids.
    if (!SettleImported(storage, folders, &stored) || !storage->mailbox_provider()->ReadMailboxes(&known)) return false;
    for (const rorav::FolderEntry& folder : folders) {
      if (!StoreFolder(storage->mailbox_provider(), known, MakeMailbox(storage->account(), folder))) return false;
    }
    for (const entity::Mailbox& mailbox : known) {
      if (!is_gone(mailbox)) continue;
      std::vector<int64_t> mails, retained;  // those that are only here
      storage::MailMetaProvider* const provider = storage->mailmeta_provider();
      // Removing a mailbox may leave some of its mails in place, so the ids are read before and
      // after it. With 5, 6 and 7 before and 7 after, only 5 and 6 are reported as removed.
      if (!provider->GetMailIdsOfMailbox(mailbox.Id, &mails) || !storage->RemoveMailbox(mailbox) ||
          !provider->GetMailIdsOfMailbox(mailbox.Id, &retained)) {
        return false;
      }
      std::ranges::copy_if(mails, std::back_inserter(stored.removed_mails),
                           [&](int64_t mail) { return std::ranges::count(retained, mail) == 0; });
    }
    // The list for the cache is read inside the transaction, after all changes, and so matches
    // what is stored.
    return storage->mailbox_provider()->ReadMailboxes(&stored.mailboxes);
  });
  return stored;
}

void SyncFoldersFlowRorav::DidStore(const Stored& stored) {
  // After a failed store nothing is published and the cache stays as it was.
  if (!stored.saved) return Finish({}, shared::MakeDatabaseError(0, kName, "Folders cannot be stored."));
  if (!stored.renamed.empty()) PublishRenamedMailboxes(account_id_, stored.renamed);
  if (!stored.removed_mails.empty()) PublishMailChanges(account_id_, {.removed = stored.removed_mails});
  const RulesMailboxUpdate rules(account_id_);  // another client may have renamed their folders
  cache::UpdateMailboxes(account_id_, stored.mailboxes);
  rules.Commit();
  CheckRulesMailbox(account_id_);
  Finish(stored.mailboxes, nullptr);
}

}  // namespace qx
