#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "entity/folder_status.h"
#include "entity/mailbox.h"

namespace qx {

// Which IMAP mailboxes agree with their server: what it tells of them now is what it told when they were compared
// (storage::AgreedStatus). UI thread.
class AgreedMailboxes final : public FlowScheduler {
 public:
  // Of mailboxes of one account those that have changed there. It takes one question for all; a server that cannot
  // answer that is asked for each, or, unless `all`, for none.
  using Callback = std::function<void(const shared::ErrorPtr& error, const entity::Mailboxes& changed)>;
  void FindChanged(const entity::Mailboxes& mailboxes, bool all, int priority, const Callback& callback);

  // What the server has told of a mailbox that has changed, once. Without a uid_validity: nothing.
  entity::FolderStatus TakeNews(const MailboxKey& mailbox);
  void DidCompare(const MailboxKey& mailbox);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  // Where the server does not count changes, marks may change without a trace in what it tells.
  bool WasComparedLately(const MailboxKey& mailbox) const;

  std::map<MailboxKey, int64_t> compared_at_;  // ticks
  std::map<MailboxKey, entity::FolderStatus> news_;
  platform::WeakBinder weak_;
};

}  // namespace qx
