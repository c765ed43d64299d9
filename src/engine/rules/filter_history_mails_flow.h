#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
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
  using GetRules = std::function<FilterManager::Rules()>;  // for each batch; any thread

  // No mails: all that lie in folders into which users sort mail. No rule moves what was thrown away.
  FilterHistoryMailsFlow(int64_t account, std::vector<int64_t> mails, GetRules rules, DoneCallback done);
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
  const GetRules get_rules_;
  DoneCallback done_;
  shared::ErrorPtr error_;  // of an earlier batch
};

// `done` may be empty.
class FilterHistoryMailsFlowScheduler final : public FlowScheduler {
 public:
  // One rule of the account on all mail, as it is at each batch: deleted meanwhile it does no more. A run of the same
  // rule that is under way ends with an error.
  void FilterAccount(int64_t account, const std::string& rule_id, DoneCallback done = {});
  void FilterMails(int64_t account, std::vector<int64_t> mails, FilterManager::Rules rules, DoneCallback done = {});

 private:
  struct Key {
    friend auto operator<=>(const Key&, const Key&) = default;
    int64_t account_id;
    std::string rule_id;  // of a run of FilterAccount
    int64_t number;       // of any other
  };
  void Start(const Key& key, std::vector<int64_t> mails, FilterHistoryMailsFlow::GetRules rules, DoneCallback done);
  void OnAccountEvent(const entity::AccountMeta& account) override;

  FlowTable<Key, FilterHistoryMailsFlow> flows_;
  int64_t last_number_ = 0;
};

}  // namespace qx
