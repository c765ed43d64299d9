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
// nothing is left out. UI thread.
class SyncMail {
 public:
  static void MarkFlagged(entity::MailMetas mails);
  static void MarkUnflagged(entity::MailMetas mails);
  static void MarkRead(entity::MailMetas mails);
  static void MarkUnread(entity::MailMetas mails);
  static void DeleteMails(entity::MailMetas mails);             // for good
  static void Mark(entity::SyncType type, MailsInParts mails);  // the first four

  // Very many mails of one account, of which this thread need not know more than how to find them: `select` runs on
  // QX_DB, and names those first that are to be changed first. What is not done when the client ends is done after the
  // next start, by GoOn.
  using SelectCallback = std::function<std::vector<int64_t>()>;
  // mailboxes: where they lie, when that is known; others can be listed meanwhile.
  static void ChangeMany(int64_t account, entity::SyncType type, const std::string& target, SelectCallback select,
                         std::vector<std::string> mailboxes = {});
  static void GoOn(int64_t account);
};

// Into another mailbox of their account.
void MarkMoved(entity::MailMetas mails, const std::string& target);

// The server has them no more. It learns nothing, and backups are not spared; see also RemoveVanishedMails.
void RemoveMailsCompletely(int64_t account, const std::vector<int64_t>& mails);

// The user says that what these senders write to the account is advertising, or that it is none.
void MarkPromotion(int64_t account, const std::set<std::string>& senders);
void UnmarkPromotion(int64_t account, const std::set<std::string>& senders);

}  // namespace qx
