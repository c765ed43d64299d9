/*
 * Brings the cached mail records in line with changes and then tells the mail observers, so that
 * lists redraw from the new state. Records are changed through cache::ChangeCachedRecord, whose
 * null result is taken to mean that the mail is not cached. Most functions collect the changed
 * records and send one notification for all of them, or none if nothing changed. A saved mail also
 * goes to the mail list, the search index and the unread count.
 */
#include "model/lookup/update_cache.h"

#include "entity/account_traits.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/send_status_cache.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/notify/notification_center.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using Observer = notify::MailNotification::Observer;

// The argument types are deduced from the event alone, which lets callers pass braced lists and
// nullptr.
template <class... Args>
void NotifyMails(std::function<void(Args...)> Observer::*event, const std::type_identity_t<Args>&... args) {
  notify::MailNotification::GetList()->Notify(event, args...);
}

void ApplyChange(const entity::SyncInfo& change, entity::MailMeta* mail) {
  switch (change.Type) {
    case entity::kStarMail:
    case entity::kUnstarMail:
      mail->Starred = change.Type == entity::kStarMail;
      break;
    case entity::kReadMail:
    case entity::kUnreadMail:
      mail->Unread = change.Type == entity::kUnreadMail;
      break;
    case entity::kMarkReplied:
      mail->Replied = true;
      break;
    // Only a valid server id or a lost one is replaced; any other value of RemoteId survives the
    // move.
    case entity::kMoveMail:
      mail->Mailbox = change.MailboxDest;
      // There the old id is another mail's.
      if (entity::TraitsOf(mail->account_kind).moves_change_ids &&
          (storage::IsValidRemoteId(mail->RemoteId) || mail->RemoteId == entity::kIdLost)) {
        mail->RemoteId = entity::kIdOnItsWay;
      }
      break;
    default:
      break;
  }
}

// Each pair of opposite flags touches its field only if one of them is given. kSetRead alone
// enters the first line and yields false for Unread; with both, kSetUnread wins.
void ApplyFlags(uint32_t flags, entity::MailMeta* mail) {
  if (flags & (kSetUnread | kSetRead)) mail->Unread = flags & kSetUnread;
  if (flags & (kSetStarred | kClearStarred)) mail->Starred = flags & kSetStarred;
  if (flags & kSetReplied) mail->Replied = true;
  if (flags & kSetForwarded) mail->Forwarded = true;
  if (flags & (kSetHasAttachments | kClearHasAttachments)) mail->HasAttachments = flags & kSetHasAttachments;
  if (flags & kSetHasCalendar) mail->has_calendar = true;
  if (flags & kSetOnlyHere) mail->RemoteId = entity::kOnlyHere;
}

}  // namespace

// Applies the changes in their order and returns the moved mails. `known` supplies records for
// mails that are not cached; a change to a mail found in neither place is left out of the
// notifications, unless it is a deletion.
entity::MailMetas UpdateCache(const std::vector<entity::SyncInfo>& changes, const entity::MailMetas& known) {
  std::map<entity::MailKey, entity::MailMetaPtr> records;
  for (const entity::MailMetaPtr& mail : known) records[mail->key()] = mail;
  entity::MailMetas moved, changed;
  std::vector<entity::MailKey> deleted;
  for (const entity::SyncInfo& change : changes) {
    const entity::MailKey key{change.account_id, change.MailId};
    if (change.Type == entity::kDeleteMail) {
      // Deletions need no record: the key goes to the cache and to the observers whether or not
      // the mail was cached.
      deleted.push_back(key);
      continue;
    }
    entity::MailMetaPtr mail =
        cache::ChangeCachedRecord(key, [&](entity::MailMeta* cached) { ApplyChange(change, cached); });
    if (const auto record = records.find(key); !mail && record != records.end()) {
      // The caller's record is shared, so the change is made on a copy.
      const auto copy = std::make_shared<entity::MailMeta>(*record->second);
      ApplyChange(change, copy.get());
      mail = copy;
    }
    if (mail) (change.Type == entity::kMoveMail ? moved : changed).push_back(mail);
  }
  // Done before the first notification, so observers that read the cache no longer find the
  // deleted mails.
  cache::RemoveCachedMails(deleted);
  if (!changed.empty()) NotifyMails(&Observer::OnMailMetasChanged, changed);
  if (!moved.empty()) NotifyMails(&Observer::OnMailsMoved, moved);
  if (!deleted.empty()) NotifyMails(&Observer::OnMailsDeleted, deleted);
  return moved;
}

void UpdateCachedFlags(const std::vector<entity::MailKey>& mails, uint32_t flags) {
  entity::MailMetas changed;
  for (const entity::MailKey& key : mails) {
    const entity::MailMetaPtr mail =
        cache::ChangeCachedRecord(key, [flags](entity::MailMeta* cached) { ApplyFlags(flags, cached); });
    // Mails that are not cached are skipped; no record is made for them.
    if (mail) changed.push_back(mail);
  }
  if (!changed.empty()) NotifyMails(&Observer::OnMailMetasChanged, changed);
}

void UpdateSummaries(int64_t account, const std::map<int64_t, std::string>& summaries) {
  entity::MailMetas changed;
  for (const auto& [id, summary] : summaries) {
    const entity::MailMetaPtr mail = cache::ChangeCachedRecord({account, id}, [&](entity::MailMeta* cached) {
      // Each record gets a new string instead of a change to the old one, which others may still
      // hold.
      cached->Summary = std::make_shared<const std::string>(summary);
    });
    if (mail) changed.push_back(mail);
  }
  if (!changed.empty()) NotifyMails(&Observer::OnMailMetasChanged, changed);
}

void UpdateReadReceiptState(const entity::MailKey& mail, int state) {
  const entity::MailMetaPtr changed = cache::ChangeCachedRecord(
      mail, [state](entity::MailMeta* cached) { cached->DispositionNotifycationSent = state; });
  if (changed) NotifyMails(&Observer::OnMailMetasChanged, {changed});
}

void OnMailSaved(const entity::MailMetaPtr& mail) {
  // Without a positive id there is no key under which the mail could be found, so nothing is told.
  if (mail->LocalId <= 0) return;
  const int64_t account = mail->account_id;
  // Sent for a mail that stays as well, which is announced again below; only the Deleted branch
  // makes the removal last.
  NotifyMails(&Observer::OnMailsDeleted, {mail->key()});  // lists drop what they showed
  if (mail->Deleted) {
    cache::RemoveCachedMails({mail->key()});
    search::SearchIndexUtil::RemoveIndex(account, {mail->LocalId});
    return;
  }
  // The cached record, the list and the index are brought up to date before OnMailsUpdated, so
  // that observers find the new state.
  cache::ChangeCachedRecord(mail->key(), [&](entity::MailMeta* cached) { *cached = *mail; });
  if (cache::MailListCache* const list = cache::GetMailListCache(account)) list->AddMails({mail});
  search::SearchIndexUtil::AddIndex(account, {mail});
  NotifyMails(&Observer::OnMailsUpdated, account, {mail}, nullptr);
  MailboxUtil::GetMailboxUnreads(account);
}

void NotifySendStatus(const std::map<entity::MailKey, int64_t>& states) {
  // The cache comes first, so that an observer which reads it during the calls below gets the new
  // states, also those of mails not yet announced.
  cache::GetSendStatusCache()->UpdateSendStatus(states);
  for (const auto& [mail, state] : states) {
    notify::SendNotification::GetList()->Notify(&notify::SendNotification::Observer::OnSendStatusChanged,
                                                mail.account_id, mail.mail_id, static_cast<int>(state));
  }
}

}  // namespace qx
