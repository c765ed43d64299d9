#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "shared/filter_rule.h"

namespace migration {

// The mail rules of one account of the earlier product, as rules of ours, the first to apply first.
//
// Ours know less. One that could not be taken over whole is switched off: it would catch mails that the user never
// meant, and may delete them.
struct EarlierRules {
  std::vector<shared::filter::Rule> rules;
  std::vector<std::string> lost;        // names of those of which nothing is left
  std::vector<std::string> incomplete;  // and of those that do less than they did, or nothing until the user looks
};
// folders: display paths, by the earlier number.
EarlierRules ReadEarlierRules(const std::string& account_folder, const std::map<int32_t, std::string>& folders);
EarlierRules ReadBlockedSenders(const std::string& account_folder);  // these alone

}  // namespace migration
