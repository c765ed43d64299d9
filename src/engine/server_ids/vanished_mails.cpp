/*
 * Takes mails that a server no longer has out of the store, or turns them into the user's backup,
 * and then tells the caches. The removals start on the UI thread, post their store work to QX_DB
 * and continue in a reply, which calls TellVanishedMails only if the store has succeeded, and then
 * done. RemoveMissingMails first compares each mail with its reported place; RemoveLostMails first
 * splits off the mails that do not belong to the server. A task that cannot be posted ends in the
 * same reply as a failed one.
 */
#include "engine/server_ids/vanished_mails.h"

#include <optional>
#include <set>

#include "model/cache/accounts.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/update_cache.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::RemoveVanishedMails";

// An account without a config keeps no backup.
bool IsBackupKept(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  return config && config->MailBackupType != 0;
}

bool ChangeStore(int64_t account, const std::vector<int64_t>& mails, bool keep) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  return storage && StoreVanishedMails(storage, mails, keep);
}

// A mail that moved has lost its UID, or has another one in another mailbox.
bool SelectUnmoved(storage::AccountStorage* storage, const std::vector<storage::ServerPlace>& missing,
                   std::vector<int64_t>* unmoved) {
  for (const storage::ServerPlace& place : missing) {
    entity::MailMetas mail;  // none: deleted meanwhile
    // A failed read ends the whole transaction, while a mail that is merely gone is skipped.
    if (!storage->mailmeta_provider()->GetMailMetasByIds({place.mail_id}, &mail)) return false;
    // Both must match: a mail reported missing as "17" in one mailbox stays if its row now names
    // another mailbox or another id.
    const bool is_there = !mail.empty() && mail[0]->Mailbox == place.mailbox && mail[0]->RemoteId == place.remote_id;
    if (is_there) unmoved->push_back(place.mail_id);
  }
  return true;
}

// None: nothing has changed.
std::optional<std::vector<int64_t>> StoreMissingMails(int64_t account, const std::vector<storage::ServerPlace>& missing,
                                                      bool kept, const AlsoStore& also) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  std::vector<int64_t> mails;
  // Check and removal share one transaction, so that no move can slip in between them. If also
  // fails, the removal does not stand either.
  const bool stored = storage && storage->ExecuteInTransaction([&] {
    // also runs even when this check leaves no mail to remove.
    return SelectUnmoved(storage, missing, &mails) && (mails.empty() || StoreVanishedMails(storage, mails, kept)) &&
           (!also || also(storage));
  });
  return stored ? std::optional(mails) : std::nullopt;
}

// Kept mails do not belong to the server and are marked as backup at once; the vanished ones go on
// to RemoveVanishedMails.
struct LostMails {
  std::vector<int64_t> kept, vanished;
};

std::optional<LostMails> KeepImportedMails(int64_t account, const std::vector<int64_t>& ids) {
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  entity::MailMetas mails;
  if (!provider || !provider->GetMailMetasByIds(ids, &mails)) return std::nullopt;
  LostMails lost;
  for (const entity::MailMetaPtr& mail : mails) {
    (!mail->BelongsToServer() ? lost.kept : lost.vanished).push_back(mail->LocalId);
  }
  return provider->SetAsBackup(lost.kept) ? std::optional(lost) : std::nullopt;
}

void ChangeMails(int64_t account, const std::vector<int64_t>& mails, bool keep, DoneCallback done) {
  if (mails.empty()) {
    if (done) done(nullptr);
    return;
  }
  const auto reply = [account, mails, keep, done = std::move(done)](bool changed) {
    if (changed) TellVanishedMails(account, mails, keep);
    if (done) done(changed ? nullptr : shared::MakeDatabaseError(0, kName, "Vanished mails cannot be removed."));
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account, mails, keep] { return ChangeStore(account, mails, keep); }, reply)) {
    // reply is const, so the call above could not move it away, and it still holds done, which
    // hears of this as a database error.
    reply(false);
  }
}

}  // namespace

// Mails kept as backup keep their search entries. Otherwise mails and search entries go in one
// transaction, which runs within the outer one when StoreMissingMails calls.
bool StoreVanishedMails(storage::AccountStorage* storage, const std::vector<int64_t>& mails, bool kept) {
  if (kept) return storage->mailmeta_provider()->SetAsBackup(mails);
  return storage->ExecuteInTransaction(
      [&] { return storage->RecycleMails(mails) && storage->search_provider()->DeleteMails(mails); });
}

