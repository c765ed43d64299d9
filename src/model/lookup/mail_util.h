#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/search_hit.h"

namespace qx {

// Functions over mail records, and over those that the caches hold. UI thread.
class MailUtil {
 public:
  static std::string GetConversationId(const entity::MailMeta& mail);       // "": it stands alone
  static std::string GetConversationSubject(const entity::MailMeta& mail);  // without "Re:", "Fwd:" and their kin
  // Sorts new mails into those that join a shown conversation and the others.
  static void SplitConversationMails(int64_t account, const entity::MailMetas& shown, const entity::MailMetas& added,
                                     entity::MailMetas* joining, entity::MailMetas* others);
  // The mails of `mailbox` and the account's own sent mails.
  static entity::MailMetas FilterConversationMails(int64_t account, const std::string& mailbox,
                                                   const entity::MailMetas& mails);
  static bool IsRemoveWebmailAdTail(const entity::MailMeta& mail);  // what its service adds below it is not shown
  static bool IsTimedMail(const entity::MailMetaPtr& mail);  // waits for its delivery time in the outbox or as a draft

  // The mails whose mailbox is (include) or is not in the set; an empty set takes all.
  static entity::MailMetas FilterMailsByMailbox(const entity::MailMetas& mails, const std::set<std::string>& mailboxes,
                                                bool include);
  static void SortMailsByDate(entity::MailMetas* mails, bool newest_first);  // ReceivedDate, then id

  // Tells the observers and the search index about mails that were found in another mailbox.
  static void HandleMovedMails(int64_t account, const entity::MailMetas& moved);
};

// Adds one record for each recipient (To, Cc, Bcc), or for each sender, with the mail's date in seconds.
void CollectMailAddresses(const entity::MailMetas& mails, bool recipients, std::vector<MatchContactResult>* matches);

}  // namespace qx
