#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "shared/error.h"
#include "shared/json.h"

namespace cloud {

// Who asks: the credentials and the identity that go with each command to the cloud. A command takes a copy at the
// moment it is sent.
struct CloudContext {
  // The time as the server has it, and what proves that one of our clients has written it.
  std::pair<std::string, std::string> GetTimestampSign() const;

  std::string token, cookies;  // "": not sent
  std::string device_id;
  int64_t time_offset = 0;  // seconds that the server's clock is ahead of ours
  std::string version_number, app_id;
};

struct CloudCommandResult {
  std::string token, cookies;  // new ones; "": none
  shared::Json body;
  shared::ErrorPtr error;
};

}  // namespace cloud
