#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "platform/base/exit_manager.h"
#include "protocol/push/push_service_core.h"

namespace xqp {

// The way to the push service. Any thread; what comes before Startup or after Shutdown does nothing.
class PushServiceHolder {
 public:
  static PushServiceHolder* GetInstance() { return platform::Lazy<PushServiceHolder>::Get(); }

  // QX_MAIL, after the session manager's start and before its end.
  void Startup(const std::string& device_id);
  void Shutdown();

  void Subscribe(SubscribeType type, int64_t id);
  void Unsubscribe(SubscribeType type, int64_t id);
  void RefreshTokens();  // of the accounts: they may have changed
  void RegisterClassifier(std::unique_ptr<PushMessageClassifier> classifier);

 private:
  friend class platform::Lazy<PushServiceHolder>;
  PushServiceHolder() = default;
  void Post(std::function<void(PushServiceCore& core)> task);

  std::mutex lock_;  // guards core_, which lives on QX_MAIL
  std::shared_ptr<PushServiceCore> core_;
};

}  // namespace xqp
