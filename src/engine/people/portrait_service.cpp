#include "engine/people/portrait_service.h"

#include <charconv>

#include "platform/base/command_line.h"
#include "platform/base/time.h"

namespace qx {

bool IsPortraitQueryDue(int64_t request_time) {
  constexpr int kDefaultSeconds = 900;
  const std::string text = platform::CommandLine::ForProcess().Value("query_email_duration");
  int seconds = 0;
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  return platform::NowSeconds() - request_time >= (seconds > 0 ? seconds : kDefaultSeconds);
}

}  // namespace qx
