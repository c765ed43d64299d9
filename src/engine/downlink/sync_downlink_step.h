#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Base of the flows that compare the stored mails of one mailbox with those on its server. Who asks while one runs is
// answered with the others.
class SyncDownlinkStep : public MissionComplete, public PriorFlow {
 public:
  explicit SyncDownlinkStep(const entity::Mailbox& mailbox) : mailbox_(mailbox) {}
  void Run(DoneCallback done);
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  virtual void Start() = 0;
  void Finish(const shared::ErrorPtr& error);

  const entity::Mailbox mailbox_;

 private:
  std::vector<DoneCallback> callbacks_;
};

// What other clients did to mails: one flow at a time for each mailbox, and any number for chosen mails.
class SyncDownlinkMailFlowScheduler final : public FlowScheduler {
 public:
  // All mails of the mailbox. One that runs may have looked before the last change: another one follows it.
  void Start(const entity::Mailbox& mailbox, int priority, DoneCallback done);
  void SyncMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails, int priority, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  void DidSync(const entity::Mailbox& mailbox, int priority);

  FlowTable<MailboxKey, SyncDownlinkStep> flows_;
  std::map<MailboxKey, std::vector<DoneCallback>> waiting_;  // for the next flow of the mailbox
  FlowTable<MailboxKey, SyncDownlinkStep> chosen_;           // by a number of their own
  int64_t last_chosen_ = 0;
};

}  // namespace qx
