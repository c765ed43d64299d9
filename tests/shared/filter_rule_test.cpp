#include "shared/filter_rule.h"

#include <gtest/gtest.h>

namespace shared::filter {
namespace {

TEST(FilterRuleTest, ReadsWhatItWrites) {
  const std::string text =
      R"([{"apply":"history","conditions":[{"condition":"notInclude","type":"subject","value":"广告"}],)"
      R"("disable":true,"invalid":false,"operations":[{"type":"read"},{"type":"move","value":"工作"}],"timestamp":5}])";
  std::vector<Rule> rules;
  ASSERT_TRUE(ParseRules(text, &rules));
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(
      ToText(rules[0]),
      "<Rule: conditions:[<Condition: 3 1 广告>, ], operations:[<Operation: 1 >, <Operation: 3 工作>, ], apply 1, "
      "disable 1, invalid 0, timestamp 5>");
  EXPECT_EQ(RulesToJson(rules), text);
  EXPECT_EQ(RulesToJson(rules, {"conditions", "operations", "disable", "timestamp"}),
            R"([{"apply":"history","invalid":false}])");
}

TEST(FilterRuleTest, UnknownPartsAreLeftOut) {
  std::vector<Rule> rules;
  ASSERT_TRUE(ParseRules(R"([7, {"conditions":[]}, {"apply":"all",
      "conditions":[{"type":"cc","value":"x"},{"type":"sender"},{"condition":"is","value":"x"},{"value":"y"}],
      "operations":[{"type":"move"},{"type":"delete","value":"x"},{"type":"burn"},{"type":""},{}]}])",
                         &rules));
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(ToText(rules[0]),
            "<Rule: conditions:[<Condition: 0 0 y>, ], operations:[<Operation: 6 >, ], apply 0, disable 0, invalid 0, "
            "timestamp 0>");
  EXPECT_FALSE(ParseRules("{}", &rules));
  EXPECT_EQ(rules.size(), 1u);
}

TEST(FilterRuleTest, OneOperationOfEachKind) {
  const std::pair<std::vector<Operation>, std::string> cases[] = {
      {{{3, "a"}, {6, ""}, {3, "b"}, {1, ""}}, "1 6 "},
      {{{4, "x"}, {5, "y"}, {2, ""}, {2, ""}, {3, "a"}, {3, "b"}}, "2 3b 5y "},
      {{{5, "x"}, {4, "y"}}, "4y "},
      {{{0, ""}, {99, ""}}, ""},
  };
  for (auto [operations, expected] : cases) {
    NormalizeOperations(&operations);
    std::string text;
    for (const Operation& operation : operations) text += std::to_string(operation.type) + operation.value + ' ';
    EXPECT_EQ(text, expected);
  }
}

}  // namespace
}  // namespace shared::filter
