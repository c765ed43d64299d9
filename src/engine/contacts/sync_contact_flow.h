#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/contacts/sync_downlink_contact_flow.h"
#include "engine/contacts/sync_uplink_contact_flow.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"

namespace qx {

// Brings the address books of one account into step with their CardDAV server: first what the user did here, then what
// others did there, then the company's book. An error of one step does not end the others. UI thread.
class SyncContactFlow final : public MissionComplete {
 public:
  explicit SyncContactFlow(int64_t account) : account_id_(account) {}
  void Start(DoneCallback done);  // joins a run that has begun
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 private:
  // The steps, in the order in which they run.
  void DoGetToken();
  void DoUplink();
  void DoDownlink(bool enterprise);
  void DidDownlink(bool enterprise, const shared::ErrorPtr& error);
  void Finish(const shared::ErrorPtr& error);

  std::shared_ptr<const ContactSyncContext> MakeContext(bool enterprise) const;

  const int64_t account_id_;
  std::string access_token_;
  bool started_ = false;
  shared::ErrorPtr first_error_;  // of a downlink
  std::vector<DoneCallback> callbacks_;
  std::unique_ptr<SyncUplinkContactFlow> uplink_;
  std::unique_ptr<SyncDownlinkContactFlow> downlink_;
};

// One run at a time for each account.
class SyncContactFlowScheduler final : public FlowScheduler {
 public:
  void Sync(int64_t account, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override {
    flows_.AbortAccount(account.id, MakeNoAccountError("qx::SyncContactFlow"));
  }

 private:
  FlowTable<int64_t, SyncContactFlow> flows_;
};

class SyncContactService {
 public:
  static void SyncAccount(int64_t account, DoneCallback done = {});
  static void FindServerAndSync(int64_t account, DoneCallback done = {});  // when the user looks at the address book
};

}  // namespace qx
