#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/weak.h"
#include "protocol/config/app_track_oversea_query.h"
#include "protocol/config/service_request.h"

struct AppProxyAddress {
  std::string host;
  int32_t port = 0;
};

// Relays that the maker runs for users whose network does not let them reach some mail services.
struct AppProxyConfig {
  std::vector<AppProxyAddress> proxies, logins;
  std::string user, password;
  int32_t refresh_seconds = 0;
  int32_t server_time = 0;  // s
  int64_t expiry = 0;       // s
  int32_t kind = 0;
};
using AppProxyConfigPtr = std::shared_ptr<const AppProxyConfig>;

// Asks whether an account needs a relay, and for one. Lives on the thread that starts it; who destroys it hears nothing
// more, and the callback may do so.
class ProxyConfigQuery {
 public:
  // Neither failed nor a configuration: it needs none.
  using Callback = std::function<void(bool failed, AppProxyConfigPtr config)>;

  // seed: the time in seconds, with which the request is signed. kind: 1, 3 or 4.
  ProxyConfigQuery(std::string account, int64_t seed, int kind)
      : account_(std::move(account)), seed_(seed), kind_(kind) {}
  void Start(Callback callback);  // answers later, once

 private:
  // The steps, in the order in which they run.
  void OnOverSea(const OverSeaConfig* network);
  void StartNetQuery();
  void OnComplete(const protocol::ServiceAnswer& answer);
  void Finish(bool failed, AppProxyConfigPtr config);

  const std::string account_;
  int64_t seed_;
  const int kind_;
  bool may_retry_ = true;
  Callback callback_;
  AppTrackOverSeaQuery network_;
  protocol::ServiceRequest request_;
  platform::WeakBinder weak_;
};
