#pragma once

#include <functional>
#include <optional>

#include "protocol/config/service_request.h"

// Asks whether the user is in the European Union. Lives on the thread that starts it; who drops it hears nothing more.
class GDPRConfigQuery {
 public:
  using Callback = std::function<void(std::optional<bool> in_eu)>;  // none: it failed
  void Start(Callback callback);                                    // in place of the one that runs

 private:
  void OnComplete(const protocol::ServiceAnswer& answer);

  Callback callback_;
  protocol::ServiceRequest request_;
};
