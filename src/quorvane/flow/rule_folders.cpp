/*
 * Keeps classification rules pointing at the right folders, by way of callbacks in
 * ClassifyRulesStore that may be unset. RulesMailboxUpdate notes the folder paths when it is
 * constructed, so it must exist before the cached folders change, and Commit must run after. When
 * a callback reports that it changed rules, they are marked as changed in the account's cloud
 * cache.
 */
#include "quorvane/flow/rule_folders.h"

#include "quorvane/cache/account_cloud_cache.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/classify_rules_store.h"
#include "qx/cache/mailbox_cache_util.h"
#include "storage/mail/mailbox_names.h"

namespace qx {
namespace {

RulesMailboxUpdate::Texts GetPathsById(int64_t account) {
  std::map<std::string, entity::Mailbox> mailboxes;
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account)) mailboxes[mailbox.Id] = mailbox;
  return storage::BuildMailboxTreeFromMap(mailboxes);
}

void MarkRulesChanged(int64_t account) {
  if (auto* cloud = cache::GetAccountCloudCache(account)) cloud->MarkChanged(cache::AccountCloudCache::kClassifyRules);
}

}  // namespace

void CheckRulesMailbox(int64_t account) {
  const auto& check = cache::ClassifyRulesStore::GetInstance()->check_mailboxes;
  if (!check) return;
  const entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  if (!mailboxes.empty()) check(account, mailboxes);
}

void RemoveRulesMailbox(const entity::Mailbox& mailbox) {
  const auto& remove = cache::ClassifyRulesStore::GetInstance()->remove_mailbox;
  if (remove && remove(mailbox.account_id, mailbox)) MarkRulesChanged(mailbox.account_id);
}

RulesMailboxUpdate::RulesMailboxUpdate(int64_t account) : account_(account), old_paths_(GetPathsById(account)) {}

void RulesMailboxUpdate::Commit(const Texts& new_ids) const {
  const auto& update = cache::ClassifyRulesStore::GetInstance()->update_mailboxes;
  if (!update) return;
  const Texts paths = GetPathsById(account_);
  Texts changed;
  // If folder A at Work becomes folder B at Jobs, new_ids leads from A to B and the rules get Work
  // to Jobs. An id missing from new_ids is looked up unchanged.
  for (const auto& [id, old_path] : old_paths_) {
    const auto new_id = new_ids.find(id);
    const auto path = paths.find(new_id == new_ids.end() ? id : new_id->second);
    // Folders that are gone or kept their path are left out.
    if (path != paths.end() && path->second != old_path) changed[old_path] = path->second;
  }
  if (!changed.empty() && update(account_, changed)) MarkRulesChanged(account_);
}

}  // namespace qx
