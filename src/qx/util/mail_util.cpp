#include "qx/util/mail_util.h"

#include <algorithm>
#include <tuple>

#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "quorvane/notify/notification_center.h"
#include "qx/search/search_index_util.h"

namespace qx {
namespace {

auto StatusOf(const entity::MailMeta& mail) {
  return std::tie(mail.Unread, mail.Starred, mail.Replied, mail.Forwarded);
}

}  // namespace

entity::MailMetas MailUtil::FilterMailsByMailbox(const entity::MailMetas& mails, const std::set<std::string>& mailboxes,
                                                 bool include) {
  if (mailboxes.empty()) return mails;
  entity::MailMetas filtered;
  std::ranges::copy_if(mails, std::back_inserter(filtered),
                       [&](const entity::MailMetaPtr& mail) { return mailboxes.contains(mail->Mailbox) == include; });
  return filtered;
}

void MailUtil::SortMailsByDate(entity::MailMetas* mails, bool newest_first) {
  const auto order = [](const entity::MailMetaPtr& mail) { return std::pair(mail->ReceivedDate, mail->LocalId); };
  if (newest_first) {
    std::ranges::sort(*mails, std::greater(), order);
  } else {
    std::ranges::sort(*mails, std::less(), order);
  }
}

void MailUtil::UpdateCachedMailStatus(int64_t account, const entity::MailMetas& records, entity::MailMetas* moved,
                                      entity::MailMetas* changed) {
  cache::MailListCache* const cache = cache::GetMailListCache(account);
  if (!cache) return;
  for (const entity::MailMetaPtr& record : records) {
    const entity::MailMetaPtr cached = cache->GetMail(record->LocalId);
    if (!cached) continue;
    const bool is_moved = cached->Mailbox != record->Mailbox;
    if (!is_moved && StatusOf(*cached) == StatusOf(*record)) continue;
    const auto updated = std::make_shared<entity::MailMeta>(*cached);
    updated->Mailbox = record->Mailbox;
    std::tie(updated->Unread, updated->Starred, updated->Replied, updated->Forwarded) = StatusOf(*record);
    cache->UpdateMail(updated);
    (is_moved ? moved : changed)->push_back(updated);
  }
}

void MailUtil::HandleMovedMails(int64_t account, const entity::MailMetas& moved) {
  if (moved.empty()) return;
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsMoved, moved);
  search::SearchIndexUtil::MoveIndex(account, moved);
}

}  // namespace qx
