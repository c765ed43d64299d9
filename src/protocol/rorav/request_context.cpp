#include "protocol/rorav/request_context.h"

#include <algorithm>

#include "platform/base/time.h"
#include "protocol/rorav/mail_response.h"

namespace rorav {

bool TokenInfo::IsValid() const {
  constexpr int64_t kLifeMs = 120'000;
  const auto needed = {&user, &sid, &aid, &host, &viduduze_cookie, &auth_token};
  return stamp != 0 && platform::TicksMs() - stamp < kLifeMs &&
         std::ranges::none_of(needed, [](const std::string* value) { return value->empty(); });
}

shared::ErrorPtr MakeInvalidSessionError(std::string description) {
  return shared::MakeNetError(kInvalidSession, kMailErrorDomain, std::move(description));
}

}  // namespace rorav
