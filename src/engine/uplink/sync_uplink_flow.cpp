#include "engine/uplink/sync_uplink_flow.h"

#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/session_info.h"
#include "model/lookup/update_cache.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

std::shared_ptr<storage::SyncCache> GetQueue(int64_t account) {  // null: gone, or its server learns nothing
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta || meta->type == entity::kPop) return nullptr;
  return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account);
}

}  // namespace

void SyncUplinkFlow::Queue(int64_t account, const std::vector<entity::SyncInfo>& changes) {
  if (const auto queue = GetQueue(account)) queue->AddAll(changes);
}

void SyncUplinkFlow::MarkDelete(int64_t account, const entity::SyncInfo& change) {
  if (const auto queue = GetQueue(account)) queue->MarkDelete(change);
}

void SyncUplinkFlow::MarkAllRead(const entity::Mailbox& mailbox, int priority) {
  if (mailbox.account_kind == entity::kImap && IsListableRemoteMailbox(mailbox)) MarkAllReadIMAP(mailbox, priority);
  MarkAllReadLocal(mailbox);
}

// Reaches also the mails that are not listed here. Those that are go through the queue, too, which outlives a failure.
void SyncUplinkFlow::MarkAllReadIMAP(const entity::Mailbox& mailbox, int priority) {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox.account_id);
  if (!info) return;
  auto operation = std::make_shared<mail::IMAPStoreFlagsOperation>(info, priority);
  operation->SetFolder(mailbox.Id);
  operation->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
  operation->SetFlags(mail::kSeen);
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void SyncUplinkFlow::MarkAllReadLocal(const entity::Mailbox& mailbox) {
  shared::PostTaskForResult(
      shared::QX_DB, [mailbox] { return ReadUnreadMails(mailbox); },
      weak_.Bind(
          [this, mailbox](const std::vector<entity::SyncInfo>& changes) { DidReadUnreadMails(mailbox, changes); }));
}

std::vector<entity::SyncInfo> SyncUplinkFlow::ReadUnreadMails(const entity::Mailbox& mailbox) {
  std::vector<entity::MailSizeMetaPtr> mails;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(mailbox.account_id);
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
  if (mailbox.account_kind == entity::kPop) {
    shared::PostTaskToDb([account = mailbox.account_id, changes] {
      if (storage::SyncProvider* const provider = storage::GetSyncProvider(account)) provider->ApplyAll(changes);
    });
  }
  Queue(mailbox.account_id, changes);
  UpdateCache(changes);
  MailboxUtil::GetMailboxUnreads(mailbox);
}

}  // namespace qx
