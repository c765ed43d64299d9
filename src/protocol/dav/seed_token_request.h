#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/published_server_config.h"
#include "protocol/config/service_request.h"

namespace webdav {

// Asks the maker where the mails, calendars and contacts of a mail domain are. Passwords go there, so that only an
// answer over HTTPS counts. Lives on the thread that starts it; who drops it hears nothing more.
class SeedTokenRequest {
 public:
  using Callback = std::function<void(const ServerConfig* servers)>;  // null: unknown. It may drop the request
  void Start(const std::string& domain, Callback callback);           // answers later, once
  bool was_answered() const { return answered_; }                     // else the maker could not be reached

 private:
  void OnComplete(const protocol::ServiceAnswer& answer, const Callback& callback);

  bool answered_ = false;
  int64_t time_ = 0;  // the answer is sealed with its token
  protocol::ServiceRequest request_;
};

}  // namespace webdav
