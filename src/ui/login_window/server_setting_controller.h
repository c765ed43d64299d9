#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/accounts/account_config_detect_flow.h"
#include "platform/base/weak.h"

namespace ui {

// Tries the servers that the user typed for an account, and stores them. Belongs to the window; who drops it hears
// nothing more, but what is being stored is stored. UI thread.
class ServerSettingController {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error)>;

  explicit ServerSettingController(int64_t account) : account_(account) {}
  // save_only: also when a server refuses; then the account's login counts as failed. The callback hears an error only
  // when nothing was stored.
  void SaveConfig(const std::vector<qx::DetectInfo>& servers, bool save_only, Callback callback);
  qx::DetectInfo GetFailed() const { return detect_flow_ ? detect_flow_->failed() : qx::DetectInfo(); }

 private:
  void DidDetect(const shared::ErrorPtr& error, const entity::AccountConfig& found, Callback callback);

  const int64_t account_;
  std::vector<qx::DetectInfo> servers_;
  bool save_only_ = false;
  std::unique_ptr<qx::AccountConfigDetectFlow> detect_flow_;
  platform::WeakBinder weak_;
};

}  // namespace ui
