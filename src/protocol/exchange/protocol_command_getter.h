#pragma once

#include <functional>
#include <memory>

#include "protocol/exchange/exchange_request.h"

namespace as {

// Asks a server which versions and commands it knows. Needs its address, the user and the password. Lives on the thread
// that starts it; who destroys it hears nothing more, and the callback may do so.
class ProtocolCommandGetter {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, uint32_t commands, uint32_t versions)>;

  // use_user_part: logs in with what stands before the "@".
  ProtocolCommandGetter(ServerPtr server, bool use_user_part);
  void Start(Callback callback);  // answers later, once

 private:
  void OnComplete(const http::Fetcher& fetcher);

  const ServerPtr server_;
  Callback callback_;
  http::URLRequest request_;
};

}  // namespace as
