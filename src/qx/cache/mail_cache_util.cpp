/*
 * Changes mails in the list cache by replacing them: the cached object is shared with whoever has
 * fetched it, so a copy is changed and put in its place. Mails that are not cached are left out.
 * Only ChangeCachedMail itself tells the observers.
 */
#include "qx/cache/mail_cache_util.h"

#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/notify/notification_center.h"
#include "storage/mail/sync_cache.h"

namespace cache {

void ChangeCachedMail(const entity::MailKey& mail, const std::function<void(entity::MailMeta* meta)>& change) {
  MailListCache* const cache = GetMailListCache(mail.account_id);
  // Without a cached mail the change function is not called at all.
  const entity::MailMetaPtr cached = cache ? cache->GetMail(mail.mail_id) : nullptr;
  if (!cached) return;
  const auto changed = std::make_shared<entity::MailMeta>(*cached);
  change(changed.get());
  cache->UpdateMail(changed);
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailMetaChanged,
                                              entity::MailMetaPtr(changed));
}

void TakeRemoteIds(int64_t account, const std::vector<storage::ServerPlace>& given) {
  if (given.empty()) return;
  // The waiting changes learn the new ids even if the account has no list cache.
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->Resolve(given);
  MailListCache* const cache = GetMailListCache(account);
  for (const storage::ServerPlace& place : given) {
    const entity::MailMetaPtr cached = cache ? cache->GetMail(place.mail_id) : nullptr;
    // An id holds only within its mailbox, so a mail that now lies in another one must not take
    // it.
    if (!cached || cached->Mailbox != place.mailbox) continue;  // it has gone on meanwhile
    const auto changed = std::make_shared<entity::MailMeta>(*cached);
    changed->RemoteId = place.remote_id;
    cache->UpdateMail(changed);
  }
}

void ForgetRemoteIds(int64_t account, const std::string& mailbox) {
  MailListCache* const cache = GetMailListCache(account);
  if (!cache) return;
  // Held by value, so that UpdateMail can change the cache during the loop.
  const MailListCache::MailsById mails = cache->GetMailsOfMailbox(mailbox);
  for (const auto& [id, mail] : mails) {
    // Only valid ids are replaced; a mail that has none keeps its present mark.
    if (!storage::IsValidRemoteId(mail->RemoteId)) continue;
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    changed->RemoteId = "-3";
    cache->UpdateMail(changed);
  }
}

}  // namespace cache
