/*
 * Answers questions about mail records: which conversation or folder a mail belongs to, whether it
 * waits for delivery, how a list is ordered. Some answers need only the record, others also the
 * cached account, its folders or the app settings. The lists hold shared pointers, so filtering
 * and sorting rearrange pointers and leave the records as they are. A move is passed on to the
 * mail observers first and to the search index after them.
 */
#include "model/lookup/mail_util.h"

#include <algorithm>
#include <tuple>

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "shared/mail_subject.h"

namespace qx {
namespace {

// The account wrote it to itself alone.
bool IsOwnNote(const std::string& address, const entity::MailMeta& mail) {
  const auto& recipients = mail.Tos.items();
  // One more recipient, even in Cc or Bcc, makes it an ordinary mail. The size is checked before
  // front(), which must not be called on an empty list.
  return platform::EqualsIgnoringCase(mail.Froms.mail, address) && recipients.size() == 1 &&
         platform::EqualsIgnoringCase(recipients.front().mail, address) && mail.Ccs.items().empty() &&
         mail.Bccs.items().empty();
}

}  // namespace

std::string MailUtil::GetConversationId(const entity::MailMeta& mail) {
  return mail.Topicid.empty() ? mail.MessageId : mail.Topicid;
}

std::string MailUtil::GetConversationSubject(const entity::MailMeta& mail) {
  return shared::StripSubject(mail.Subject);
}

// Appends to both lists without clearing them and keeps the order of `added`. A note to oneself
// goes to `others` even if its conversation is shown.
void MailUtil::SplitConversationMails(int64_t account, const entity::MailMetas& shown, const entity::MailMetas& added,
                                      entity::MailMetas* joining, entity::MailMetas* others) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  std::set<std::string> conversations;
  for (const entity::MailMetaPtr& mail : shown) conversations.insert(GetConversationId(*mail));
  // Mails without any id share the empty string; left in, it would join unrelated mails into one
  // conversation.
  conversations.erase("");
  for (const entity::MailMetaPtr& mail : added) {
    const bool joins = conversations.contains(GetConversationId(*mail)) && !(meta && IsOwnNote(meta->email, *mail));
    (joins ? joining : others)->push_back(mail);
  }
}

entity::MailMetas MailUtil::FilterConversationMails(int64_t account, const std::string& mailbox,
                                                    const entity::MailMetas& mails) {
  // The set has at least one entry, so the rule that an empty set takes all mails does not apply
  // here.
  return FilterMailsByMailbox(mails, {mailbox, cache::GetMailboxByType(account, entity::kSent).Id}, true);
}

bool MailUtil::IsRemoveWebmailAdTail(const entity::MailMeta& mail) {
  return entity::TraitsOf(mail.account_kind).adds_advertising && config::GetAppBool("RemoveWebmailAdTail");
}

bool MailUtil::IsTimedMail(const entity::MailMetaPtr& mail) {
  if (!mail->IsScheduleDelivery()) return false;
  // A folder that is not cached reads as type 0, and the mail then does not count as timed.
  const int type = MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox);
  return type == entity::kOutbox || type == entity::kDrafts;
}

entity::MailMetas MailUtil::FilterMailsByMailbox(const entity::MailMetas& mails, const std::set<std::string>& mailboxes,
                                                 bool include) {
  if (mailboxes.empty()) return mails;
  entity::MailMetas filtered;
  // Comparing with `include` covers both cases: with the set {A}, a mail in B yields false, so it
  // is kept if include is false and dropped if it is true.
  std::ranges::copy_if(mails, std::back_inserter(filtered),
                       [&](const entity::MailMetaPtr& mail) { return mailboxes.contains(mail->Mailbox) == include; });
  return filtered;
}

void MailUtil::SortMailsByDate(entity::MailMetas* mails, bool newest_first) {
  // The id settles equal dates, as this sort is not stable. Dates 5, 5, 9 with ids 1, 2, 3 give
  // the ids 3, 2, 1 with the newest first.
  const auto order = [](const entity::MailMetaPtr& mail) { return std::pair(mail->ReceivedDate, mail->LocalId); };
  if (newest_first) {
    std::ranges::sort(*mails, std::greater(), order);
  } else {
    std::ranges::sort(*mails, std::less(), order);
  }
}

void MailUtil::HandleMovedMails(int64_t account, const entity::MailMetas& moved) {
  if (moved.empty()) return;
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsMoved, moved);
  search::SearchIndexUtil::MoveIndex(account, moved);
}

// Appends without merging: an address found in several mails or lists gets a record each time.
void CollectMailAddresses(const entity::MailMetas& mails, bool recipients, std::vector<MatchContactResult>* matches) {
  for (const entity::MailMetaPtr& mail : mails) {
    const auto add = [&](const entity::MailAddress& address) {
      matches->push_back({.AccountId = mail->account_id,
                          .Name = address.name,
                          .Email = address.mail,
                          .Date = mail->ReceivedDate / 1000});
    };
    if (recipients) {
      for (const entity::AddressList* list : {&mail->Tos, &mail->Ccs, &mail->Bccs}) std::ranges::for_each(*list, add);
    } else {
      add(mail->Froms);
    }
  }
}

}  // namespace qx
