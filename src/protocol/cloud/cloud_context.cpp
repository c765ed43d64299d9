#include "protocol/cloud/cloud_context.h"

#include "platform/base/time.h"
#include "protocol/signing/seed_token.h"

namespace cloud {

std::pair<std::string, std::string> CloudContext::GetTimestampSign() const {
  constexpr size_t kSignSize = 16;
  const int64_t now = platform::NowSeconds() + time_offset;
  return {std::to_string(now), protocol::MakeSeedToken1(now).substr(0, kSignSize)};
}

}  // namespace cloud
