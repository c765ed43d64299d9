#pragma once

#include <cstdint>
#include <string>

namespace entity {

// One row of HeadPortrait. Times in seconds.
struct HeadPortraitData {
  std::string Email, Url, LUrl;
  int64_t UpdateTime = 0, RequestTime = 0, AccessTime = 0, Weight = 0;
  int32_t SourceType = 2;
};

// The merchants' pictures; not stored.
struct MerchHeadPortrait {
  std::string merch_id, url;
  int64_t request_time = 0;
};

}  // namespace entity
