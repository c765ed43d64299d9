/*
 * Decides which operations a set of rules asks for on one mail. kConditions says for each known
 * condition type where to look for the text and whether one hit is enough. MatchConditions tests a
 * rule against it, and CollectOperations goes through the rules from newest to oldest, trims what
 * older rules and rules made after the mail may do, and has the result normalized. Nothing is
 * carried out here.
 */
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

bool IsIn(const entity::MailAddress& address, const std::string& text) {
  return address.name.contains(text) || address.mail.contains(text);
}

bool IsIn(const entity::AddressList& list, const std::string& text) {
  return std::ranges::any_of(list.items(), [&](const auto& address) { return IsIn(address, text); });
}

struct ConditionInfo {
  shared::filter::ConditionType type;
  bool (*has)(const entity::MailMeta& mail, const std::string& text);
  bool one_is_enough;  // of several that want a text
};
constexpr ConditionInfo kConditions[] = {
    {kRuleSender, [](const auto& mail, const auto& text) { return IsIn(mail.Froms, text) || IsIn(mail.Sender, text); },
     true},
    {kRuleReceiver,
     [](const auto& mail, const auto& text) {
       return IsIn(mail.Tos, text) || IsIn(mail.Bccs, text) || IsIn(mail.Ccs, text);
     },
     false},
    {kRuleSubject, [](const auto& mail, const auto& text) { return mail.Subject.contains(text); }, false},
};

}  // namespace

bool MatchConditions(const entity::MailMeta& mail, const Rule& rule) {
  size_t known = 0;
  for (const ConditionInfo& info : kConditions) {
    size_t count = 0, holding = 0;
    bool needs_all = !info.one_is_enough;
    for (const Condition& condition : rule.conditions) {
      if (condition.type != info.type) continue;
      const bool is_unwanted = condition.match_kind == kNotInclude;
      ++count;
      // An empty value never holds, neither for wanted nor for unwanted text.
      holding += !condition.value.empty() && info.has(mail, condition.value) != is_unwanted;
      needs_all |= is_unwanted;
    }
    // Two wanted senders of which one fits give count 2 and holding 1, which passes. Add an
    // unwanted sender and needs_all is set, so all three must hold.
    if (holding < count && (needs_all || holding == 0)) return false;
    known += count;
  }
  // Without a condition, or with one that says nothing here, it would delete or forward more than the user wants.
  return known > 0 && known == rule.conditions.size();
}

std::vector<Operation> CollectOperations(const entity::MailMeta& mail, const std::vector<Rule>& rules) {
  std::vector<Operation> collected;
  bool is_newest = true;
  for (const Rule& rule : std::views::reverse(rules)) {
    // The division brings the date to the unit of the timestamp: a mail of 1700000000000 came
    // before a rule of 1700000001.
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
    // The loop goes backwards, so putting each older rule's operations in front restores the
    // order: rules 3, 2, 1 give 1, 2, 3.
    collected.insert(collected.begin(), own.begin(), own.end());
    // Cleared only by a rule that fits, so a disabled newer rule does not cost an older one its
    // right to delete.
    is_newest = false;
  }
  shared::filter::NormalizeOperations(&collected);
  return collected;
}

}  // namespace qx
