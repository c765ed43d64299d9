#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/base/exit_manager.h"
#include "shared/filter_rule.h"

namespace cache {

// The way to the mail rules of an account, filled by who keeps them. As long as it is empty they do not travel to or
// from the cloud. UI thread.
struct ClassifyRulesStore {
  using Rules = std::vector<shared::filter::Rule>;
  static ClassifyRulesStore* GetInstance() { return platform::Lazy<ClassifyRulesStore>::Get(); }
  bool exists() const { return get_rules && set_rules; }

  std::function<Rules(int64_t account)> get_rules;
  std::function<void(int64_t account, const Rules& rules)> set_rules;  // also verifies the folders that they name
};

}  // namespace cache
