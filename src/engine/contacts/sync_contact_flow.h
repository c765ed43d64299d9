#pragma once

// Address books are brought into step with their CardDAV server here: first what the user did here, then what others
// did there. A card is never rebuilt from its fields, so lines that we do not know stay. A card that was edited here
// remembers the text that both sides had (VCardSyncProvider::GetBase): when the server's is another one by then, it
// gets what the user has changed since, and goes up again. A group lies in the address book of the account whose
// contacts it holds (group_card.h); with contacts of several it outlives that account, and a server that cannot keep
// groups gives it back. What the user does to contacts enters by SyncContact (sync_contact.h). An account of which no
// server is known finds it when the contacts tab is opened (find_contact_server.h), as the calendars do, by
// protocol/dav/server_search.h, and keeps only one that opens to its own login. Answers of WebDAV servers are read by
// protocol/dav/multistatus.h alone: nothing but a whole one counts, since a list that seems empty deletes everything
// here.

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
