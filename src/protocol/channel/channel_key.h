#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace xqp {

// The numbers by which units name the services.
enum Service : int32_t {
  kLocateService = 1,
  kPushService = 3,
  kLoginService = 4,
  kLogService = 6,
  kStoreService = 12,
  kMailService = 128,
  kMerchantService = 129,
  kCloudAccountService = 132,
  kPortraitService = 134,
  kPromotionService = 139,
  kHugeAttachmentService = 145,
  kEnterpriseService = 152,
  kMailGroupService = 154,
  kCloudDataService = 200,
};

enum AcquireFlags : int32_t {
  kCreateChannel = 1,
  kReuseChannel = 2,
  kCloseAfterSend = 4,  // the channel, once the request is written
};

// Who uses a channel for what. Requests with an equal key may take the same one, one after the other.
struct ChannelKey {
  std::string user_key;  // mostly the address of an account
  int32_t service = 0;
  std::string second_key;

  // Several requests may use one channel at the same time.
  bool IsShared() const { return service == kPushService || service == kHugeAttachmentService; }
  auto operator<=>(const ChannelKey&) const = default;
};

}  // namespace xqp
