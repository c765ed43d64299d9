#pragma once

// What is advertising say the maker's rule and lists, which are the same for everybody, and for each account the lists
// of the user, who has corrected them (promotion_filter.h keeps all of it). This brings them into step with the
// maker's service.

#include <cstdint>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Asks the service once. Who comes while it runs gets the same answer. UI thread.
class SyncPromotionFlow : public MissionComplete {
 public:
  void Start(DoneCallback done);
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 protected:
  virtual void DoSync() = 0;
  void Finish(const shared::ErrorPtr& error);

 private:
  std::vector<DoneCallback> waiting_;
};

// UI thread. Where there is no such service every request fails.
class SyncPromotionFlowScheduler final : public FlowScheduler {
 public:
  void SyncRule(DoneCallback done);
  void SyncSysList(DoneCallback done);
  void SyncUserDownlink(int64_t account, DoneCallback done);  // refused while the user's changes wait for their upload
  void SyncUserUplink(int64_t account, DoneCallback done);
  void SyncUserLists(int64_t account, DoneCallback done);  // both
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  using Flows = FlowTable<int64_t, SyncPromotionFlow>;
  template <class Flow>
  static void Sync(Flows* flows, int64_t account, DoneCallback done);

  Flows for_all_rule_, for_all_lists_, downlinks_, uplinks_;  // by account; the first two under 0
};

}  // namespace qx
