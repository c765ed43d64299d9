#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/base/exit_manager.h"

namespace rorav {

// What the rest of the client asks about the logins of webmail accounts. Who keeps their tokens fills it; while it is
// empty no account is logged in. UI thread.
struct LoginHooks {
  static LoginHooks* GetInstance() { return platform::Lazy<LoginHooks>::Get(); }

  std::function<std::string(int64_t account)> find_token_address;  // for which the server has given it; "": no token
  std::function<void(int64_t account)> log_out;
};

}  // namespace rorav
