#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "protocol/config/switch_query.h"

// Where the user's network is.
struct OverSeaConfig {
  bool over_the_wall = false, overseas_ip = false;
  bool from_network = false;  // is not stored
};

// See protocol::SwitchQuery. An answer of the service holds for an hour, for all queries of the process; within it
// `Start` answers at once.
class AppTrackOverSeaQuery {
 public:
  using Callback = std::function<void(std::unique_ptr<OverSeaConfig> config)>;  // never null
  explicit AppTrackOverSeaQuery(int64_t timeout_ms = protocol::ServiceRequest::kTimeoutMs);

  void Start(Callback callback);

 private:
  protocol::SwitchQuery query_;
};
