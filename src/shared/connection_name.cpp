/*
 * Maps each connection type to a constant string, which the caller need not free.
 */
#include "shared/connection_name.h"

namespace shared {

const char* GetConnectionTypeName(platform::ConnectionType type) {
  switch (type) {
    case platform::ConnectionType::kUnknown:
      return "CONNECTION_UNKNOWN";
    case platform::ConnectionType::kEthernet:
      return "CONNECTION_ETHERNET";
    case platform::ConnectionType::kWifi:
      return "CONNECTION_WIFI";
    case platform::ConnectionType::kMobile:
      return "CONNECTION_3G";
    case platform::ConnectionType::kNone:
      return "CONNECTION_NONE";
  }
  // Reached by a value that no case names; without a default label, compilers can warn of a
  // forgotten one.
  return "CONNECTION_UNEXPECTED";
}

}  // namespace shared
