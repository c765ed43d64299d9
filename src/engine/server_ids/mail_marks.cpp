/*
 * Brings the caches in line with marks that the store has just taken, without undoing what the
 * user did in the meantime. PublishMarks starts from the stored marks, replays the queued changes
 * over them, writes the result into the cached records and notifies once for all that were found.
 */
#include "engine/server_ids/mail_marks.h"

#include <map>

#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/notify/notification_center.h"
#include "storage/mail/sync_cache.h"

namespace qx {

void MailMarks::WriteTo(entity::MailMeta* mail) const {
  mail->Unread = unread;
  mail->Starred = starred;
  mail->Replied = replied;
}

bool MailMarks::Overlay(const entity::SyncInfo& change) {
  switch (change.Type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      starred = change.Type == entity::kStarMail;
      return true;
    case entity::kReadMail:
    case entity::kUnreadMail:
      unread = change.Type == entity::kUnreadMail;
      return true;
    case entity::kMarkReplied:
      replied = true;
      return true;
    default:
      return false;
  }
}

void AddQueuedChanges(int64_t account, std::vector<entity::SyncInfo>* changes) {
  storage::SyncCache::Changes queued;
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->GetAll(&queued);
  changes->insert(changes->end(), queued.begin(), queued.end());
}

void PublishMarks(int64_t account, const entity::MailMetas& changed) {
  if (changed.empty()) return;
  std::vector<entity::SyncInfo> queued;
  AddQueuedChanges(account, &queued);
  std::map<int64_t, MailMarks> marks;
  for (const entity::MailMetaPtr& mail : changed) marks.emplace(mail->LocalId, MailMarks(*mail));
  // Runs in queue order, so the last change of a mark wins: stored as unread, then queued as read
  // and as unread again, the mail ends unread. Changes of other mails are skipped.
  for (const entity::SyncInfo& change : queued) {
    if (const auto known = marks.find(change.MailId); known != marks.end()) known->second.Overlay(change);
  }
  entity::MailMetas cached;
  for (const auto& [mail, mark] : marks) {
    const auto record = cache::ChangeCachedRecord({account, mail}, [&](entity::MailMeta* meta) { mark.WriteTo(meta); });
    // A mail that yields no record has nothing to announce; the unread count below is renewed all
    // the same.
    if (record) cached.push_back(record);
  }
  if (!cached.empty()) {
    notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailMetasChanged, cached);
  }
  MailboxUtil::GetMailboxUnreads(account);
}

}  // namespace qx
