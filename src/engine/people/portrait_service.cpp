#include "engine/people/portrait_service.h"

#include <charconv>

#include "model/settings/sys_setting.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/channel/session_manager.h"
#include "protocol/services/head_portrait.h"
#include "protocol/services/merchant_service.h"
#include "shared/json.h"

namespace qx {
namespace {

constexpr int kAttempts = 3, kOtherClock = 406;

void QueryAddresses(const std::string& addresses, int64_t seed, int attempts,
                    PortraitService::PortraitsCallback callback) {
  const auto request = std::make_shared<xqp::HeadPortraitRequest>(0, addresses, seed);
  request->SetResponse(std::make_shared<xqp::HeadPortraitResponse>());
  request->Start([=](xqp::RequestStatus, const std::shared_ptr<xqp::JsonResult>& result) {
    const auto& answer = static_cast<const xqp::HeadPortraitResult&>(*result);
    if (answer.code == kOtherClock) {
      LOG(WARNING) << "Head Portrait Request SeedBase Invalid";
      if (attempts > 1) return QueryAddresses(addresses, answer.utc, attempts - 1, callback);
    }
    std::vector<PhotoUpdate> portraits;
    for (const xqp::HeadPortraitItem& item : answer.items) {
      portraits.push_back({item.email, item.large_url, item.small_url, item.time});
    }
    callback(answer.code == 200, portraits);
  });
}

}  // namespace

void ConnectPortraitService() {
  if (!xqp::HasChannelServices()) return;
  *PortraitService::GetInstance() = {
      [](const std::vector<std::string>& addresses, PortraitService::PortraitsCallback callback) {
        const shared::Json::Array list(addresses.begin(), addresses.end());
        QueryAddresses(shared::JsonWrite(list), platform::NowSeconds(), kAttempts, std::move(callback));
      },
      [](const std::string& merchant_id, PortraitService::MerchantCallback callback) {
        xqp::GetMerchServiceInfo(merchant_id, [callback = std::move(callback)](bool ok, const xqp::MerchInfo& info) {
          callback(ok, info.logo);
        });
      }};
}

bool IsPortraitQueryDue(int64_t request_time) {
  constexpr int kDefaultSeconds = 900;
  if (!config::GetSysSetting().ShowMailPhoto) return false;
  const std::string text = platform::CommandLine::ForProcess().Value("query_email_duration");
  int seconds = 0;
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  return platform::NowSeconds() - request_time >= (seconds > 0 ? seconds : kDefaultSeconds);
}

}  // namespace qx
