#pragma once

#include <functional>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "entity/account_traits.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/exit_manager.h"

namespace qx {

// What is synchronised along with a mailbox, and has its flows elsewhere. Their owners fill these; an empty one is
// passed over. Each that gets a callback answers it once. UI thread.
struct SyncDownlinkHooks {
  using Step = std::function<void(int64_t account, DoneCallback done)>;
  static SyncDownlinkHooks* GetInstance() { return platform::Lazy<SyncDownlinkHooks>::Get(); }

  Step sync_webmail_settings;  // for every kind of account but POP3
  Step sync_pop_accounts;      // those that a webmail server collects into its inbox; nobody waits for it
  Step sync_contacts;          // nobody waits for it
  Step uplink_promotion_list;  // the only one whose failure ends the run
  Step downlink_promotion_list;
  std::function<void()> sync_signatures_once;  // after each run with a listing
};

// Brings one mailbox up to date with its server, and the server with it. Each step is a flow of its own; the first one
// that fails ends the run, but for the uplink, which tries again by itself. POP3 has only the listing
// and the hooks.
class SyncDownlinkFlow : public MissionComplete {
 public:
  SyncDownlinkFlow(const entity::Mailbox& mailbox, int priority) : mailbox_(mailbox), priority_(priority) {}
  // Who comes while it runs gets the answers that are still to come.
  void Start(SyncDownlinkCallbacks callbacks);
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  virtual void ListNewMails();
  virtual void SyncSignatures();
  void DidListNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult& result);

 private:
  using Step = void (SyncDownlinkFlow::*)();
  const entity::AccountTraits& Traits() const { return entity::TraitsOf(mailbox_.account_kind); }
  DoneCallback Then(Step next);  // or the end, with the error
  DoneCallback ThenAnyway(Step next);
  void RunHook(const SyncDownlinkHooks::Step& hook, DoneCallback done) const;

  // The steps, in the order in which they run.
  void DoSyncFolders();
  void DoSyncLocalFolders();
  void DidSyncLocalFolders(bool created_any, const shared::ErrorPtr& error);
  void DoListNewMails() { ListNewMails(); }
  void DoSyncMails();
  void DoUplink();
  void DoSyncWebmailSettings();
  void DoSyncContacts();
  void DoUplinkPromotionList();
  void DoDownlinkPromotionList();
  void DoUploadImportedMails();
  void Finish(const shared::ErrorPtr& error);

  const entity::Mailbox mailbox_;
  const int priority_;
  int64_t start_time_ = 0;  // ticks
  std::vector<SyncDownlinkCallbacks> callbacks_;
};

// Without the listing: for a mailbox whose new mails come anyway.
class SyncDownlinkExFlow final : public SyncDownlinkFlow {
 public:
  using SyncDownlinkFlow::SyncDownlinkFlow;

 private:
  void ListNewMails() override { DidListNewMails(nullptr, {}, {}); }
  void SyncSignatures() override {}
};

// One run at a time for each mailbox.
template <class Flow>
class SyncDownlinkScheduler final : public FlowScheduler {
 public:
  void Start(const entity::Mailbox& mailbox, int priority, SyncDownlinkCallbacks callbacks) {
    Flow* flow = flows_.Find(mailbox);
    if (!flow) flow = flows_.Add(mailbox, std::make_shared<Flow>(mailbox, priority));
    flow->Start(std::move(callbacks));
  }
  void OnAccountEvent(const entity::AccountMeta& account) override {
    flows_.AbortAccount(account.id, MakeNoAccountError("qx::SyncDownlinkFlow"));
  }

 private:
  FlowTable<MailboxKey, Flow> flows_;
};
using SyncDownlinkFlowScheduler = SyncDownlinkScheduler<SyncDownlinkFlow>;
using SyncDownlinkExFlowScheduler = SyncDownlinkScheduler<SyncDownlinkExFlow>;

}  // namespace qx
