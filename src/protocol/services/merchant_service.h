#pragma once

#include <functional>
#include <string>

namespace xqp {

// Who sends a promotion.
struct MerchInfo {
  std::string logo, name, version, contact_email, service_mobile, home_page, description;
};
using MerchInfoCallback = std::function<void(bool success, const MerchInfo& info)>;

// Any thread with a runner, which hears the answer.
void GetMerchServiceInfo(const std::string& id, MerchInfoCallback callback);

}  // namespace xqp
