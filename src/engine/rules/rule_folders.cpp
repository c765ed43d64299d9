#include "engine/rules/rule_folders.h"

#include "engine/rules/filter_manager.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/merge_settings.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/services.h"
#include "platform/base/log.h"

namespace qx {

void SyncRulesToCloud(int64_t account) {
  if (auto* cloud = cache::GetAccountCloudCache(account)) cloud->MarkChanged(cache::AccountCloudCache::kClassifyRules);
  GetServices().cloud->SyncSettings();
}

void NoteEditedRule(int64_t account, int32_t old_timestamp, int32_t timestamp) {
  auto* const cloud = cache::GetAccountCloudCache(account);
  shared::Json* const known =
      cloud ? cloud->FindState(cache::AccountCloudCache::kClassifyRules)->base.Find("data") : nullptr;
  if (!known || timestamp == old_timestamp) return;
  shared::Json rules = shared::Json::MakeArray();
  for (shared::Json rule : known->items()) {
    const bool is_old = rule.Get("timestamp", 0) == old_timestamp || rule.Get(cache::kEditedAt, 0) == old_timestamp;
    if (is_old) rule.Set(cache::kEditedAt, timestamp);
    rules.Add(std::move(rule));
  }
  *known = std::move(rules);
}

void CheckRulesMailbox(int64_t account) {
  FilterManager::GetInstance()->CheckRulesMailbox(account, cache::GetMailboxes(account));
}

void RemoveRulesMailbox(const entity::Mailbox& mailbox) {
  const int64_t account = mailbox.account_id;
  if (!FilterManager::GetInstance()->RemoveRulesMailbox(account, {mailbox}, cache::GetMailboxes(account))) return;
  SyncRulesToCloud(account);
  LOG(WARNING) << "Remove filters with " << mailbox;
}

RulesMailboxUpdate::RulesMailboxUpdate(int64_t account)
    : account_(account), old_paths_(GetDisplayPaths(cache::GetMailboxes(account))) {}

void RulesMailboxUpdate::Commit(const Texts& new_ids) const {
  const Texts paths = GetDisplayPaths(cache::GetMailboxes(account_));
  Texts changed;
  for (const auto& [id, old_path] : old_paths_) {
    const auto new_id = new_ids.find(id);
    const auto path = paths.find(new_id == new_ids.end() ? id : new_id->second);
    if (path != paths.end() && path->second != old_path) changed[old_path] = path->second;
  }
  if (changed.empty()) return;
  if (FilterManager::GetInstance()->UpdateRulesMailbox(account_, changed)) SyncRulesToCloud(account_);
  CheckRulesMailbox(account_);  // a rule may have waited for a folder of the new name
}

}  // namespace qx
