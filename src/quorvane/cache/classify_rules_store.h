#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "platform/base/exit_manager.h"
#include "shared/filter_rule.h"

namespace cache {

// The way to the mail rules of an account, filled by who keeps them. As long as it is empty they do not travel to or
// from the cloud, and nobody hears of changed folders. UI thread.
struct ClassifyRulesStore {
  using Rules = std::vector<shared::filter::Rule>;
  static ClassifyRulesStore* GetInstance() { return platform::Lazy<ClassifyRulesStore>::Get(); }
  bool exists() const { return get_rules && set_rules; }

  std::function<Rules(int64_t account)> get_rules;
  std::function<void(int64_t account, const Rules& rules)> set_rules;  // also verifies the folders that they name

  // Marks the rules whose folder is none of these, and no others, as invalid.
  std::function<void(int64_t account, const entity::Mailboxes& mailboxes)> check_mailboxes;
  // True: rules have changed. The first has new display paths by old ones; the second drops the rules that fill it.
  std::function<bool(int64_t account, const std::map<std::string, std::string>& paths)> update_mailboxes;
  std::function<bool(int64_t account, const entity::Mailbox& mailbox)> remove_mailbox;
};

}  // namespace cache
