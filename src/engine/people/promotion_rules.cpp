/*
 * Turns the server's XML rule text into an ordered list of conditions and decides with it whether
 * a mail is advertising. Parsing is all or nothing, so evaluation sees either the complete list or
 * an empty one. Evaluation knows only the order and the logic; whether a field matches a list is
 * left to the caller's test function.
 */
#include "engine/people/promotion_rules.h"

#include <algorithm>
#include <optional>

#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/xml.h"

namespace qx {
namespace {

using shared::xml::Element;

// `words` in the order of the enumeration.
template <class Enum>
bool ReadWord(std::string_view text, std::initializer_list<std::string_view> words, Enum* value) {
  // The position of the word becomes the enum value, so each word list must keep the enumeration's
  // order. Without a match `*value` stays as it was.
  const auto found = std::ranges::find_if(words, [&](auto word) { return platform::EqualsIgnoringCase(word, text); });
  if (found == words.end()) return false;
  *value = static_cast<Enum>(found - words.begin());
  return true;
}

bool ReadExpression(const Element& element, PromotionExpression* expression) {
  using shared::xml::GetAttribute;
  expression->ignore_case = platform::EqualsIgnoringCase(GetAttribute(element, "ignore-case"), "true");
  return ReadWord(element.name, {"subject", "from", "summary", "to", "cc"}, &expression->name) &&
         ReadWord(shared::TrimAscii(element.text),
                  {"${SYS_DOMAINS_WHITE_LIST}", "${SYS_SUBJECT_WHITE_LIST}", "${SYS_FROM_DOMAINS_BLACK_LIST}",
                   "${SYS_FROM_ADDRESS_BLACK_LIST}", "${USER_FROM_WHITE_LIST}", "${USER_FROM_BLACK_LIST}"},
                  &expression->value) &&
         ReadWord(GetAttribute(element, "match"), {"in", "not-only", "is", "contains"}, &expression->match_type);
}

const Element* FindFirstIn(const Element& element, std::string_view name) {
  const Element* parent = shared::xml::FindElement(element, name);
  return parent && !parent->children.empty() ? &parent->children.front() : nullptr;
}

bool ReadCondition(const Element& element, PromotionCondition* condition) {
  const Element *test = FindFirstIn(element, "conds"), *action = FindFirstIn(element, "then");
  // `aggregate` is a bool, so "empty" at position 0 gives false and "agg" at position 1 gives
  // true.
  if (!platform::EqualsIgnoringCase(element.name, "if") || !test || !action ||
      !ReadWord(action->name, {"empty", "agg"}, &condition->aggregate)) {
    return false;
  }
  const auto add = [&](const Element& one) { return ReadExpression(one, &condition->expressions.emplace_back()); };
  // Any other name is no operator: `op` keeps its default kSingle and the element itself is the
  // expression.
  if (!ReadWord(test->name, {"not", "and", "or"}, &condition->op)) return add(*test);
  // An operator without children is refused, because "and" over nothing would be met by every mail
  // and "not" reads the first expression unchecked.
  return !test->children.empty() && std::ranges::all_of(test->children, add);
}

}  // namespace

PromotionRules ParsePromotionRules(std::string_view text) {
  const std::optional<Element> root = text.empty() ? std::nullopt : shared::xml::ParseDocument(text);
  if (!root) return {};
  PromotionRules rules;
  for (const Element& element : root->children) {
    if (!ReadCondition(element, &rules.emplace_back())) return {};
  }
  return rules;
}

bool EvaluatePromotionRules(const PromotionRules& rules, const std::function<bool(const PromotionExpression&)>& test) {
  const auto met = std::ranges::find_if(rules, [&](const PromotionCondition& condition) {
    if (condition.op == PromotionCondition::kNot) return !test(condition.expressions.front());
    if (condition.op == PromotionCondition::kAnd) return std::ranges::all_of(condition.expressions, std::cref(test));
    return std::ranges::any_of(condition.expressions, std::cref(test));
  });
  // With a first condition that ends in "empty" and a second in "agg", a mail that meets both is
  // no advertising.
  return met != rules.end() && met->aggregate;
}

}  // namespace qx
