#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "entity/account.h"
#include "entity/mailbox.h"
#include "platform/base/exit_manager.h"
#include "shared/filter_rule.h"

namespace qx {

// By id, of the folders into which users sort mail.
std::map<std::string, std::string> GetDisplayPaths(const entity::Mailboxes& mailboxes);

// The mail rules of the active accounts, the oldest first. A rule names the folder that it fills by its display path.
// Every change is stored as the account's "CloudRules", and the ClassificationNotification
// follows. Any thread.
class FilterManager {
 public:
  using Rules = std::vector<shared::filter::Rule>;
  static FilterManager* GetInstance() { return platform::Lazy<FilterManager>::Get(); }

  void LoadAccountRules(const entity::AccountInfo& account);
  void RemoveAccount(int64_t account);

  Rules GetRules(int64_t account) const;
  bool IsGmailAccount(int64_t account) const;
  void set_rules(int64_t account, Rules rules);

  // Each answers whether a rule has changed.
  // Marks the rules whose folder is none of these, and no others, as invalid.
  bool CheckRulesMailbox(int64_t account, const entity::Mailboxes& mailboxes);
  // Drops the rules that fill one of the removed folders. `others` has at least their ancestors.
  bool RemoveRulesMailbox(int64_t account, const entity::Mailboxes& removed, const entity::Mailboxes& others);
  bool UpdateRulesMailbox(int64_t account, const std::map<std::string, std::string>& paths);  // new ones by old ones

  // From "FilterRules", in which a move names its folder by id.
  static std::string ConvertOldRules(std::string_view text, const entity::Mailboxes& mailboxes);

 private:
  bool Change(int64_t account, const std::function<bool(Rules* rules)>& change);
  void Save(int64_t account);
  void SaveRules(int64_t account);

  mutable std::mutex lock_;
  std::map<int64_t, Rules> rules_;
  std::set<int64_t> gmail_accounts_;
};

}  // namespace qx
