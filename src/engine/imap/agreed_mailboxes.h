#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "entity/mailbox.h"

namespace qx {

// Which IMAP mailboxes agree with their server: what it tells of them now is what it told when they were compared
// (storage::AgreedStatus). UI thread.
class AgreedMailboxes final : public FlowScheduler {
 public:
  // Of mailboxes of one account those that have changed there. It takes one question for all.
  using Callback = std::function<void(const shared::ErrorPtr& error, const entity::Mailboxes& changed)>;
  void FindChanged(const entity::Mailboxes& mailboxes, int priority, const Callback& callback);

  void DidCompare(const MailboxKey& mailbox);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  // Where the server does not count changes, marks may change without a trace in what it tells.
  bool WasComparedLately(const MailboxKey& mailbox) const;

  std::map<MailboxKey, int64_t> compared_at_;  // ticks
  platform::WeakBinder weak_;
};

}  // namespace qx
