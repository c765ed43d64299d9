#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "engine/arrival/push_service.h"
#include "engine/exchange/active_sync_ping.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/sockets/network_monitor.h"

namespace qx {

// An ActiveSync server tells at once when something happens: a Ping waits there for each account.
class PushServiceActiveSync final : public PushService, public platform::NetworkObserver {
 public:
  static PushServiceActiveSync* GetInstance() { return platform::Lazy<PushServiceActiveSync>::Get(); }

 private:
  friend class platform::Lazy<PushServiceActiveSync>;
  PushServiceActiveSync();
  ~PushServiceActiveSync() override;
  void DoRegister(int64_t account) override;
  void DoUnregister(int64_t account) override;
  void OnNetworkChanged(platform::ConnectionType type) override;

  notify::AccountNotificationDelegate login_events_;
  std::map<int64_t, std::unique_ptr<ActiveSyncPing>> pings_;  // by account
};

}  // namespace qx
