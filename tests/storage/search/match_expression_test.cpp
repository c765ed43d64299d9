/*
 * Checks how a MatchExpression becomes the text for MATCH and the list of its keywords. The nodes
 * stand in postfix order, operands before their operator, and Build puts them together into one
 * bracketed text or returns false. Filter drops terms before that, and the operators left without
 * an operand must go with them.
 */
#include "storage/search/match_expression.h"

#include <gtest/gtest.h>

namespace storage {
namespace {

using Words = std::vector<std::string>;

struct Built {
  std::string text;
  Words keywords;
  bool ok = false;
};

Built Build(const MatchExpression& expression) {
  // Both outputs start with old content, so a Build that appended instead of replacing would fail
  // the comparisons.
  Built built{"old", {"old"}};
  built.ok = expression.Build(&built.text, &built.keywords);
  return built;
}

TEST(MatchExpressionTest, BuildsTheTextBehindMatch) {
  MatchExpression joined("a", false);
  joined.AndTerm("", true);
  joined.AndTerm("b", false, {"Subject", "Content"});
  joined.OrTerm("c", true);
  MatchExpression doubled("x", false);
  // The expression is its own argument here, so And has to cope with reading the nodes it is
  // extending.
  doubled.And(doubled);
  // The text keeps blanks and case, while the keyword is trimmed and in lower case. A quote is
  // doubled and a NUL becomes a space in the text only; the star of a prefix stands behind the
  // closing quote.
  const struct {
    MatchExpression expression;
    std::string text;
    Words keywords;
  } kCases[] = {
      {{"hello", false}, R"("hello")", {"hello"}},
      {{" Two  Wörter\u3000", true}, "\" Two  Wörter\u3000\"*", {"two  wörter"}},
      {{"ab\"c", true, {"Subject"}}, R"({Subject}:"ab""c"*)", {"ab\"c"}},
      {{std::string("a\0b", 3), false}, R"("a b")", {std::string("a\0b", 3)}},
      {joined, R"((("a" AND {Subject Content}:"b") OR "c"*))", {"a", "b", "c"}},
      {doubled, R"(("x" AND "x"))", {"x", "x"}},
      {MatchWordPrefixes({"a"}), R"("a"*)", {"a"}},
      {MatchWordPrefixes({"a", "b", "c"}), R"((("a"* AND "b"*) AND "c"*))", {"a", "b", "c"}},
      {MatchInScope(3, {"a"}), R"({Tos Ccs Bccs}:"a"*)", {"a"}},
      {MatchCorrespondence({"a", "b"}, {"me"}),
       R"((({Froms}:"a" OR {Froms}:"b") OR ({Froms}:"me" AND ((({Tos}:"a" OR {Tos}:"b") OR )"
       R"(({Ccs}:"a" OR {Ccs}:"b")) OR ({Bccs}:"a" OR {Bccs}:"b")))))",
       {"a", "b", "me", "a", "b", "a", "b", "a", "b"}},
  };
  for (const auto& [expression, text, keywords] : kCases) {
    const Built built = Build(expression);
    EXPECT_TRUE(built.ok);
    EXPECT_EQ(built.text, text);
    EXPECT_EQ(built.keywords, keywords);
  }
}

TEST(MatchExpressionTest, RefusesWhatIsNoExpression) {
  using E = MatchExpression;
  const E::Node term{E::kTerm, "a"}, both{E::kAnd, " AND "}, before{E::kPrefixOperator, "^ "};
  EXPECT_EQ(Build(E({term, before})).text, "^ \"a\"");
  // In order: a term of blanks only, no nodes, two terms that nothing joins, and three operators
  // that lack an operand.
  for (const E& expression : {E(" \t\u3000", false), E({}), E({term, term}), E({term, both}), E({both}), E({before})}) {
    EXPECT_FALSE(Build(expression).ok);
  }
}

TEST(MatchExpressionTest, LosesTermsWithTheirOperators) {
  const auto filter = [](const MatchExpression& expression) {
    return Build(expression.Filter([](const MatchExpression::Node& term) { return term.text != "-"; }));
  };
  EXPECT_EQ(filter(MatchWordPrefixes({"-", "a", "-", "b", "-"})).text, R"(("a"* AND "b"*))");
  EXPECT_FALSE(filter(MatchWordPrefixes({"-", "-", "-"})).ok);
  MatchExpression right("a", false);
  // Both words of this group are filtered out, so the Or that joined it disappears too and "a"
  // stays as the left side of the And.
  right.Or(MatchWordPrefixes({"-", "-"}));
  right.And(MatchWordPrefixes({"b", "-", "c"}));
  EXPECT_EQ(filter(right).text, R"(("a" AND ("b"* AND "c"*)))");
  using E = MatchExpression;
  const E::Node none{E::kTerm, "-"}, before{E::kPrefixOperator, "^ "}, both{E::kAnd, " AND "};
  // The prefix operator loses its only operand and counts as lost itself, which then takes the AND
  // away and leaves "a" without brackets.
  EXPECT_EQ(filter(E({{E::kTerm, "a"}, none, before, both})).text, "\"a\"");
}

}  // namespace
}  // namespace storage
