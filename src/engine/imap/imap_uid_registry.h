#pragma once

#include <map>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "protocol/imap/imap_results.h"

namespace qx {

// What messages the server had at the last look, so that older pages need no new one.
class IMAPUidRegistry final : public FlowScheduler {
 public:
  void Store(const MailboxKey& mailbox, const mail::UidResult& messages) { messages_[mailbox] = messages; }
  void Forget(const MailboxKey& mailbox) { messages_.erase(mailbox); }
  const mail::UidResult* Find(const MailboxKey& mailbox) const;  // null: not known
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  std::map<MailboxKey, mail::UidResult> messages_;
};

}  // namespace qx
