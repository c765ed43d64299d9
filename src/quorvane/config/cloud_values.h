#pragma once

#include <cstdint>
#include <string>

namespace config {

// Hands the settings of the cloud account that the start has loaded to their cache. UI thread.
void LoadAppCloudCacheFromConfig();

// Stores which senders the user of an account calls advertising; sealed, because it names people. UI thread.
void SetUserPromotionList(int64_t account_id, const std::string& json);

}  // namespace config
