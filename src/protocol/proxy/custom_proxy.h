#pragma once

#include <cstdint>
#include <string>

namespace proxy {

// A proxy of the user's own.
struct CustomProxy {
  enum Type { kNone = 0, kHttp = 1, kSocks4 = 2, kSocks5 = 3 };
  int type = kNone;
  std::string server;
  uint16_t port = 0;
  std::string username, password;  // username "": it wants no login
};

}  // namespace proxy
