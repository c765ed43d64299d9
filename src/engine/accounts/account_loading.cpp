#include "engine/accounts/account_loading.h"

#include "engine/people/promotion_filter.h"
#include "engine/rules/filter_manager.h"
#include "engine/sending/schedule_mail_checker.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "storage/account/account_config_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/search/search_storage.h"

namespace qx {
namespace {

// When it cannot be stored the converted rules count all the same, and the next start converts them again.
void ConvertOldRules(const storage::AccountStorage& storage, entity::AccountConfig* config) {
  entity::Mailboxes mailboxes;
  if (!config->CloudRules.empty() || config->FilterRules.empty()) return;
  if (!storage.mailbox_provider()->ReadMailboxes(&mailboxes)) return;
  config->CloudRules = FilterManager::ConvertOldRules(std::exchange(config->FilterRules, {}), mailboxes);
  if (!storage.config_provider()->SaveAccountConfig(*config)) LOG(ERROR) << "Converted mail rules cannot be stored";
}

}  // namespace

bool PrepareAccountOnDBThread(const storage::AccountStorage& storage, const entity::AccountMeta& account,
                              AccountContext* context) {
  context->info.meta = account;
  const bool loaded = storage.config_provider()->LoadAccountConfig(&context->info.config);
  if (loaded) ConvertOldRules(storage, &context->info.config);
  if (!loaded || !config::LoadAccountConfigValues(account.id, &context->config_values)) {
    LOG(ERROR) << "Prepare account failure " << LogAccountKey(account.key());
    return false;
  }
  if (!context->info.config.HasCredentials()) {
    LOG(WARNING) << "Account " << account.id << " config incomplete, ignore it";
    return false;
  }
  storage::SearchStorageManager::GetInstance()->AsyncAdd(account.key(), storage.folder());
  return true;
}

void AddAccountToCaches(const entity::AccountInfo& info) {
  cache::GetCacheManager()->AddAccountCache(info);
  FilterManager::GetInstance()->LoadAccountRules(info);
  cache::GetMailManageRulesCache(info.meta.id)->LoadFromJsonString(info.config.MailManageRules);
  cache::GetAccountCloudCache(info.meta.id)->Deserialize(info.config.CloudSyncData);
  PromotionFilter::GetInstance()->LoadUserLists(info.meta.id, info.config.UserPromotionList);
  ScheduleMailChecker::GetInstance()->AddAccount(info.meta.key());
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(info.meta.id)->SetChangeCallback([id = info.meta.id] {
    StartSyncUplinkLoop(id, 2, {});
  });
}

}  // namespace qx
