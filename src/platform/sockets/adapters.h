#pragma once

#include <string>
#include <vector>

#include "platform/sockets/dns.h"

namespace platform {

struct NetworkAdapter {
  std::string name;              // "enp3s0"
  std::string hardware_address;  // 6 raw bytes, or ""
  std::vector<HostAddress> addresses;
  bool up = false, loopback = false, is_virtual = false;  // virtual: no device behind it
};
std::vector<NetworkAdapter> ListNetworkAdapters();

}  // namespace platform
