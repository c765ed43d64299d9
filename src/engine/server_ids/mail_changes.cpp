/*
 * Spreads the outcome of a stored transaction through the caches, the search index and the
 * observers. PublishMailChanges goes from new versions to removals, then to saved mails and reply
 * flags, and asks for the unread count at the end. PublishRestoredMails updates the cached list
 * before it tells the observers, so that they find the mails there.
 */
#include "engine/server_ids/mail_changes.h"

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

std::vector<entity::MailKey> MakeKeys(int64_t account, const std::vector<int64_t>& mails) {
  std::vector<entity::MailKey> keys;
  for (const int64_t mail : mails) keys.push_back({account, mail});
  return keys;
}

}  // namespace

NewVersionNotification* NewVersionNotification::GetList() {
  return platform::Lazy<NewVersionNotification>::Get();
}

void PublishMailChanges(int64_t account, const storage::MailChanges& changes) {
  if (!cache::GetAccount(account)) return;  // it went meanwhile
  for (const entity::MailMetaPtr& mail : changes.saved) {
    // earlier leads from the id that a mail has now to the one it had: with 12 -> 7, observers get
    // key 7 and mail 12. Without an entry the id has stayed, and the key carries it.
    const auto before = changes.earlier.find(mail->LocalId);
    const entity::MailKey key{account, before == changes.earlier.end() ? mail->LocalId : before->second};
    NewVersionNotification::GetList()->Notify(&NewVersionObserver::OnNewVersion, key, mail);
  }
  std::vector<entity::SyncInfo> removals;
  for (const int64_t mail : changes.removed) {
    removals.push_back({.account_id = account, .MailId = mail, .Type = entity::kDeleteMail});
  }
  UpdateCache(removals);
  search::SearchIndexUtil::RemoveIndex(account, changes.removed);
  for (const entity::MailMetaPtr& mail : changes.saved) OnMailSaved(mail);
  UpdateCachedFlags(MakeKeys(account, changes.replied), kSetReplied);
  UpdateCachedFlags(MakeKeys(account, changes.forwarded), kSetForwarded);
  // Comes last, so that the count is renewed after the caches have taken the changes.
  MailboxUtil::GetMailboxUnreads(account);
}

void PublishRestoredMails(int64_t account, const entity::MailMetas& mails) {
  if (mails.empty()) return;
  // An account without a list cache skips this step alone; folders, observers and the count still
  // follow.
  if (cache::MailListCache* const cache = cache::GetMailListCache(account)) {
    for (const entity::MailMetaPtr& mail : mails) cache->UpdateMail(mail);
  }
  MailUtil::HandleMovedMails(account, mails);
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsUpdated, account, mails,
                                              nullptr);
  MailboxUtil::GetMailboxUnreads(account);
}

}  // namespace qx
