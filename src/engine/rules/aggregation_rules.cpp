/*
 * Changes an account's cached mail management rules and passes each change on to the stored
 * configuration, the cloud settings and the observers. Adding, removing and replacing end in
 * StoreRules, which gets nothing but the account id, so the cache has to hold the new rules before
 * it is called. An account without a rules cache is left alone, and a lookup there gives a default
 * rule.
 */
#include "engine/rules/aggregation_rules.h"

#include <algorithm>
#include <iterator>

#include "model/cache/account_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/account_config_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/time.h"

namespace qx {
namespace {

using Rules = cache::MailManageRulesCache::Rules;

// ModifyTime is left out, so a rule that was deleted and made anew counts as the same.
bool HasSame(const Rules& rules, const MailManageRule& wanted) {
  return std::ranges::any_of(rules,
                             [&](const auto& rule) { return rule.Type == wanted.Type && rule.Value == wanted.Value; });
}

void StoreRules(int64_t account) {
  storage::AccountConfigUtil::UpdateMailManageRules(account);
  cache::GetAccountCloudCache(account)->MarkChanged(cache::AccountCloudCache::kManageRules);
  GetServices().cloud->SyncSettings();
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailManageRulesChanged, account);
}

void AddRule(int64_t account, MailManageRule::Kind type, const std::string& value) {
  cache::MailManageRulesCache* const rules = cache::GetMailManageRulesCache(account);
  if (!rules || value.empty()) return;
  MailManageRule rule;
  rule.Type = type;
  rule.Value = value;
  rule.ModifyTime = platform::NowSeconds();
  rules->AddRule(rule);
  StoreRules(account);
}

}  // namespace

void AddSenderAggregationRule(int64_t account, const std::string& address) {
  AddRule(account, MailManageRule::kSender, address);
}

void AddSubjectAggregationRule(int64_t account, const std::string& text) {
  AddRule(account, MailManageRule::kSubject, text);
}

void RemoveAggregationRule(int64_t account, const std::string& key) {
  cache::MailManageRulesCache* const rules = cache::GetMailManageRulesCache(account);
  // When RemoveRule reports false, nothing is stored, synced or told.
  if (rules && rules->RemoveRule(key)) StoreRules(account);
}

void SetAggregationRules(int64_t account, const Rules& before, Rules rules) {
  cache::MailManageRulesCache* const cached = cache::GetMailManageRulesCache(account);
  if (!cached) return;
  const Rules& now = cached->GetRules();
  // With `before` {A, B, D}, a wanted list {B, D} and a cache that meanwhile holds {A, D, C}, this
  // step drops B, which is gone from the cache, and the next one appends C, which `before` did not
  // have. A is in `before` and so stays deleted: the result is {D, C}. A rule that the cache lacks
  // cannot come in this way.
  std::erase_if(rules, [&](const MailManageRule& rule) { return !HasSame(now, rule); });
  std::ranges::copy_if(now, std::back_inserter(rules), [&](const auto& rule) { return !HasSame(before, rule); });
  cached->SetRules(std::move(rules));
  StoreRules(account);
}

MailManageRule GetMailManageRule(int64_t account, const std::string& key) {
  MailManageRule rule;
  const cache::MailManageRulesCache* const rules = cache::GetMailManageRulesCache(account);
  if (rules) rules->FindRule(key, &rule);
  return rule;
}

}  // namespace qx
