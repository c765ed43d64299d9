#pragma once

#include <cstdint>
#include <deque>
#include <set>
#include <string>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "entity/mailbox.h"

namespace qx {

// Brings the mailboxes of an account into step with the server, as many at once as that has connections for: those that
// it is told of, then those in which the server has something else than it had when they last agreed. At last folders
// come and go as there. NewMailNotifier tells of new mails.
class MailNotificationFlow final : public MissionComplete {
 public:
  explicit MailNotificationFlow(int64_t account) : account_(account) {}
  void StartFetch(bool push, entity::Mailboxes mailboxes);  // also while it runs
  void Abort(const shared::ErrorPtr&) { Finish(); }

 private:
  enum Look { kNone, kWhereItCostsNothing, kEverywhere };  // more and more
  void Next();
  bool StartNext();  // false: there is none, or those that run are enough
  size_t CountAtOnce() const;
  void DidBringIntoStep(const entity::Mailbox& mailbox, const shared::ErrorPtr& error);
  void GoFurther();
  void LookForChanges(bool everywhere);
  void DidLookForChanges(bool everywhere, const shared::ErrorPtr& error, const entity::Mailboxes& changed);
  void DidHear(const shared::ErrorPtr& error) const;  // of the server
  void Finish();

  const int64_t account_;
  bool push_ = false;
  Look look_ = kNone;  // for changes in other mailboxes, when the queue is empty
  bool looking_ = false;
  bool starting_ = false;
  bool looked_everywhere_ = false;
  std::deque<entity::Mailbox> queue_;
  std::set<std::string> stepping_;  // mailboxes
};

// One at a time for each account.
class MailNotificationFlowScheduler final : public FlowScheduler {
 public:
  // push: the server has told that there is something in the inbox, which comes first then. Without mailboxes: in all
  // where something has changed; those of which a server tells only when it is asked for each wait for the next poll.
  void StartFetch(int64_t account, bool push, const entity::Mailboxes& mailboxes = {});
  // The disk may have room again long before the next poll.
  void FetchLater(const entity::Mailbox& mailbox);
  bool IsRunning(int64_t account) const { return flows_.Find(account); }
  void OnAccountEvent(const entity::AccountMeta& account) override { flows_.AbortAccount(account.id, nullptr); }

 private:
  FlowTable<int64_t, MailNotificationFlow> flows_;
  std::set<MailboxKey> resting_;  // until they are fetched again
  platform::WeakBinder weak_;
};

}  // namespace qx
