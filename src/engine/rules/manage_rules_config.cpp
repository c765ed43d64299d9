/*
 * Stores one account's manage rules as JSON, once in the cached account and once in its settings.
 * The text is made once so that both hold the same, and without rules or settings neither is
 * touched.
 */
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/settings/config_service_manager.h"

namespace storage {

void AccountConfigUtil::UpdateMailManageRules(int64_t account) {
  const cache::MailManageRulesCache* const rules = cache::GetMailManageRulesCache(account);
  config::ConfigService* const settings = config::GetAccountConfigService(account);
  if (!rules || !settings) return;
  const std::string text = rules->ToJsonString();
  cache::ChangeAccount(account, [&](entity::AccountInfo* info) { info->config.MailManageRules = text; });
  settings->SetString("MailManageRules", text);
  settings->Serialize();
}

}  // namespace storage
