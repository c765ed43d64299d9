#pragma once

#include <map>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "protocol/imap/imap_results.h"

namespace qx {

// What messages the server had at the last look, so that older pages need no new one.
class IMAPUidRegistry final : public FlowScheduler {
 public:
  void Store(const MailboxKey& mailbox, const mail::UidResult& messages) { messages_[mailbox] = {messages, true}; }
  void Forget(const MailboxKey& mailbox) { messages_.erase(mailbox); }
  const mail::UidResult* Find(const MailboxKey& mailbox) const;       // null: not known
  void DidAgree(const MailboxKey& mailbox);                           // with its server
  const mail::UidResult* FindNewer(const MailboxKey& mailbox) const;  // null: nobody has looked since they agreed
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  struct Look {
    mail::UidResult messages;
    bool is_newer = true;  // than the last agreement
  };
  std::map<MailboxKey, Look> messages_;
};

}  // namespace qx
