#pragma once

#include <functional>
#include <string_view>
#include <vector>

// The language in which the product's server says what advertising mail is:
//   <rules><if><conds><from match="in">${USER_FROM_BLACK_LIST}</from></conds><then><agg/></then></if> … </rules>
namespace qx {

// Tests one field of a mail against one list.
struct PromotionExpression {
  enum Name { kSubject, kFrom, kSummary, kTo, kCc };
  enum Value { kSysDomainWhite, kSysSubjectWhite, kSysDomainBlack, kSysAddressBlack, kUserWhite, kUserBlack };
  enum MatchType { kIn, kNotOnly, kIs, kContains };
  Name name = kSubject;
  Value value = kSysDomainWhite;
  MatchType match_type = kIn;
  bool ignore_case = false;
};

struct PromotionCondition {
  enum Operator { kNot, kAnd, kOr, kSingle };
  Operator op = kSingle;
  std::vector<PromotionExpression> expressions;  // at least one
  bool aggregate = false;                        // a mail that meets it is advertising; else it is none
};
using PromotionRules = std::vector<PromotionCondition>;

// None when anything in the text is unknown: a rule that is left out would change what the others mean.
PromotionRules ParsePromotionRules(std::string_view text);
// The first condition that is met decides; without one it is no advertising.
bool EvaluatePromotionRules(const PromotionRules& rules, const std::function<bool(const PromotionExpression&)>& test);

}  // namespace qx
