#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/accounts/fetch_enterprise_settings_flow.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "model/lookup/flow_types.h"
#include "protocol/rorav/account_calls.h"

namespace qx {

// Brings home what the server keeps of an account's settings: the addresses from which it may send, their names, its
// signatures. Names that the user has changed here go there first of all. UI thread.
class SyncWebMailSettingsFlow final : public MissionComplete {
 public:
  explicit SyncWebMailSettingsFlow(int64_t account) : account_(account) {}
  void Sync(DoneCallback callback);  // joins a run that has begun
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 private:
  // Puts what the server has told into the settings. Runs on those in the store and on those in memory.
  using Change = std::function<void(entity::WebMailSettings* settings)>;
  using Senders = std::vector<entity::SenderEntry>;

  // The steps, in the order in which they run.
  void Start();
  void DidGetUserInfo(const shared::ErrorPtr& error, const rorav::UserInfo& info);
  void DidGetEnterpriseSettings(const shared::ErrorPtr& error, const EnterpriseSettings* settings);
  void Store(const Change& change, const std::function<void()>& then);
  void PushNames(Senders changed);
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;
  bool running_ = false;
  std::unique_ptr<FetchEnterpriseSettingsFlow> fetch_;
  std::vector<DoneCallback> callbacks_;
};

class SyncWebMailSettingsFlowScheduler final : public FlowScheduler {
 public:
  void Sync(int64_t account, DoneCallback callback);
  void OnAccountEvent(const entity::AccountMeta& account) override;

 private:
  FlowTable<int64_t, SyncWebMailSettingsFlow> flows_;
};

}  // namespace qx
