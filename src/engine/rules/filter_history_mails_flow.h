#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "engine/rules/filter_manager.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Applies rules to mail that is stored, the newest first, a hundred at a time so that others get their turn on QX_DB.
// Nothing is forwarded.
class FilterHistoryMailsFlow final : public MissionComplete {
 public:
  // No mails: all that lie in folders into which users sort mail. No rules: those that the account has at each batch.
  // No rule moves what was thrown away.
  FilterHistoryMailsFlow(int64_t account, std::vector<int64_t> mails, FilterManager::Rules rules, DoneCallback done);
  void Start();
  void Abort(const shared::ErrorPtr& error);  // a batch that is under way still counts

 private:
  // The steps, in the order in which they run.
  void GetMails();
  void DidGetMails(std::optional<std::vector<int64_t>> mails);
  void FilterMails();
  void DidFilterMails(bool stored);
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;
  std::vector<int64_t> mails_;
  size_t next_ = 0;
  const FilterManager::Rules rules_;
  DoneCallback done_;
  shared::ErrorPtr error_;  // of an earlier batch
};

// `done` may be empty.
class FilterHistoryMailsFlowScheduler final : public FlowScheduler {
 public:
  // All rules on all mail. A run of this kind that is under way ends with an error.
  void FilterAccount(int64_t account, DoneCallback done = {});
  void FilterMails(int64_t account, std::vector<int64_t> mails, FilterManager::Rules rules, DoneCallback done = {});

 private:
  struct Key {
    friend auto operator<=>(const Key&, const Key&) = default;
    int64_t account_id;
    int64_t number;  // 0: the run of FilterAccount
  };
  void Start(const Key& key, std::vector<int64_t> mails, FilterManager::Rules rules, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override;

  FlowTable<Key, FilterHistoryMailsFlow> flows_;
  int64_t last_number_ = 0;
};

}  // namespace qx
