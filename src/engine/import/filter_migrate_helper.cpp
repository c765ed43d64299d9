/*
 * Brings the rules of an account's old folder into those it has here, as a chain of tasks in which
 * each step starts the next. A database task reads the mailboxes, then the rules are converted and
 * their losses noted, the UI thread merges them into the rule manager, and a second database task
 * stores the merged list. Its outcome goes to done.
 */
#include "engine/import/filter_migrate_helper.h"

#include <algorithm>

#include "engine/import/account_mails_state.h"
#include "engine/import/earlier_rules.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/rule_folders.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"

namespace migration {
namespace {

using Rules = std::vector<shared::filter::Rule>;

// By the earlier number.
std::map<int32_t, std::string> GetFolderPaths(const AccountRecord& account, const entity::Mailboxes& mailboxes) {
  const std::map<std::string, std::string> paths = qx::GetDisplayPaths(mailboxes);
  std::map<int32_t, std::string> result;
  for (const auto& [id, number] : account.accountMbox) {
    // A mailbox without a display path is left out. If two mailboxes have the same number, the one
    // visited last gives the path.
    if (const auto path = paths.find(id); path != paths.end()) result[number] = path->second;
  }
  return result;
}

// An interrupted import may have brought it already.
bool IsSameRule(const shared::filter::Rule& a, const shared::filter::Rule& b) {
  const auto is_same_condition = [](const auto& one, const auto& other) {
    return std::tie(one.type, one.match_kind, one.value) == std::tie(other.type, other.match_kind, other.value);
  };
  const auto is_same_operation = [](const auto& one, const auto& other) {
    return one.type == other.type && one.value == other.value;
  };
  // Compared pairwise and in order: the same two conditions the other way round make another rule.
  return std::ranges::equal(a.conditions, b.conditions, is_same_condition) &&
         std::ranges::equal(a.operations, b.operations, is_same_operation);
}

// UI thread.
void AddRules(int64_t account, Rules added) {
  Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  // With A and B here and B and C added, only C is left. It goes behind B, so the rules the
  // account has already keep their precedence.
  std::erase_if(added, [&](const auto& rule) {
    return std::ranges::any_of(rules, [&](const auto& known) { return IsSameRule(rule, known); });
  });
  // Without this an import that brings nothing new would still set the rules and sync them.
  if (added.empty()) return;
  LOG(INFO) << "Migration filters " << added.size() << ", account " << account;
  std::ranges::move(added, std::back_inserter(rules));
  qx::FilterManager::GetInstance()->set_rules(account, std::move(rules));
  qx::SyncRulesToCloud(account);
}

// Their settings are written, too, but tell nobody whether that went well. QX_DB.
bool StoreRules(int64_t account) {
  storage::AccountConfigProvider* const settings = storage::GetAccountConfigProvider(account);
  const Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  // Without settings or without rules there is nothing to write, which counts as stored.
  return !settings || rules.empty() || settings->Set("CloudRules", shared::filter::RulesToJson(rules));
}

void ConvertRules(const ContextPtr& context, const entity::Mailboxes& mailboxes,
                  const std::function<void(bool stored)>& done) {
  const AccountRecord& account = *context->GetAccount();
  EarlierRules earlier = account.noImport ? ReadBlockedSenders(account.accountPath)
                                          : ReadEarlierRules(account.accountPath, GetFolderPaths(account, mailboxes));
  // Asked after reading, as a folder that vanished meanwhile could pass for one with few rules. On
  // false the import has already been sent elsewhere, so done is not called.
  if (!CheckOldFolder(context)) return;
  for (const std::string& name : earlier.lost) {
    context->AddLoss({.kind = Loss::kRule, .email = account.email, .name = name});
  }
  for (const std::string& name : earlier.incomplete) {
    context->AddLoss({.kind = Loss::kPartOfRule, .email = account.email, .name = name});
  }
  // The store is posted from the reply, because StoreRules reads back from the manager what
  // AddRules has merged.
  const bool posted = shared::PostTaskAndReply(
      shared::QX_MAIN, [id = account.qxId, rules = std::move(earlier.rules)] { AddRules(id, rules); },
      [id = account.qxId, done] {
        const auto store = [id] { return StoreRules(id); };
        if (!shared::PostTaskForResult(shared::QX_DB, store, done)) done(false);
      });
  if (!posted) done(false);
}

}  // namespace

void MigrateFilters(const ContextPtr& context, std::function<void(bool stored)> done) {
  const auto read = [id = context->GetAccount()->qxId] { return ReadMailboxes(id); };
  const auto convert = [context, done](const entity::Mailboxes& mailboxes) { ConvertRules(context, mailboxes, done); };
  if (!shared::PostTaskForResult(shared::QX_DB, read, convert)) done(false);
}

}  // namespace migration
