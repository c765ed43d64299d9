/*
 * Lists the network adapters of the machine with their state and addresses. getifaddrs gives a
 * record for each address and not for each adapter, so ListNetworkAdapters walks the records and
 * Entry gathers those of one name in one NetworkAdapter. If the records cannot be had, the result
 * is empty.
 */
#include "platform/sockets/adapters.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/if_packet.h>
#include <net/if.h>

#include <algorithm>

#include "platform/base/log.h"
#include "platform/files/files.h"

namespace platform {
namespace {

// The reference points into the vector and may dangle once another adapter is added, so the loop
// asks anew for each record. Flags and /sys are read only at the first record of a name.
NetworkAdapter& Entry(std::vector<NetworkAdapter>* all, const ifaddrs& address) {
  const auto found =
      std::find_if(all->begin(), all->end(), [&](const auto& one) { return one.name == address.ifa_name; });
  if (found != all->end()) return *found;
  NetworkAdapter adapter{.name = address.ifa_name};
  adapter.up = (address.ifa_flags & IFF_UP) && (address.ifa_flags & IFF_RUNNING);
  adapter.loopback = address.ifa_flags & IFF_LOOPBACK;
  adapter.is_virtual = !PathExists("/sys/class/net/" + adapter.name + "/device");
  return all->emplace_back(std::move(adapter));
}

}  // namespace

std::vector<NetworkAdapter> ListNetworkAdapters() {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) {
    PLOG(ERROR) << "List network adapters";
    return {};
  }
  std::vector<NetworkAdapter> adapters;
  for (const ifaddrs* address = first; address; address = address->ifa_next) {
    NetworkAdapter& adapter = Entry(&adapters, *address);
    // The entry exists by now, so an adapter without an address is listed too.
    if (!address->ifa_addr) continue;
    char text[INET6_ADDRSTRLEN];
    switch (address->ifa_addr->sa_family) {
      case AF_PACKET: {
        const auto* link = reinterpret_cast<const sockaddr_ll*>(address->ifa_addr);
        const std::string bytes(reinterpret_cast<const char*>(link->sll_addr), 6);
        // The loopback adapter, for one, reports only zeros; its hardware_address stays empty.
        if (link->sll_halen == 6 && bytes != std::string(6, '\0')) adapter.hardware_address = bytes;
        break;
      }
      case AF_INET: {
        const auto* ipv4 = reinterpret_cast<const sockaddr_in*>(address->ifa_addr);
        adapter.addresses.push_back({inet_ntop(AF_INET, &ipv4->sin_addr, text, sizeof(text)), false});
        break;
      }
      case AF_INET6: {
        const auto* ipv6 = reinterpret_cast<const sockaddr_in6*>(address->ifa_addr);
        adapter.addresses.push_back({inet_ntop(AF_INET6, &ipv6->sin6_addr, text, sizeof(text)), true});
        break;
      }
    }
  }
  freeifaddrs(first);
  return adapters;
}

}  // namespace platform
