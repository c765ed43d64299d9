#pragma once

#include "ui/network/network_status_manager.h"

namespace test {

// What the system says of its network from now on, told as it tells a change.
inline void SetNetwork(bool there) {
  const auto type = there ? platform::ConnectionType::kEthernet : platform::ConnectionType::kNone;
  ui::NetworkStatusManager::GetInstance()->SetProbeForTests([type] { return type; });
  ui::NetworkStatusManager::GetInstance()->OnNetworkChanged(type);
}

// Without the wait for its return.
inline void LoseNetwork() {
  SetNetwork(false);
  ui::NetworkStatusManager::GetInstance()->GetConnectionState();
}

}  // namespace test
