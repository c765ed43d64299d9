#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "shared/json.h"

namespace shared::filter {

// As stored.
enum ConditionType { kUnknownCondition, kRuleSender, kRuleReceiver, kRuleSubject };
enum MatchKind { kInclude, kNotInclude };

struct Condition {
  int type = 0;  // ConditionType
  int match_kind = kInclude;
  std::string value;  // of an unknown one its JSON, as it came
};

// A new one needs its line in the table of filter_rule.cpp, what it does in engine/rules/filter_execute.cpp, and a box
// in ui/folders/letter_classification_window.cpp.
enum RuleOperation {
  kUnknownOperation,
  kRuleRead,
  kRuleStar,
  kRuleMove,
  kRuleForward,
  kRuleForwardAndDelete,
  kRuleDelete
};

struct Operation {
  int type = 0;       // RuleOperation
  std::string value;  // folder, or address to forward to; of an unknown one its JSON
};

// A mail rule of the user. The stored form, that of the cloud account and that of the settings page are one JSON.
struct Rule : JsonSeriable {
  Json ToJson() const override;
  bool FromJson(const Json& value) override;
  // False: it has a condition or an operation that a later version has made. It stays as it is, for the computers that
  // understand it, and never runs here: without that condition it would delete more than the user wants.
  bool IsUnderstood() const;

  std::string id;  // the same on all of the user's computers, and after each edit
  std::vector<Condition> conditions;
  std::vector<Operation> operations;
  int apply = 0;  // 0 new mail, 1 mail that is there
  bool disable = false, invalid = false;
  int32_t timestamp = 0;
};
std::string ToText(const Rule& rule);  // for the log

// Appends what can be read, each with an id. False: not a JSON list.
bool ParseRules(std::string_view text, std::vector<Rule>* rules);
std::string RulesToJson(const std::vector<Rule>& rules, const std::set<std::string>& left_out = {});
void SortRules(std::vector<Rule>* rules);  // the oldest first
// At most one of each kind, by type: the last one counts, and a delete leaves neither move nor forward.
void NormalizeOperations(std::vector<Operation>* operations);

}  // namespace shared::filter