// Backup mails stay in the lists with a flag, so only real removals renew the unread count.
void TellVanishedMails(int64_t account, const std::vector<int64_t>& mails, bool kept) {
  if (kept) {
    std::vector<entity::MailKey> keys;
    for (const int64_t mail : mails) keys.push_back({account, mail});
    return UpdateCachedFlags(keys, kSetOnlyHere);
  }
  std::vector<entity::SyncInfo> changes;
  for (const int64_t mail : mails) {
    changes.push_back({.account_id = account, .MailId = mail, .Type = entity::kDeleteMail});
  }
  UpdateCache(changes);
  MailboxUtil::GetMailboxUnreads(account);
}

bool IsOnServer(storage::AccountStorage* storage, const std::string& mailbox) {
  entity::Mailbox stored;
  return storage->mailbox_provider()->GetMailbox(mailbox, &stored) && stored.SyncState != entity::kNotOnServer;
}

void RemoveVanishedMails(int64_t account, const std::vector<int64_t>& mails, DoneCallback done) {
  ChangeMails(account, mails, IsBackupKept(account), std::move(done));
}

void RemoveMailsHere(int64_t account, const std::vector<int64_t>& mails, DoneCallback done) {
  ChangeMails(account, mails, false, std::move(done));
}

void RemoveMissingMails(const entity::Mailbox& mailbox, const std::vector<storage::UidEntry>& missing,
                        DoneCallback done, AlsoStore also) {
  std::vector<storage::ServerPlace> places;
  for (const storage::UidEntry& entry : missing) {
    // Remote ids are compared as text, so UID 17 becomes "17".
    places.push_back({entry.mail_id, mailbox.Id, std::to_string(entry.uid)});
  }
  RemoveMissingMails(mailbox.account_id, std::move(places), std::move(done), std::move(also));
}

void RemoveMissingMails(int64_t account, std::vector<storage::ServerPlace> missing, DoneCallback done, AlsoStore also) {
  storage::SyncCache::Changes changes;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->GetAll(&changes);
  std::set<int64_t> queued;
  // A queued change of whatever kind keeps its mail out of the removal, so that the change does
  // not lose its mail before the server has heard of it.
  for (const entity::SyncInfo& change : changes) queued.insert(change.MailId);
  std::erase_if(missing, [&](const storage::ServerPlace& place) { return queued.contains(place.mail_id); });
  // done has to be set here, unlike in ChangeMails, which allows an empty one.
  if (missing.empty()) return done(nullptr);
  // Read once for both halves: if the setting changes while the task runs, store and caches still
  // treat the mails alike.
  const bool kept = IsBackupKept(account);
  const auto reply = [account, kept, done](const std::optional<std::vector<int64_t>>& mails) {
    if (mails && !mails->empty()) TellVanishedMails(account, *mails, kept);
    done(mails ? nullptr : shared::MakeDatabaseError(0, kName, "Missing mails cannot be removed."));
  };
  const auto store = [account, missing = std::move(missing), kept, also = std::move(also)] {
    return StoreMissingMails(account, missing, kept, also);
  };
  if (!shared::PostTaskForResult(shared::QX_DB, store, reply)) reply(std::nullopt);
}

void RemoveLostMails(int64_t account, std::vector<int64_t> mails, DoneCallback done) {
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account);
  // What the user has written since goes to the server anew.
  std::erase_if(mails, [&](int64_t mail) { return queue->Contains(entity::kSaveDraft, mail); });
  if (mails.empty()) return done(nullptr);
  const auto reply = [account, mails, done](const std::optional<LostMails>& lost) {
    if (!lost) return done(shared::MakeDatabaseError(0, kName, "Lost mails cannot be read."));
    // These are backup in the store already, whatever the account's setting; the vanished ones
    // follow that setting.
    TellVanishedMails(account, lost->kept, true);
    RemoveVanishedMails(account, lost->vanished, [account, mails, done](const shared::ErrorPtr& error) {
      // The queue lets go of the mails, kept ones included, only after the store has succeeded; on
      // an error their changes stay queued. The account is looked up again, as it may have been
      // removed while the tasks ran.
      if (!error && cache::GetAccountMeta(account)) {
        storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->DropMails(mails);
      }
      done(error);
    });
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account, mails] { return KeepImportedMails(account, mails); }, reply)) {
    reply(std::nullopt);
  }
}

}  // namespace qx
