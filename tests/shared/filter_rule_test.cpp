/*
 * Takes mail filter rules from JSON to Rule objects and back, and checks that nothing is lost or
 * run by mistake on the way. ParseRules adds to a vector, RulesToJson writes one out again, and
 * IsUnderstood tells whether a rule may run. Parts with unknown words stay in the rule so that
 * they can be written back, but they keep it from running. NormalizeOperations works on a list of
 * operations alone.
 */
#include "shared/filter_rule.h"

#include <gtest/gtest.h>

namespace shared::filter {
namespace {

TEST(FilterRuleTest, ReadsWhatItWrites) {
  const std::string text =
      R"([{"apply":"history","conditions":[{"condition":"notInclude","type":"subject","value":"广告"}],)"
      R"("disable":true,"id":"a","invalid":false,"operations":[{"type":"read"},{"type":"move","value":"工作"}],"timestamp":5}])";
  std::vector<Rule> rules;
  ASSERT_TRUE(ParseRules(text, &rules));
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(
      ToText(rules[0]),
      "<Rule: conditions:[<Condition: 3 1 广告>, ], operations:[<Operation: 1 >, <Operation: 3 工作>, ], apply 1, "
      "disable 1, invalid 0, timestamp 5>");
  EXPECT_EQ(RulesToJson(rules), text);
  // The second argument names the keys to leave out.
  EXPECT_EQ(RulesToJson(rules, {"conditions", "operations", "disable", "id", "timestamp"}),
            R"([{"apply":"history","invalid":false}])");
}

// Other computers may understand it.
TEST(FilterRuleTest, WhatIsUnknownIsKeptAndKeepsTheRuleFromRunning) {
  // The first two rules lack the word for how to compare, the third has an unknown one and the
  // fourth an unknown operation. The fifth has known words in both places and runs.
  const std::pair<const char*, const char*> cases[] = {
      // what a rule has, and whether it runs
      {R"({"conditions":[{"type":"cc","value":"x"}],"operations":[{"type":"delete"}]})", "never"},
      {R"({"conditions":[{"type":"sender"}],"operations":[{"type":"delete"}]})", "never"},
      {R"({"conditions":[{"condition":"is","type":"sender","value":"x"}],"operations":[{"type":"read"}]})", "never"},
      {R"({"conditions":[{"condition":"include","type":"sender","value":"x"}],"operations":[{"type":"burn"}]})",
       "never"},
      {R"({"conditions":[{"condition":"include","type":"sender","value":"x"}],"operations":[{"type":"read"}]})",
       "runs"},
  };
  for (const auto& [text, runs] : cases) {
    std::vector<Rule> rules;
    ASSERT_TRUE(ParseRules("[" + std::string(text) + "]", &rules));
    ASSERT_EQ(rules.size(), 1u);
    EXPECT_EQ(rules[0].IsUnderstood(), runs == std::string("runs")) << text;
    // The texts have none of these five keys, so the writer must leave them out for the rest to
    // compare word for word.
    EXPECT_EQ(RulesToJson(rules, {"apply", "disable", "id", "invalid", "timestamp"}), "[" + std::string(text) + "]");
  }
}

// Such a condition is missing in a table: without it the rule would delete every mail of the sender.
TEST(FilterRuleTest, ARuleNeverLosesAConditionOnItsWay) {
  for (const Condition& nameless :
       {Condition{99, kInclude, "x"}, Condition{kRuleSubject, 99, "x"}, Condition{.value = "no object"}}) {
    Rule rule;
    rule.conditions = {{kRuleSender, kInclude, "a@b.example"}, nameless};
    rule.operations = {{kRuleDelete, ""}};
    std::vector<Rule> rules;
    ASSERT_TRUE(ParseRules(RulesToJson({rule}), &rules));
    ASSERT_EQ(rules.size(), 1u);
    EXPECT_EQ(rules[0].conditions.size(), 2u);
    EXPECT_FALSE(rules[0].IsUnderstood());
  }
}

TEST(FilterRuleTest, WhatIsNoConditionKeepsTheRuleFromRunning) {
  std::vector<Rule> rules;
  ASSERT_TRUE(ParseRules(
      R"([{"conditions":[{"type":"sender","value":"x"},"larger than 5 MB"],"operations":[{"type":"delete"}]}])",
      &rules));
  ASSERT_TRUE(ParseRules(RulesToJson(rules), &rules));
  // ParseRules appends, so the vector now holds the rule as first read and its copy that went
  // through JSON.
  ASSERT_EQ(rules.size(), 2u);
  for (const Rule& rule : rules) EXPECT_FALSE(rule.IsUnderstood());
}

TEST(FilterRuleTest, ReadsNoMoreThanThereIsAndGivesEachRuleAnId) {
  std::vector<Rule> rules;
  const std::string early =
      R"({"apply":"all","conditions":[],"operations":[{"type":"move"},{"type":"read"}],"timestamp":5})";
  // The number and the object without operations give no rule, so two are left.
  ASSERT_TRUE(ParseRules("[7, {\"conditions\":[]}, " + early + "," + early + "]", &rules));
  ASSERT_EQ(rules.size(), 2u);
  // A rule without an id takes its timestamp, 5. The second would have the same id and gets a plus
  // sign.
  EXPECT_EQ(rules[0].id + " " + rules[1].id, "5 5+");
  EXPECT_EQ(rules[0].operations.size(), 1u);
  EXPECT_EQ(rules[0].apply, 0);
  // An object in place of the array is refused, and the rules read before stay.
  EXPECT_FALSE(ParseRules("{}", &rules));
  EXPECT_EQ(rules.size(), 2u);
}

TEST(FilterRuleTest, OneOperationOfEachKind) {
  // The result is sorted by type, and of equal types the last wins: 3a and 3b give 3b. Types 4 and
  // 5 exclude each other, the later one staying. Beside type 6 the moves, type 3, are dropped, and
  // so are types 0 and 99 anywhere.
  const std::pair<std::vector<Operation>, std::string> cases[] = {
      {{{3, "a"}, {6, ""}, {3, "b"}, {1, ""}}, "1 6 "},
      {{{4, "x"}, {5, "y"}, {2, ""}, {2, ""}, {3, "a"}, {3, "b"}}, "2 3b 5y "},
      {{{5, "x"}, {4, "y"}}, "4y "},
      {{{0, ""}, {99, ""}}, ""},
  };
  // Taken by value, because the cases are const and the list is changed in place.
  for (auto [operations, expected] : cases) {
    NormalizeOperations(&operations);
    std::string text;
    for (const Operation& operation : operations) text += std::to_string(operation.type) + operation.value + ' ';
    EXPECT_EQ(text, expected);
  }
}

}  // namespace
}  // namespace shared::filter
