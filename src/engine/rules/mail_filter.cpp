#include "engine/rules/mail_filter.h"

#include <algorithm>
#include <ranges>

#include "platform/base/log.h"

namespace qx {
namespace {

using shared::filter::Condition;
using shared::filter::Operation;
using shared::filter::Rule;
using enum shared::filter::ConditionType;
using enum shared::filter::MatchKind;

constexpr int kNewMail = 0;  // Rule::apply

bool IsFound(const entity::MailMeta& mail, const Condition& condition) {
  const auto in_address = [&](const entity::MailAddress& address) {
    return address.name.contains(condition.value) || address.mail.contains(condition.value);
  };
  const auto in_list = [&](const entity::AddressList& list) { return std::ranges::any_of(list.items(), in_address); };
  if (condition.type == kRuleSender) return in_address(mail.Froms) || in_address(mail.Sender);
  if (condition.type == kRuleReceiver) return in_list(mail.Tos) || in_list(mail.Bccs) || in_list(mail.Ccs);
  return mail.Subject.contains(condition.value);
}

bool Holds(const entity::MailMeta& mail, const Condition& condition) {
  return !condition.value.empty() && IsFound(mail, condition) != (condition.match_kind == kNotInclude);
}

}  // namespace

bool MatchConditions(const entity::MailMeta& mail, const Rule& rule) {
  int known = 0, senders = 0, holding_senders = 0;
  bool needs_all_senders = false;
  for (const Condition& condition : rule.conditions) {
    if (condition.type < kRuleSender || condition.type > kRuleSubject) continue;
    ++known;
    if (condition.type == kRuleSender) {
      ++senders;
      holding_senders += Holds(mail, condition);
      needs_all_senders |= condition.match_kind == kNotInclude;
    } else if (!Holds(mail, condition)) {
      return false;
    }
  }
  // A rule of which no condition is understood would delete or forward every mail.
  return known > 0 && (holding_senders == senders || (holding_senders > 0 && !needs_all_senders));
}

std::vector<Operation> CollectOperations(const entity::MailMeta& mail, const std::vector<Rule>& rules) {
  std::vector<Operation> collected;
  bool is_newest = true;
  for (const Rule& rule : std::views::reverse(rules)) {
    const bool came_before = mail.ReceivedDate / 1000 < rule.timestamp;
    const bool is_off = rule.disable || rule.invalid || !rule.IsUnderstood();
    if (is_off || (came_before && rule.apply == kNewMail) || !MatchConditions(mail, rule)) continue;
    VLOG(3) << "Mail conform to rule, account " << mail.account_id << ", mail " << mail.LocalId << ", rule "
            << ToText(rule);
    std::vector<Operation> own;
    for (Operation operation : rule.operations) {
      if (!is_newest && operation.type == kRuleForwardAndDelete) operation.type = kRuleForward;
      if (!is_newest && operation.type == kRuleDelete) continue;
      // Paging and searches bring mails of years ago that are new to the store.
      if (came_before && (operation.type == kRuleForward || operation.type == kRuleForwardAndDelete)) continue;
      own.push_back(std::move(operation));
    }
    collected.insert(collected.begin(), own.begin(), own.end());
    is_newest = false;
  }
  shared::filter::NormalizeOperations(&collected);
  return collected;
}

}  // namespace qx
