/*
 * Brings a stored account into use in two steps. The first reads its settings on the database
 * thread into an AccountContext and turns away accounts that cannot be read or have no login. The
 * second spreads the settings over the caches and services on the UI thread, where a change in the
 * sync cache from then on starts the upload of changes.
 */
#include "quorvane/account/account_loading.h"

#include "platform/base/log.h"
#include "quorvane/cache/account_cloud_cache.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_manage_rules_cache.h"
#include "quorvane/config/config_service_manager.h"
#include "qx/promotion/promotion_filter.h"
#include "qx/service/mail_sync_service.h"
#include "qx/service/schedule_mail_checker.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_storage.h"
#include "storage/mail/sync_cache.h"
#include "storage/search/search_storage.h"

namespace qx {

// After false the context may be half filled, with the meta data already in it, so it must not be
// used.
bool PrepareAccountOnDBThread(const storage::AccountStorage& storage, const entity::AccountMeta& account,
                              AccountContext* context) {
  context->info.meta = account;
  if (!storage.config_provider()->LoadAccountConfig(&context->info.config) ||
      !config::LoadAccountConfigValues(account.id, &context->config_values)) {
    LOG(ERROR) << "Prepare account failure " << LogAccountKey(account.key());
    return false;
  }
  if (!context->info.config.HasCredentials()) {
    LOG(WARNING) << "Account " << account.id << " config incomplete, ignore it";
    return false;
  }
  // Comes last, so that an account that is left out is not added to the search.
  storage::SearchStorageManager::GetInstance()->AsyncAdd(account.key(), storage.folder());
  return true;
}

void AddAccountToCaches(const entity::AccountInfo& info) {
  cache::GetCacheManager()->AddAccountCache(info);
  cache::GetMailManageRulesCache(info.meta.id)->LoadFromJsonString(info.config.MailManageRules);
  cache::GetAccountCloudCache(info.meta.id)->Deserialize(info.config.CloudSyncData);
  PromotionFilter::GetInstance()->LoadUserLists(info.meta.id, info.config.UserPromotionList);
  ScheduleMailChecker::GetInstance()->AddAccount(info.meta.key());
  // The callback outlives this call, so it takes a copy of the id and not the reference to `info`.
  storage::SyncCacheManager::GetInstance()->GetOrCreateCache(info.meta.id)->SetChangeCallback([id = info.meta.id] {
    StartSyncUplinkLoop(id, 2, {});
  });
}

std::string LogAccountKey(entity::AccountKey account) {
  static constexpr const char* kKinds[] = {"Unknown ", "RORAV ", "IMAP ", "POP3 ", "Exchange "};
  // A kind outside the table falls back to entry 0: kind 2 with id 7 gives "IMAP 7", kind 9 gives
  // "Unknown 7".
  return kKinds[account.kind < std::size(kKinds) ? account.kind : 0] + std::to_string(account.id);
}

}  // namespace qx
