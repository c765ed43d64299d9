/*
 * Finds, changes and removes mails in the list cache of their account and in two search caches,
 * which can hold the same mail at once. A cached record is not edited in place: a copy is changed
 * and then put where the old one was. ChangeCachedRecord does this silently for all these caches,
 * and the functions that tell the observers build on it.
 */
#include "model/lookup/mail_cache_util.h"

#include <array>

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/search_mail_cache.h"
#include "model/notify/notification_center.h"
#include "storage/mail/server_ids.h"

namespace cache {

namespace {

std::array<SearchMailCache*, 2> GetSearches() {
  return {GetSearchMailCache(), GetSearchMailCache2()};
}

}  // namespace

entity::MailMetaPtr FindCachedMail(const entity::MailKey& mail) {
  const MailListCache* const list = GetMailListCache(mail.account_id);
  // The account may have no list cache, and a mail found by a search need not be in the list, so
  // the searches are asked next.
  if (entity::MailMetaPtr listed = list ? list->GetMail(mail.mail_id) : nullptr) return listed;
  for (const SearchMailCache* const search : GetSearches()) {
    if (const SearchResultPtr result = search->FindResult(mail)) return result->meta;
  }
  return nullptr;
}

entity::MailMetaPtr ChangeCachedRecord(const entity::MailKey& mail,
                                       const std::function<void(entity::MailMeta* meta)>& change) {
  const entity::MailMetaPtr cached = FindCachedMail(mail);
  if (!cached) return nullptr;
  // Whoever still holds the old record keeps it as it was.
  const auto changed = std::make_shared<entity::MailMeta>(*cached);
  change(changed.get());
  if (MailListCache* const list = GetMailListCache(mail.account_id)) list->UpdateMail(changed);
  for (const SearchMailCache* const search : GetSearches()) {
    if (const SearchResultPtr result = search->FindResult(mail)) result->meta = changed;
  }
  return changed;
}

void RemoveCachedMails(const std::vector<entity::MailKey>& mails) {
  for (const entity::MailKey& mail : mails) {
    if (MailListCache* const list = GetMailListCache(mail.account_id)) list->RemoveMails({mail.mail_id});
  }
  // A list belongs to one account, but a search takes keys of several, so it gets them all in one
  // call.
  for (SearchMailCache* const search : GetSearches()) search->RemoveResults(mails);
}

void ChangeCachedMail(const entity::MailKey& mail, const std::function<void(entity::MailMeta* meta)>& change) {
  if (const entity::MailMetaPtr changed = ChangeCachedRecord(mail, change)) {
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailMetaChanged, changed);
  }
}

void PublishMailTopic(const entity::MailMeta& mail) {
  const entity::MailMetaPtr cached = FindCachedMail(mail.key());
  // When both ids are already the same, nothing is written and no observer is told.
  if (!cached || (cached->Topicid == mail.Topicid && cached->MessageId == mail.MessageId)) return;
  // Only the two ids are taken over, so that other fields of the cached record, which may have
  // changed since, stay.
  const entity::MailMetaPtr changed = ChangeCachedRecord(mail.key(), [&](entity::MailMeta* meta) {
    meta->Topicid = mail.Topicid;
    meta->MessageId = mail.MessageId;
  });
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnTopicIdChanged, changed);
}

void TakeRemoteIds(int64_t account, const std::vector<storage::ServerPlace>& given) {
  if (given.empty()) return;
  MailListCache* const cache = GetMailListCache(account);
  for (const storage::ServerPlace& place : given) {
    const entity::MailMetaPtr cached = cache ? cache->GetMail(place.mail_id) : nullptr;
    // An id on the server holds for the mailbox it was given in; a mail that is now in another one
    // must not get it.
    if (!cached || cached->Mailbox != place.mailbox) continue;  // it has gone on meanwhile
    const auto changed = std::make_shared<entity::MailMeta>(*cached);
    changed->RemoteId = place.remote_id;
    cache->UpdateMail(changed);
  }
}

void ForgetRemoteIds(int64_t account, const std::string& mailbox) {
  MailListCache* const cache = GetMailListCache(account);
  if (!cache) return;
  // The loop runs over its own map, so the updates of the cache cannot disturb it.
  const MailListCache::MailsById mails = cache->GetMailsOfMailbox(mailbox);
  for (const auto& [id, mail] : mails) {
    if (!storage::IsValidRemoteId(mail->RemoteId)) continue;
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    changed->RemoteId = entity::kIdLost;
    cache->UpdateMail(changed);
  }
}

}  // namespace cache
