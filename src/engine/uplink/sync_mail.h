#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "engine/uplink/changes_in_parts.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// What the user does to mails, everywhere: in the store, on the server (at once or when it can be reached), in the
// caches, in the search index, and the observers are told. The mails may belong to several accounts; what would change
// nothing is left out. What the user can take back goes through RevocableMove. UI thread.
class SyncMail {
 public:
  static void MarkFlagged(entity::MailMetas mails);
  static void MarkUnflagged(entity::MailMetas mails);
  static void MarkRead(entity::MailMetas mails);
  static void MarkUnread(entity::MailMetas mails);
  static void DeleteMails(entity::MailMetas mails);             // for good
  static void Mark(entity::SyncType type, MailsInParts mails);  // the first four
};

// Into another mailbox of their account.
void MarkMoved(entity::MailMetas mails, const std::string& target);

// The server has them no more. It learns nothing, and backups are not spared; see also RemoveVanishedMails.
void RemoveMailsCompletely(int64_t account, const std::vector<int64_t>& mails);

// The user says that what these senders write to the account is advertising, or that it is none.
void MarkPromotion(int64_t account, const std::set<std::string>& senders);
void UnmarkPromotion(int64_t account, const std::set<std::string>& senders);

}  // namespace qx
