#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "shared/json.h"

namespace shared::filter {

// As stored.
enum ConditionType { kRuleSender = 1, kRuleReceiver, kRuleSubject };
enum MatchKind { kInclude, kNotInclude };

struct Condition {
  int type = 0;  // ConditionType
  int match_kind = kInclude;
  std::string value;
};

// A new one needs its line in the table of filter_rule.cpp, what it does in engine/rules/filter_execute.cpp, and a box
// in ui/folders/letter_classification_window.cpp.
enum RuleOperation { kRuleRead = 1, kRuleStar, kRuleMove, kRuleForward, kRuleForwardAndDelete, kRuleDelete };

struct Operation {
  int type = 0;       // RuleOperation
  std::string value;  // folder, or address to forward to
};

// A mail rule of the user. The stored form, that of the cloud account and that of the settings page are one JSON.
struct Rule : JsonSeriable {
  Json ToJson() const override;
  // What is unknown in it is left out. A rule that is left without conditions matches no mail, or it would delete or
  // forward all of them.
  bool FromJson(const Json& value) override;

  std::vector<Condition> conditions;
  std::vector<Operation> operations;
  int apply = 0;  // 0 new mail, 1 mail that is there
  bool disable = false, invalid = false;
  int32_t timestamp = 0;
};
std::string ToText(const Rule& rule);  // for the log

// Appends what can be read. False: not a JSON list.
bool ParseRules(std::string_view text, std::vector<Rule>* rules);
std::string RulesToJson(const std::vector<Rule>& rules, const std::set<std::string>& left_out = {});
void SortRules(std::vector<Rule>* rules);  // the oldest first
// At most one of each kind, by type: the last one counts, and a delete leaves neither move nor forward.
void NormalizeOperations(std::vector<Operation>* operations);

}  // namespace shared::filter
