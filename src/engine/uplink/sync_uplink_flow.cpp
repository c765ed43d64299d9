/*
 * Passes changes to the queue of an account, from which the server learns them, and marks whole
 * mailboxes as read. MarkAllRead may ask the server directly; in either case it reads the unread
 * mails on the database thread, makes one change of each and comes back through weak_ to queue
 * them and update the caches. Accounts whose server learns nothing have no queue here, so their
 * changes go straight to the store.
 */
#include "engine/uplink/sync_uplink_flow.h"

#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/update_cache.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

std::shared_ptr<storage::SyncCache> GetQueue(int64_t account) {  // null: gone, or its server learns nothing
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || !entity::TraitsOf(meta->type).learns_changes) return nullptr;
  return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account);
}

}  // namespace

void SyncUplinkFlow::Queue(int64_t account, const std::vector<entity::SyncInfo>& changes) {
  if (const auto queue = GetQueue(account)) queue->AddAll(changes);
}

void SyncUplinkFlow::MarkAllRead(const entity::Mailbox& mailbox, int priority) {
  // Those that are listed here go through the queue, too, which outlives a failure.
  if (IsListableRemoteMailbox(mailbox)) MailServer::Of(mailbox.account_kind)->MarkAllRead(mailbox, priority);
  MarkAllReadLocal(mailbox);
}

// The lambdas hold their own copy of the mailbox, as the caller's may be gone when they run.
void SyncUplinkFlow::MarkAllReadLocal(const entity::Mailbox& mailbox) {
  shared::PostTaskForResult(
      shared::QX_DB, [mailbox] { return ReadUnreadMails(mailbox); },
      weak_.Bind(
          [this, mailbox](const std::vector<entity::SyncInfo>& changes) { DidReadUnreadMails(mailbox, changes); }));
}

std::vector<entity::SyncInfo> SyncUplinkFlow::ReadUnreadMails(const entity::Mailbox& mailbox) {
  std::vector<entity::MailSizeMetaPtr> mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
  // Without a provider the list stays empty, and DidReadUnreadMails then does nothing.
  if (provider) provider->GetUnreadSizeMetas(mailbox.Id, &mails);
  std::vector<entity::SyncInfo> changes;
  for (const entity::MailSizeMetaPtr& mail : mails) {
    changes.push_back(storage::MakeReadSyncInfo({mailbox.account_id, mailbox.account_kind}, mail->LocalId,
                                                mail->RemoteId, mailbox.Id, true));
  }
  return changes;
}

void SyncUplinkFlow::DidReadUnreadMails(const entity::Mailbox& mailbox, const std::vector<entity::SyncInfo>& changes) {
  if (changes.empty()) return;
  // Queue does nothing for such an account, as GetQueue gives null, so the store is written here
  // instead.
  if (!entity::TraitsOf(mailbox.account_kind).learns_changes) {
    shared::PostTaskToDb([account = mailbox.account_id, changes] {
      if (storage::SyncProvider* const provider = storage::GetSyncProvider(account)) provider->ApplyAll(changes);
    });
  }
  Queue(mailbox.account_id, changes);
  UpdateCache(changes);
  MailboxUtil::GetMailboxUnreads(mailbox);
}

}  // namespace qx
