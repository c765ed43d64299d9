/*
 * Carries settings text between the configuration services and the caches that use it. The loaders
 * read strings of the application and leave the parsing to the cloud cache or the promotion
 * filter. The setters put a string into a service and serialize it at once, with sealed text
 * encrypted first. The advertising list of a user goes to the cached account as well as to the
 * account's own service.
 */
#include "quorvane/config/cloud_values.h"

#include "quorvane/cache/accounts.h"
#include "quorvane/cache/app_cloud_cache.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/config/config_service_manager.h"
#include "qx/promotion/promotion_filter.h"
#include "shared/security.h"

namespace config {

void LoadAppCloudCacheFromConfig() {
  cache::AppCloudCache* cloud = cache::GetAppCloudCache();
  cloud->DeserializeCloudInfo(GetAppString("CloudInfo"));
  cloud->DeserializeProfile(GetAppString("CloudProfiles"));
  cloud->DeserializeHotkey(GetAppString("CloudHotkeys"));
  cloud->DeserializeContactSettings(GetAppString("CloudContacts"));
}

void LoadPromotionRulesFromConfig() {
  qx::PromotionFilter::GetInstance()->LoadRule(GetAppString("PromotionRule"));
  qx::PromotionFilter::GetInstance()->LoadSysLists(GetAppString("PromotionSysList"));
}

void StoreAppText(std::string_view key, const std::string& text) {
  if (ConfigService* service = GetAppConfigService()) {
    service->SetString(key, text);
    service->Serialize();
  }
}

void StoreSealedAppText(std::string_view key, const std::string& text) {
  // When sealing yields nothing, the stored value stays as it was.
  if (const std::string sealed = shared::EncryptWithMachineKey(text); !sealed.empty()) StoreAppText(key, sealed);
}

void SetUserPromotionList(int64_t account_id, const std::string& json) {
  const std::string sealed = json.empty() ? "" : shared::EncryptWithMachineKey(json);
  // True just when a filled list could not be sealed; an empty one passes and clears both copies.
  if (sealed.empty() != json.empty()) return;  // better the old list than none
  cache::ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.UserPromotionList = sealed; });
  if (ConfigService* service = GetAccountConfigService(account_id)) {
    service->SetString("UserPromotionList", sealed);
    service->Serialize();
  }
}

}  // namespace config
