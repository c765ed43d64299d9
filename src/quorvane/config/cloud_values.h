#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace config {

// Hand what the start has loaded of the cloud account and about advertising mail to their caches. UI thread.
void LoadAppCloudCacheFromConfig();
void LoadPromotionRulesFromConfig();

// Set a setting of the application and have it written; the second under the machine's key. UI thread.
void StoreAppText(std::string_view key, const std::string& text);
void StoreSealedAppText(std::string_view key, const std::string& text);

// Stores which senders the user of an account calls advertising; sealed, because it names people. UI thread.
void SetUserPromotionList(int64_t account_id, const std::string& json);

}  // namespace config
