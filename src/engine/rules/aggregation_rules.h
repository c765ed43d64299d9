#pragma once

#include <cstdint>
#include <string>

#include "model/cache/mail_manage_rules_cache.h"

// The rules by which the mail list gathers mails in one entry. Each change is stored, and the observers are told. UI
// thread.
namespace qx {

void AddSenderAggregationRule(int64_t account, const std::string& address);
void AddSubjectAggregationRule(int64_t account, const std::string& text);  // that the subject contains
void RemoveAggregationRule(int64_t account, const std::string& key);
// In the place of `before`. What another computer has made or deleted since then holds.
void SetAggregationRules(int64_t account, const cache::MailManageRulesCache::Rules& before,
                         cache::MailManageRulesCache::Rules rules);
MailManageRule GetMailManageRule(int64_t account, const std::string& key);  // without a type: there is none

}  // namespace qx
