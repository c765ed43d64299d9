/*
 * Stores the paths under which folders were made on the server. The renames and marks are written
 * in one transaction on QX_DB; the reply then brings the caches in line and answers the caller.
 * Stored carries the outcome between the two, with the mailboxes as they are after the transaction
 * and the renames to be told of.
 */
#include "engine/imap/published_folders.h"

#include <algorithm>

#include "engine/folders/renamed_mailboxes.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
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
  // A folder that was given the path it has here needs no rename, nor does one whose old id is no
  // longer stored. Both are still marked below.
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
    // Stops at the first folder that fails and gives false to the transaction, so done is true
    // only when all were stored.
    return std::ranges::all_of(result.created, [&](const auto& created) {
      const mail::IMAPFolder folder{.path = created.second, .delimiter = result.delimiter};
      return StoreFolder(storage, created.first, folder, mails_too, &stored);
    });
  });
  // Read after a failure too, so that the caches follow what the store really holds.
  storage->mailbox_provider()->ReadMailboxes(&stored.mailboxes);
  return stored;
}

}  // namespace

void StorePublishedFolders(int64_t account, const mail::FoldersResult& result, DoneCallback done) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // The mails of an account that came over from the earlier product have yet to be compared with the server's.
  const bool mails_too = !config || !config->MigrationContext || !config->MigrationContext->AsksServerFirst();
  const auto reply = [account, done = std::move(done)](const Stored& stored) {
    // After a failure renamed may hold the folders that came before the failing one, so it is
    // published only when all went well.
    if (stored.done) PublishRenamedMailboxes(account, stored.renamed);
    if (!stored.mailboxes.empty()) cache::UpdateMailboxes(account, stored.mailboxes);
    if (done) done(stored.done ? nullptr : shared::MakeDatabaseError(0, kName, "Folders cannot be stored."));
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [=] { return StoreFolders(account, result, mails_too); }, reply)) {
    // The default has done false and no mailboxes: the caches stay as they are and the caller gets
    // the error.
    reply({});
  }
}

}  // namespace qx
