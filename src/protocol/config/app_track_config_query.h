#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "entity/published_server_config.h"
#include "protocol/config/service_request.h"

using ServerConfigs = std::map<std::string, std::shared_ptr<const ServerConfig>>;  // by mail domain

// What the maker has decided for this version of the client.
struct AppTrackConfig {
  bool gmail_use_oauth = false;
  int32_t gmail_auth_type = 0;
  bool hotmail_use_oauth = false;
  int32_t hotmail_auth_type = 0;
  std::string festival_tag, festival_url, festival_md5;
  // At most that of the corporate mail. Passwords go where it says, so it is taken only from an answer over HTTPS.
  ServerConfigs server_configs;
};

// Lives on the thread that starts it; who drops it hears nothing more.
class AppTrackConfigQuery {
 public:
  using Callback = std::function<void(std::unique_ptr<AppTrackConfig> config)>;  // null: it failed
  void Start(Callback callback);  // in place of the one that runs, which never answers
  bool IsRunning() const { return running_; }

 private:
  void OnComplete(const protocol::ServiceAnswer& answer);

  bool running_ = false;
  protocol::ServiceRequest request_;
  Callback callback_;
};
