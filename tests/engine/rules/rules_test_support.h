/*
 * Builds rules for tests and turns the rules of an account back into one line of text, so that a
 * test can compare their order, targets and validity at once.
 */
#pragma once

#include <string>
#include <vector>

#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter.h"

namespace test {

// For mails whose subject has the text.
inline shared::filter::Rule MakeRule(const std::string& subject, std::vector<shared::filter::Operation> operations,
                                     int32_t timestamp = 0, int apply = 0) {
  shared::filter::Rule rule;
  rule.conditions = {{.type = 3, .value = subject}};
  rule.operations = std::move(operations);
  rule.timestamp = timestamp;
  rule.apply = apply;
  return rule;
}

inline void SetMovingRules(int64_t account, const std::vector<std::string>& paths) {
  qx::FilterManager::Rules rules;
  // The condition is the same for each path, because DescribeTargets shows targets and no
  // conditions.
  for (const std::string& path : paths) rules.push_back(MakeRule("anything", {{qx::kRuleMove, path}}));
  qx::FilterManager::GetInstance()->set_rules(account, rules);
}

// "Work Gone?": the second rule is invalid.
inline std::string DescribeTargets(int64_t account) {
  std::string text;
  for (const shared::filter::Rule& rule : qx::FilterManager::GetInstance()->GetRules(account)) {
    // Only the first operation is shown, and at(0) throws for a rule that has none.
    text += (text.empty() ? "" : " ") + rule.operations.at(0).value + (rule.invalid ? "?" : "");
  }
  return text;
}

}  // namespace test
