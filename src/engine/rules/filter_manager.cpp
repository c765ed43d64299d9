/*
 * Keeps the sorted rules of the accounts in memory and in step with the folders, which they name
 * by display path. Readers get copies under lock_. set_rules and Change alter the rules under the
 * lock, release it and then call Save, which brings SaveRules to the main thread, where the
 * current rules are written and the observers told. LoadAccountRules and RemoveAccount change the
 * memory alone, and ConvertOldRules works on a text without touching it.
 */
#include "engine/rules/filter_manager.h"

#include <algorithm>

#include "engine/rules/mail_filter.h"
#include "entity/account_traits.h"
#include "model/lookup/account_config_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "storage/mail/mailbox_names.h"

namespace qx {
namespace {

using shared::filter::Operation;
using shared::filter::Rule;

// kRuleDelete does not count, as its target is found by folder type and not by path.
template <class Test>
bool MovesTo(const Rule& rule, Test is_path) {
  return std::ranges::any_of(rule.operations, [&](const Operation& operation) {
    return operation.type == kRuleMove && is_path(operation.value);
  });
}

}  // namespace

// Maps ids to display paths; BuildMailboxTree gives the opposite direction. Of two folders with
// the same id the later one counts.
std::map<std::string, std::string> GetDisplayPaths(const entity::Mailboxes& mailboxes) {
  std::map<std::string, entity::Mailbox> by_id;
  for (const entity::Mailbox& mailbox : mailboxes) by_id[mailbox.Id] = mailbox;
  return storage::BuildMailboxTreeFromMap(by_id);
}

void FilterManager::LoadAccountRules(const entity::AccountInfo& account) {
  Rules rules;
  // Parsing and sorting come before the lock, so readers do not wait for them. Nothing is saved,
  // since the rules come from the configuration itself.
  shared::filter::ParseRules(account.config.CloudRules, &rules);
  shared::filter::SortRules(&rules);
  const std::lock_guard guard(lock_);
  rules_[account.meta.id] = std::move(rules);
  if (entity::TraitsOf(account.meta.type).keeps_folders && shared::IsGmailDomain(account.config.GetServerDomain())) {
    gmail_accounts_.insert(account.meta.id);
  }
}

void FilterManager::RemoveAccount(int64_t account) {
  const std::lock_guard guard(lock_);
  rules_.erase(account);
  gmail_accounts_.erase(account);
}

FilterManager::Rules FilterManager::GetRules(int64_t account) const {
  const std::lock_guard guard(lock_);
  const auto found = rules_.find(account);
  return found == rules_.end() ? Rules() : found->second;
}

bool FilterManager::IsGmailAccount(int64_t account) const {
  const std::lock_guard guard(lock_);
  return gmail_accounts_.contains(account);
}

void FilterManager::set_rules(int64_t account, Rules rules) {
  for (Rule& rule : rules) {
    // FilterAccount finds a rule by its id, so none may be stored without one.
    if (rule.id.empty()) rule.id = platform::NewGuid();  // just made
  }
  shared::filter::SortRules(&rules);
  {
    // The guard must be gone before Save: on the main thread that runs SaveRules at once, and
    // GetRules takes lock_ again.
    const std::lock_guard guard(lock_);
    rules_[account] = std::move(rules);
  }
  Save(account);
}

bool FilterManager::CheckRulesMailbox(int64_t account, const entity::Mailboxes& mailboxes) {
  return Change(account, [&](Rules* rules) {
    // Against an empty folder list, every rule that moves mail would become invalid.
    if (mailboxes.empty()) return false;
    const std::map<std::string, std::string> ids = storage::BuildMailboxTree(mailboxes);
    bool changed = false;
    for (Rule& rule : *rules) {
      // What is wrong with any other is no matter of folders.
      if (!MovesTo(rule, [](const std::string&) { return true; })) continue;
      // One missing folder is enough. When it is back, the rule becomes valid again.
      const bool invalid = MovesTo(rule, [&](const std::string& path) { return !ids.contains(path); });
      // exchange returns the old value, so `changed` is set just when a flag flips, and a check
      // that finds nothing new saves nothing.
      changed |= std::exchange(rule.invalid, invalid) != invalid;
    }
    return changed;
  });
}

bool FilterManager::RemoveRulesMailbox(int64_t account, const entity::Mailboxes& removed,
                                       const entity::Mailboxes& others) {
  return Change(account, [&](Rules* rules) {
    entity::Mailboxes all = others;
    all.insert(all.end(), removed.begin(), removed.end());
    // Worked out over the removed and the other folders together, as the tree stood before the
    // removal.
    const std::map<std::string, std::string> paths = GetDisplayPaths(all);
    const auto is_removed = [&](const std::string& path) {
      return std::ranges::any_of(removed, [&](const entity::Mailbox& mailbox) {
        return paths.contains(mailbox.Id) && paths.at(mailbox.Id) == path;
      });
    };
    // The whole rule goes, with whatever else it does.
    return std::erase_if(*rules, [&](const Rule& rule) { return MovesTo(rule, is_removed); }) > 0;
  });
}

bool FilterManager::UpdateRulesMailbox(int64_t account, const std::map<std::string, std::string>& paths) {
  return Change(account, [&](Rules* rules) {
    bool changed = false;
    for (Rule& rule : *rules) {
      for (Operation& operation : rule.operations) {
        // The path is looked up once per operation: with A renamed to B and B to C, a rule for A
        // ends at B, not at C.
        const auto path = paths.find(operation.value);
        if (operation.type != kRuleMove || path == paths.end()) continue;
        LOG(INFO) << "FilterManager change rule mailbox " << path->first << " to " << path->second;
        operation.value = path->second;
        changed = true;
      }
    }
    return changed;
  });
}

std::string FilterManager::ConvertOldRules(std::string_view text, const entity::Mailboxes& mailboxes) {
  const std::map<std::string, std::string> paths = GetDisplayPaths(mailboxes);
  Rules rules;
  shared::filter::ParseRules(text, &rules);
  for (Rule& rule : rules) {
    const auto move = std::ranges::find(rule.operations, int{kRuleMove}, &Operation::type);
    if (move == rule.operations.end()) continue;
    // Old rules name the folder by its id, which is the key of `paths`. An unknown id makes the
    // rule invalid and puts the inbox in its place; |= keeps a rule invalid that was so before.
    const auto path = paths.find(move->value);
    rule.invalid |= path == paths.end();
    move->value = path == paths.end() ? "收件箱" : path->second;
  }
  return shared::filter::RulesToJson(rules);
}

bool FilterManager::Change(int64_t account, const std::function<bool(Rules* rules)>& change) {
  {
    const std::lock_guard guard(lock_);
    const auto found = rules_.find(account);
    // `change` runs under lock_, so it must not call GetRules or another method that takes it.
    // When it returns false, nothing is saved.
    if (found == rules_.end() || found->second.empty() || !change(&found->second)) return false;
  }
  Save(account);
  return true;
}

// At once where that is possible: a posted task does not run when the client ends first.
void FilterManager::Save(int64_t account) {
  LOG(INFO) << "FilterManager save filter to db. " << account;
  if (shared::IsOnThread(shared::QX_MAIN)) return SaveRules(account);
  shared::PostTaskToMain([account] { GetInstance()->SaveRules(account); });
}

// Those of now, so that the order of these tasks does not matter.
void FilterManager::SaveRules(int64_t account) {
  storage::AccountConfigUtil::UpdateCloudRules(account, shared::filter::RulesToJson(GetRules(account)));
  shared::PostTaskToMain([account] {  // who changes the rules may be an observer himself
    using Notification = notify::ClassificationNotification;
    Notification::GetList()->Notify(&Notification::Observer::OnClassificationChanged, account);
  });
}

}  // namespace qx
