#pragma once

#include <cstdint>
#include <cstdlib>
#include <string>

#include "shared/json.h"

namespace xqp {

// What a service says of a request that is signed with the time.
struct SignedAnswer {
  int32_t code = 0;
  int64_t time = 0;  // the server's, in seconds
};
inline constexpr int32_t kOtherClock = 406;  // to be asked again with the server's time

inline SignedAnswer ReadSignedAnswer(const shared::Json& body) {
  return {body.Get("code", 0), std::atoll(body.Get("utc", std::string()).c_str())};  // a text here
}

}  // namespace xqp
