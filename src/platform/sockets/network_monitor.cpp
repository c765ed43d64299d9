#include "platform/sockets/network_monitor.h"

#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>
#include <uv.h>

#include <atomic>
#include <set>
#include <sstream>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/thread.h"
#include "platform/base/timer.h"
#include "platform/base/uv_loop.h"
#include "platform/files/files.h"
#include "platform/sockets/adapters.h"

namespace platform {
namespace {

// A change comes as many messages: link, addresses, routes.
constexpr int64_t kSettleMs = 300;
constexpr int64_t kMostRouteBytes = 1 << 20;

std::atomic<bool> loopback_counts = false;

// Addresses that lead nowhere but to the same cable.
bool IsLinkLocal(const HostAddress& address) {
  return address.text.starts_with(address.is_ipv6 ? "fe80:" : "169.254.");
}

// "name gateway" of each default route, the preferred one first.
std::vector<std::string> DefaultRoutes() {
  std::set<std::pair<uint32_t, std::string>> routes;  // by metric
  std::string name, destination, gateway, flags, count, use, skipped;
  uint32_t metric;
  std::istringstream ipv4(ReadFile("/proc/net/route", kMostRouteBytes).value_or(""));
  for (std::string line; std::getline(ipv4, line);) {
    std::istringstream fields(line);
    fields >> name >> destination >> gateway >> flags >> count >> use >> metric;
    if (fields && destination == "00000000") routes.emplace(metric, name + " " + gateway);
  }
  std::istringstream ipv6(ReadFile("/proc/net/ipv6_route", kMostRouteBytes).value_or(""));
  for (std::string line; std::getline(ipv6, line);) {
    std::istringstream fields(line);
    std::string length;
    fields >> destination >> length >> skipped >> skipped >> gateway >> std::hex >> metric >> count >> use >> flags >>
        name;
    if (fields && length == "00" && name != "lo") routes.emplace(metric, name + " " + gateway);
  }
  std::vector<std::string> texts;
  for (const auto& [order, text] : routes) texts.push_back(text);
  return texts;
}

ConnectionType TypeOf(const std::string& adapter) {
  const std::string folder = "/sys/class/net/" + adapter;
  if (PathExists(folder + "/phy80211") || PathExists(folder + "/wireless")) return ConnectionType::kWifi;
  const std::string events = ReadFile(folder + "/uevent", 4096).value_or("");
  const bool mobile = events.find("DEVTYPE=wwan") != std::string::npos || adapter.starts_with("ppp");
  return mobile ? ConnectionType::kMobile : ConnectionType::kEthernet;
}

struct State {
  ConnectionType type = ConnectionType::kNone;
  std::string text;  // all addresses and default routes
};

State Look() {
  State state;
  std::set<std::string> lines;
  std::string first;
  bool loopback = false;
  for (const NetworkAdapter& adapter : ListNetworkAdapters()) {
    for (const HostAddress& address : adapter.addresses) {
      if (!adapter.up || IsLinkLocal(address)) continue;
      if (adapter.loopback) {
        loopback = true;
        continue;
      }
      if (first.empty()) first = adapter.name;
      lines.insert(adapter.name + " " + address.text);
    }
  }
  const auto routes = DefaultRoutes();
  if (!first.empty()) {
    state.type = TypeOf(routes.empty() ? first : routes[0].substr(0, routes[0].find(' ')));
  } else if (loopback && loopback_counts) {
    state.type = ConnectionType::kUnknown;
  }
  lines.insert(routes.begin(), routes.end());
  for (const std::string& line : lines) state.text += line + "\n";
  return state;
}

// Listens to the kernel on a thread of its own.
class Monitor {
 public:
  Monitor() {
    thread_.Start([this] { Listen(); }, [this] { timer_.Stop(); });
  }
  ~Monitor() {
    thread_.StopSoon();
    thread_.Join();
    if (socket_ >= 0) close(socket_);
  }
  SharedObserverList<NetworkObserver> observers;

 private:
  void Listen() {
    last_ = Look().text;
    sockaddr_nl address = {
        .nl_family = AF_NETLINK,
        .nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE};
    socket_ = socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE);
    if (socket_ < 0 || bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) {
      PLOG(ERROR) << "Listen to network changes";
      return;
    }
    uv_poll_init(UvLoop::CurrentHandle(), &poll_, socket_);
    poll_.data = this;
    uv_poll_start(&poll_, UV_READABLE,
                  [](uv_poll_t* poll, int, int) { static_cast<Monitor*>(poll->data)->OnMessages(); });
  }

  void OnMessages() {
    // What changed is looked up afresh, so messages may also be lost.
    char buffer[16384];
    while (recv(socket_, buffer, sizeof(buffer), 0) > 0 || errno == ENOBUFS) {
    }
    if (!timer_.IsRunning()) timer_.Start(kSettleMs, [this] { DidSettle(); });
  }

  // Routers renew addresses and routes every few minutes, which changes nothing.
  void DidSettle() {
    const State state = Look();
    if (std::exchange(last_, state.text) == state.text) return;
    LOG(INFO) << "Network changed, type " << state.type;
    observers.Notify([type = state.type](NetworkObserver& observer) { observer.OnNetworkChanged(type); });
  }

  int socket_ = -1;
  uv_poll_t poll_;  // closed with its loop
  Timer timer_;
  std::string last_;
  Thread thread_{"network", Thread::kIo};
};

}  // namespace

ConnectionType GetConnectionType() {
  return Look().type;
}

void SetLoopbackCounts(bool counts) {
  loopback_counts = counts;
}

SharedObserverList<NetworkObserver>& NetworkObservers() {
  return Lazy<Monitor>::Get()->observers;
}

}  // namespace platform
