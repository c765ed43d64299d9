/*
 * Removes mails that the server no longer has, or turns them into backups if the account's
 * configuration says so. The store changes first, on the database thread; its reply then brings
 * caches and observers up to date and answers the caller. After a failure these are left as they
 * were and the caller gets a database error.
 */
#include "quorvane/flow/vanished_mails.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/sync/update_cache.h"
#include "qx/util/mailbox_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"
#include "storage/search/search_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::RemoveVanishedMails";

// Rows and search entries go in one transaction, so a failure of the search index fails the
// removal as well.
bool ChangeStore(int64_t account, const std::vector<int64_t>& mails, bool keep) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  if (keep) return storage->mailmeta_provider()->SetAsBackup(mails);
  return storage->ExecuteInTransaction(
      [&] { return storage->RecycleMails(mails) && storage->search_provider()->DeleteMails(mails); });
}

// Kept mails only change a flag. Removed ones are announced as delete changes, and the unread
// counts are asked for anew.
void TellAll(int64_t account, const std::vector<int64_t>& mails, bool kept) {
  if (kept) {
    std::vector<entity::MailKey> keys;
    for (const int64_t mail : mails) keys.push_back({account, mail});
    return UpdateCachedFlags(keys, kSetOnlyHere);
  }
  std::vector<entity::SyncInfo> changes;
  for (const int64_t mail : mails) {
    changes.push_back({.account_id = account, .MailId = mail, .Type = storage::kDeleteMail});
  }
  UpdateCache(changes);
  MailboxUtil::GetMailboxUnreads(account);
}

}  // namespace

void RemoveVanishedMails(int64_t account, const std::vector<int64_t>& mails, DoneCallback done) {
  if (mails.empty()) {
    if (done) done(nullptr);
    return;
  }
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  // Without a configuration the mails are removed.
  const bool keep = config && config->MailBackupType != 0;
  const auto reply = [account, mails, keep, done = std::move(done)](bool changed) {
    if (changed) TellAll(account, mails, keep);
    if (done) done(changed ? nullptr : shared::MakeDatabaseError(0, kName, "Vanished mails cannot be removed."));
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account, mails, keep] { return ChangeStore(account, mails, keep); }, reply)) {
    // The post was given a copy of the reply, so it can still be called here.
    reply(false);
  }
}

}  // namespace qx
