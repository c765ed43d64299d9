#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"

namespace qx {

// Fetches the bodies of mails of one account ahead, one mail after the other, so that they open at once. What fails is
// fetched when somebody reads it.
class FetchContent final : public MissionComplete {
 public:
  FetchContent(int64_t account, int priority) : account_(account), priority_(priority) {}
  void StartFetch(const std::vector<int64_t>& mails);  // before those that wait, in their order
  void Abort(const shared::ErrorPtr&) { Complete(); }

 private:
  void Next();
  void DidFetch(int64_t mail, const shared::ErrorPtr& error);

  const int64_t account_;
  const int priority_;
  std::deque<int64_t> queue_;
  bool fetching_ = false;
};

// One for each account, from its first mail until its queue is empty.
class FetchContentFlowScheduler final : public FlowScheduler {
 public:
  void StartFetch(int64_t account, const std::vector<int64_t>& mails, int priority);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<int64_t, FetchContent> flows_;
};

}  // namespace qx
