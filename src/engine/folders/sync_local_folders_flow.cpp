/*
 * Finds the folders of an account that are only in the local store and hands them to the subclass,
 * which makes them on the server. Start leads to a task on QX_DB that picks the candidates, and
 * DidGetAllMailbox then drops those that the server has refused before. Finish posts the answers
 * and completes the flow, also when there is nothing to make.
 */
#include "engine/folders/sync_local_folders_flow.h"

#include <algorithm>

#include "engine/frame/flow_scheduler.h"
#include "engine/rules/rule_folders.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

// On QX_DB. It stays only here: another client has deleted the folder, or it came over from the earlier product, and no
// mail of it has turned out to be on the server. While an import runs the mails of an empty one are still to come.
bool IsBackup(storage::AccountStorage* storage, const entity::Mailbox& mailbox,
              const std::vector<entity::SyncInfo>& changes, bool came_over, bool is_importing) {
  std::vector<int64_t> mails, kept, undecided;
  // A pending move into the folder needs it on the server, so such a folder is no backup.
  const bool gets_mails = std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && change.MailboxDest == mailbox.Id;
  });
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  // A failed read makes the whole false, and the folder stays among those to make. Example: of 5
  // mails 3 are kNothingToUpload and 2 kNotReconciled. With came_over 3 + 2 equals 5, a backup;
  // without it `undecided` stays empty, 3 is not 5, and the folder is made. An empty folder would
  // pass the count as 0 = 0, so is_importing alone decides about it.
  return !gets_mails && provider->GetMailIdsOfMailbox(mailbox.Id, &mails) && (is_importing || !mails.empty()) &&
         provider->GetMailIdsByImported(entity::kNothingToUpload, mailbox.Id, &kept) &&
         (!came_over || provider->GetMailIdsByImported(entity::kNotReconciled, mailbox.Id, &undecided)) &&
         kept.size() + undecided.size() == mails.size();
}

entity::Mailboxes ReadMailboxesToMake(int64_t account, bool came_over, bool is_importing) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::Mailboxes mailboxes;
  std::vector<entity::SyncInfo> changes;
  // A store that is gone or can't be read gives an empty list, which the flow treats like an
  // account with nothing to make.
  if (!storage || !storage->mailbox_provider()->ReadMailboxes(&mailboxes) ||
      !storage->sync_provider()->ReadAll(&changes)) {
    return {};
  }
  std::erase_if(mailboxes, [&](const entity::Mailbox& mailbox) {
    return mailbox.SyncState != entity::kNotOnServer || IsBackup(storage, mailbox, changes, came_over, is_importing);
  });
  return mailboxes;
}

}  // namespace

void SyncLocalFoldersFlow::AddCallback(SyncLocalFoldersCallback callback) {
  if (callback) callbacks_.push_back(std::move(callback));
}

void SyncLocalFoldersFlow::Start() {
  LOG(INFO) << "Sync local folders start, account " << account_id_;
  if (platform::CommandLine::ForProcess().Has("no-migration-uplink")) return Finish(false, nullptr);
  GetAllMailbox();
}

void SyncLocalFoldersFlow::GetAllMailbox() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  const auto record = config ? config->MigrationContext : nullptr;
  // Both flags are worked out here and copied into the task, so the work on QX_DB needs no look at
  // the account's config.
  const bool came_over = record && record->AsksServerFirst();
  const bool is_importing = record && record->wasHere && !record->allMailsDone;
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [=, id = account_id_] { return ReadMailboxesToMake(id, came_over, is_importing); },
      weak_.Bind([this](const entity::Mailboxes& mailboxes) { DidGetAllMailbox(mailboxes); }));
  // Without a posted task no result would ever come, so those who wait are answered here.
  if (!posted) Finish(false, MakeNoAccountError("qx::SyncLocalFoldersFlow"));
}

void SyncLocalFoldersFlow::DidGetAllMailbox(const entity::Mailboxes& mailboxes) {
  const cache::MailboxCache* const cache = cache::GetMailboxCache(account_id_);
  // The account may have gone while the task ran on the other thread, so its cache is looked up
  // only now.
  if (!cache) return Finish(false, MakeNoAccountError("qx::SyncLocalFoldersFlow"));
  entity::Mailboxes local;
  for (const entity::Mailbox& mailbox : mailboxes) {
    if (cache->IsRefused(mailbox.Id)) {
      LOG(WARNING) << "Sync local folders skip " << mailbox;
    } else {
      local.push_back(mailbox);
    }
  }
  // Everything left out or nothing found is a success that created no folder.
  if (local.empty()) return Finish(false, nullptr);
  DoSyncLocalFolders(local);
}

void SyncLocalFoldersFlow::GiveUp(const entity::Mailbox& mailbox) {
  LOG(WARNING) << "The server refuses " << mailbox;
  // Noted in the cache, this makes DidGetAllMailbox skip the folder in later runs.
  if (cache::MailboxCache* const cache = cache::GetMailboxCache(account_id_)) cache->SetRefused(mailbox.Id);
  RemoveRulesMailbox(mailbox);
}

void SyncLocalFoldersFlow::Finish(bool created_any, const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Sync local folders failure, error " << error << ", account " << account_id_;
  LOG(INFO) << "Sync local folders finish, account " << account_id_;
  // The list is taken out before the loop, so nobody could be answered twice.
  for (SyncLocalFoldersCallback& callback : std::exchange(callbacks_, {})) {
    shared::PostTaskToMain(
        [callback = std::move(callback), id = account_id_, created_any, error] { callback(id, created_any, error); });
  }
  Complete();
}

}  // namespace qx
