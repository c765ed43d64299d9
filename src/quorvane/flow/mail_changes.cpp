/*
 * Brings caches, search index and observers in step with the mail changes that a storage step
 * hands over. Queued changes enter the account's sync cache first, then removed, saved and marked
 * mails are handled in that order, and the unread counts are asked for last. Within each group the
 * caches change before the closing notification, so that observers who look there find the new
 * state.
 */
#include "quorvane/flow/mail_changes.h"

#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/cache/search_mail_cache.h"
#include "quorvane/notify/notification_center.h"
#include "qx/search/search_index_util.h"
#include "qx/util/mailbox_util.h"
#include "storage/mail/sync_cache.h"

namespace qx {
namespace {

using Observer = notify::MailNotification::Observer;

// A search result takes the new meta just where the mail was already found; no mail is added to a
// search here.
void UpdateCaches(cache::MailListCache* list, const entity::MailMetas& mails) {
  for (const entity::MailMetaPtr& mail : mails) {
    list->UpdateMail(mail);
    for (cache::SearchMailCache* search : {cache::GetSearchMailCache(), cache::GetSearchMailCache2()}) {
      if (const cache::SearchResultPtr result = search->FindResult(mail->key())) result->meta = mail;
    }
  }
}

// Lists drop what they showed: the mail may lie in another folder now.
void PublishRemoved(int64_t account, const std::vector<int64_t>& mail_ids) {
  std::vector<entity::MailKey> keys;
  for (const int64_t id : mail_ids) keys.push_back({account, id});
  notify::MailNotification::GetList()->Notify(&Observer::OnMailsDeleted, keys);
}

}  // namespace

void PublishMailChanges(int64_t account, const storage::MailChanges& changes) {
  cache::MailListCache* const list = cache::GetMailListCache(account);
  if (!list) return;  // the account is gone
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->AddStored(changes.queued);
  if (!changes.removed.empty()) {
    std::vector<entity::MailKey> keys;
    for (const int64_t id : changes.removed) keys.push_back({account, id});
    list->RemoveMails(changes.removed);
    for (cache::SearchMailCache* search : {cache::GetSearchMailCache(), cache::GetSearchMailCache2()}) {
      search->RemoveResults(keys);
    }
    search::SearchIndexUtil::RemoveIndex(account, changes.removed);
    PublishRemoved(account, changes.removed);
  }
  if (!changes.saved.empty()) {
    std::vector<int64_t> ids;
    for (const entity::MailMetaPtr& mail : changes.saved) ids.push_back(mail->LocalId);
    // A saved mail is announced as deleted and then as updated: for a saved mail 7, observers get
    // the key {account, 7} in OnMailsDeleted, and its new meta in OnMailsUpdated.
    PublishRemoved(account, ids);
    UpdateCaches(list, changes.saved);
    list->AddMails(changes.saved);
    search::SearchIndexUtil::AddIndex(account, changes.saved);
    notify::MailNotification::GetList()->Notify(&Observer::OnMailsUpdated, account, changes.saved);
  }
  // Marked mails keep their places, so they are neither dropped from lists nor indexed again.
  if (!changes.marked.empty()) {
    UpdateCaches(list, changes.marked);
    notify::MailNotification::GetList()->Notify(&Observer::OnMailMetasChanged, changes.marked);
  }
  MailboxUtil::GetMailboxUnreads(account);
}

}  // namespace qx
