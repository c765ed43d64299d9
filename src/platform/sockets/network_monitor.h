#pragma once

#include "platform/base/observer_list.h"

namespace platform {

enum class ConnectionType { kUnknown = 0, kEthernet = 1, kWifi = 2, kMobile = 4, kNone = 6 };

class NetworkObserver {
 public:
  virtual ~NetworkObserver() = default;
  virtual void OnNetworkChanged(ConnectionType type) = 0;  // also a new address or route of the same type
};

ConnectionType GetConnectionType();   // kNone: no address but loopback ones
void SetLoopbackCounts(bool counts);  // tests and containers: loopback alone is "online"
SharedObserverList<NetworkObserver>& NetworkObservers();

}  // namespace platform
