#pragma once

#include <cstdint>
#include <string>

namespace cloud {

// Who asks: the credentials and the identity that go with each command to the cloud. A command takes a copy at the
// moment it is sent.
struct CloudContext {
  std::string token, cookies;  // "": not sent
  std::string device_id;
  int64_t time_offset = 0;  // seconds that the server's clock is ahead of ours
  std::string version_number, app_id;
};

}  // namespace cloud
