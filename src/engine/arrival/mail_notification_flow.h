#pragma once

#include <cstdint>
#include <deque>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "entity/mailbox.h"

namespace qx {

// Looks for new mail in the mailboxes of an account, one after the other. NewMailNotifier tells what was found.
class MailNotificationFlow final : public MissionComplete {
 public:
  explicit MailNotificationFlow(int64_t account) : account_(account) {}
  void StartFetch(bool push, const entity::Mailboxes& mailboxes);
  // The server has told of more. What was listed already is listed again.
  void AddPush(const entity::Mailboxes& mailboxes);
  void Abort(const shared::ErrorPtr&) { Finish(); }

 private:
  entity::Mailboxes ChooseMailboxes(bool push, entity::Mailboxes mailboxes) const;
  void FetchNext();
  void DidListMailbox(const entity::Mailbox& mailbox, const shared::ErrorPtr& error);
  void Finish();

  const int64_t account_;
  bool push_ = false;
  std::deque<entity::Mailbox> queue_;
};

// One at a time for each account.
class MailNotificationFlowScheduler final : public FlowScheduler {
 public:
  // push: the server has told that there is something. Without mailboxes: in all where new mail may come, for a push in
  // those that matter to the user now.
  void StartFetch(int64_t account, bool push, const entity::Mailboxes& mailboxes = {});
  void OnAccountEvent(const entity::AccountMeta& account) override { flows_.AbortAccount(account.id, nullptr); }

 private:
  FlowTable<int64_t, MailNotificationFlow> flows_;
};

}  // namespace qx
