#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "model/lookup/flow_types.h"

namespace qx {

// Pages of a mailbox whose conversations are whole: flat lists of mails, newest first, the own sent mails of a
// conversation among them. Neighbouring pages may hold the same mail. UI thread.
class ListSessionService {
 public:
  // `count` conversations from the store, older than `before` (ms; 0 from the newest). filter: a MailFilter, which
  // chooses conversations, not their members.
  static void ListSessions(const entity::Mailbox& mailbox, int64_t before, int count, int filter,
                           ListMailCallback callback);
  // ListOldMails, completed from the store.
  static void ListOldSessions(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
                              ListMailCallback callback, ProgressCallback progress = {});
  // Brings the mailbox up to date with its server; what is listed comes completed, and still before the later answers.
  static void DownlinkNewSessions(const entity::Mailbox& mailbox, int priority, SyncDownlinkCallbacks callbacks);
  // New mails together with the stored members of their conversations. When the store cannot be read, as they came.
  static void GroupNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                            std::function<void(const entity::MailMetas& mails)> callback);
  // The same where these members, in whatever folder, have been read already.
  static entity::MailMetas GroupNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                                         const entity::MailMetas& members);
  // The other stored mails of their conversations. mailboxes empty: anywhere. QX_DB.
  static entity::MailMetas ReadMembers(int64_t account, const entity::MailMetas& mails,
                                       const std::set<std::string>& mailboxes);
};

}  // namespace qx
