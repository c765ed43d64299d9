#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "entity/mailbox.h"

namespace qx {

// What is often asked of the cached folders. UI thread.
class MailboxUtil {
 public:
  static int GetMailboxType(int64_t account, const std::string& mailbox);   // 0: unknown
  static bool IsOutgoingMailboxType(int type);                              // what the user writes and has sent
  static bool IsRemindEnabled(const entity::Mailbox& mailbox);              // new mail in it is announced
  static entity::Mailboxes GetWatchedMailboxes(int64_t account);            // where new mail is looked for
  static std::set<std::string> GetStarExcludedMailboxIds(int64_t account);  // whose mails the starred view leaves out

  // Counts unread mails in the store and tells the mail observers. Cheap to call often.
  static void GetMailboxUnreads(int64_t account);
  static void GetMailboxUnreads(const entity::Mailbox& mailbox);
};

}  // namespace qx
