#include "engine/imap/published_folders.h"

#include <algorithm>

#include "engine/rules/rule_folders.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "protocol/imap/imap_folder.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::StorePublishedFolders";

struct Stored {
  bool done = false;
  entity::Mailboxes mailboxes;
  storage::AccountStorage::RenamedMailboxes renamed;
};

// QX_DB.
bool StoreFolder(storage::AccountStorage* storage, const std::string& id, const mail::IMAPFolder& folder,
                 bool mails_too, Stored* stored) {
  storage::MailboxProvider* const provider = storage->mailbox_provider();
  if (folder.path != id && provider->HasMailbox(id)) {
    const entity::Mailbox mailbox{
        .Id = folder.path, .Parent = folder.GetParentPath(), .DisplayName = folder.GetDisplayName()};
    storage::AccountStorage::RenamedMailboxes renamed;
    if (!storage->RenameMailbox(id, mailbox, folder.delimiter, &renamed)) return false;
    stored->renamed.insert(stored->renamed.end(), renamed.begin(), renamed.end());
  }
  return storage->MarkMailboxesRetained({folder.path}, mails_too);
}

Stored StoreFolders(int64_t account, const mail::FoldersResult& result, bool mails_too) {
  Stored stored;
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return stored;
  stored.done = storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(result.created, [&](const auto& created) {
      const mail::IMAPFolder folder{.path = created.second, .delimiter = result.delimiter};
      return StoreFolder(storage, created.first, folder, mails_too, &stored);
    });
  });
  storage->mailbox_provider()->ReadMailboxes(&stored.mailboxes);
  return stored;
}

entity::MailMetas MoveCachedMails(int64_t account, const std::string& from, const std::string& to) {
  entity::MailMetas moved;
  cache::MailListCache* const cache = cache::GetMailListCache(account);
  if (!cache) return moved;
  for (const auto& [id, mail] : cache->GetMailsOfMailbox(from)) {
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    changed->Mailbox = to;
    moved.push_back(changed);
  }
  for (const entity::MailMetaPtr& mail : moved) cache->UpdateMail(mail);
  return moved;
}

}  // namespace

void StorePublishedFolders(int64_t account, const mail::FoldersResult& result, DoneCallback done) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // The mails of an account that came over from the earlier product have yet to be uploaded.
  const bool mails_too = !config || !config->MigrationContext || !config->MigrationContext->IsImapFromOriginType1();
  const auto reply = [account, done = std::move(done)](const Stored& stored) {
    if (stored.done) PublishRenamedMailboxes(account, stored.renamed);
    if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account, stored.mailboxes);
    if (done) done(stored.done ? nullptr : shared::MakeDatabaseError(0, kName, "Folders cannot be stored."));
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [=] { return StoreFolders(account, result, mails_too); }, reply)) {
    reply({});
  }
}

void PublishRenamedMailboxes(int64_t account, const storage::AccountStorage::RenamedMailboxes& renamed) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  const RulesMailboxUpdate rules(account);
  RulesMailboxUpdate::Texts new_ids;
  for (const auto& [old_id, mailbox] : renamed) {
    new_ids[old_id] = mailbox.Id;
    const entity::MailMetas moved = MoveCachedMails(account, old_id, mailbox.Id);
    if (!cache::ReplaceMailbox(account, old_id, mailbox)) continue;
    const FolderOperationInfo before{.mailbox_id = old_id};
    const FolderOperationInfo after{
        .parent_id = mailbox.Parent, .mailbox_id = mailbox.Id, .display_name = mailbox.DisplayName};
    notify::FolderNotification::GetList()->Notify(&notify::FolderNotification::Observer::OnFolderUpdated, *meta, before,
                                                  after);
    if (!moved.empty()) {
      notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsMoved, moved);
    }
  }
  rules.Commit(new_ids);
}

}  // namespace qx
