/*
 * Passes folder changes on from the mailbox cache to the rules of FilterManager, and has the
 * settings synced to the cloud when rules were removed or renamed by that. A RulesMailboxUpdate
 * remembers the display paths before a rename, and its Commit compares them with the cache
 * afterwards.
 */
#include "engine/rules/rule_folders.h"

#include "engine/rules/filter_manager.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/services.h"
#include "platform/base/log.h"

namespace qx {

void SyncRulesToCloud(int64_t account) {
  if (auto* cloud = cache::GetAccountCloudCache(account)) cloud->MarkChanged(cache::AccountCloudCache::kClassifyRules);
  GetServices().cloud->SyncSettings();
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
    // Say folder 7 becomes 9 and its path goes from A to B: new_ids leads from 7 to 9, and changed
    // maps A to B. A folder that is gone is skipped.
    const auto new_id = new_ids.find(id);
    const auto path = paths.find(new_id == new_ids.end() ? id : new_id->second);
    if (path != paths.end() && path->second != old_path) changed[old_path] = path->second;
  }
  if (changed.empty()) return;
  // Rewriting comes before the check, which would otherwise mark the rules with old paths as
  // invalid.
  if (FilterManager::GetInstance()->UpdateRulesMailbox(account_, changed)) SyncRulesToCloud(account_);
  CheckRulesMailbox(account_);  // a rule may have waited for a folder of the new name
}

}  // namespace qx
