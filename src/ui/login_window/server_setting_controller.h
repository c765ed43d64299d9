#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/accounts/account_config_detect_flow.h"
#include "engine/calendar/typed_servers.h"
#include "platform/base/weak.h"

namespace ui {

// Tries the servers that the user typed for an account, and stores them. Belongs to the window; who drops it hears
// nothing more, but what is being stored is stored. UI thread.
class ServerSettingController {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error)>;

  explicit ServerSettingController(int64_t account) : account_(account) {}
  // save_only: also when a mail server refuses; then the account's login counts as failed. `typed`: those for calendars
  // and contacts, which have to open in any case; null: they stay. The callback hears an error only when nothing was
  // stored.
  void SaveConfig(const std::vector<qx::DetectInfo>& servers, std::unique_ptr<qx::TypedServers> typed, bool save_only,
                  Callback callback);
  // With an error: the server that it is about.
  qx::DetectInfo GetFailed() const { return detect_flow_ ? detect_flow_->failed() : qx::DetectInfo(); }
  const qx::TypedServers::Result& GetFailedTyped() const { return failed_typed_; }

 private:
  // The steps, in the order in which they run.
  void DidDetect(const shared::ErrorPtr& error, const entity::AccountConfig& found);
  void DidTryTyped(const qx::TypedServers::Result& result);
  void DoStore();
  void DidStore(const shared::ErrorPtr& error);

  const int64_t account_;
  std::vector<qx::DetectInfo> servers_;
  bool save_only_ = false, verified_ = false;
  Callback callback_;
  entity::AccountConfig config_;  // to be stored
  std::unique_ptr<qx::AccountConfigDetectFlow> detect_flow_;
  std::unique_ptr<qx::TypedServers> typed_;
  qx::TypedServers::Result failed_typed_;
  platform::WeakBinder weak_;
};

}  // namespace ui
