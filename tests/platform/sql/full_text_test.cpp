/*
 * Tests tokenizers and match functions written in C++ for SQLite's FTS5. The fixture registers a
 * tokenizer and only then creates the table that names it; inserts and queries both run through
 * it, and it notes the purpose of every call in the fixture. A match function gets its hits as
 * token numbers and runs the tokenizer again over the column to turn them into ranges of the text.
 */
#include "platform/sql/full_text.h"

#include <gtest/gtest.h>

namespace platform::sql {
namespace {

// Words of letters, in small ones. "ae" stands for "a" as well, at the same place, except in queries.
class TestTokenizer final : public Tokenizer {
 public:
  explicit TestTokenizer(std::vector<Purpose>* purposes) : purposes_(purposes) {}
  bool Tokenize(Purpose purpose, std::string_view text, TokenSink* sink) override {
    purposes_->push_back(purpose);
    // Fails documents and queries alike, to see that the failure reaches the caller.
    if (text.find("broken") != text.npos) return false;
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
      end = std::min(text.find(' ', begin), text.size());
      std::string token(text.substr(begin, end - begin));
      // Sets the bit that tells small ASCII letters from capital ones: B, 0x42, becomes b, 0x62.
      for (char& letter : token) letter |= 0x20;
      // Two spaces in a row give an empty token, which must not take a place.
      if (token.empty()) continue;
      if (!sink->Add(token, static_cast<int>(begin), static_cast<int>(end))) return false;
      const size_t umlaut = token.find("ae");
      if (umlaut == token.npos || purpose == kQuery || purpose == kPrefixQuery) continue;
      // In "baer" the "ae" is at 1, so the letter at 2 goes and "bar" remains. It keeps the range
      // of the written word. A query gets no second form, or "baer" would also find "bar".
      token.erase(umlaut + 1, 1);
      if (!sink->Add(token, static_cast<int>(begin), static_cast<int>(end), true)) return false;
    }
    return true;
  }

 private:
  std::vector<Purpose>* const purposes_;
};

class FullTextTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(connection_.Open(":memory:"));
    ASSERT_TRUE(AddTokenizer(&connection_, "test", [this] { return std::make_unique<TestTokenizer>(&purposes_); }));
    ASSERT_TRUE(
        connection_.Execute("CREATE VIRTUAL TABLE Search USING fts5(Subject, Content, tokenize='test', columnsize=0)"));
  }
  bool Add(int64_t id, std::string_view subject, std::string_view content) {
    auto insert = connection_.Prepare("INSERT INTO Search(rowid, Subject, Content) VALUES(?, ?, ?)");
    return insert->BindInt64(0, id) && insert->BindText(1, subject) && insert->BindText(2, content) && insert->Run();
  }
  // A query that fails gives an empty list, just as one without hits does; error_code() tells them
  // apart.
  std::vector<int64_t> Find(std::string_view query) {
    std::vector<int64_t> found;
    auto select = connection_.Prepare("SELECT rowid FROM Search WHERE Search MATCH ? ORDER BY rowid");
    EXPECT_TRUE(select->BindText(0, query));
    while (select->Step()) found.push_back(select->GetInt64(0));
    return found;
  }

  // Declared before the connection, so it is still there when the connection and its tokenizers
  // go.
  std::vector<Tokenizer::Purpose> purposes_;
  Connection connection_;
};

using Ids = std::vector<int64_t>;

TEST_F(FullTextTest, FindsColocatedTokensAsOnePlace) {
  ASSERT_TRUE(Add(1, "Der BAER schlaeft", "tief"));
  ASSERT_TRUE(Add(2, "Der Bar schliesst", "baer"));
  EXPECT_EQ(Find("baer"), (Ids{1, 2}));
  EXPECT_EQ(Find("Subject: bar"), (Ids{1, 2}));
  // The places are der 0, baer or bar 1, schlaeft or schlaft 2. If the second forms had places of
  // their own, bar would be at 2 and the phrase would fail.
  EXPECT_EQ(Find("\"der bar schlaft\""), Ids{1});  // both words of one place count once
  // The words are two places apart, so they are no phrase.
  EXPECT_EQ(Find("\"der schlaeft\""), Ids());
  EXPECT_EQ(Find("schl*"), (Ids{1, 2}));
  using T = Tokenizer;
  const std::set<T::Purpose> purposes(purposes_.begin(), purposes_.end());
  EXPECT_EQ(purposes, (std::set<T::Purpose>{T::kDocument, T::kQuery, T::kPrefixQuery}));

  EXPECT_FALSE(Add(3, "broken", ""));
  EXPECT_EQ(Find("broken"), Ids());
  EXPECT_NE(connection_.error_code(), 0);
}

TEST_F(FullTextTest, MatchFunctionSeesHitsAndMapsThemToTheText) {
  struct Collector final : TokenSink {
    // One entry for each place, not for each token, so that a hit's token number is an index into
    // it.
    std::vector<std::pair<int, int>> places;
    size_t most = 100;
    bool Add(std::string_view token, int begin, int end, bool same_place) override {
      if (!same_place) places.emplace_back(begin, end);
      return places.size() < most;
    }
  };
  // Every hit as "column:text", then the argument.
  auto held = std::make_shared<int>();
  MatchFunction mark = [held](const MatchedRow& row, const std::vector<Value>& arguments, Value* result) {
    std::string text = std::to_string(row.column_count());
    for (const MatchedRow::Hit& hit : row.GetHits()) {
      Collector tokens;
      const std::string_view column = row.GetColumn(hit.column);
      EXPECT_TRUE(row.Tokenize(column, &tokens));
      // A hit names its first token, and the phrase size leads to the last. "bar im" starts at
      // token 1 and has size 2, so it runs from byte 4 to byte 12: "Baer  im" with both spaces.
      const int begin = tokens.places[hit.token].first;
      const int end = tokens.places[hit.token + row.GetPhraseSize(hit.phrase) - 1].second;
      text += " " + std::to_string(hit.column) + ":" + std::string(column.substr(begin, end - begin));
      tokens = {};
      // The sink now refuses to go on after the first token, and Tokenize has to stop and pass
      // that on.
      tokens.most = 1;
      EXPECT_FALSE(row.Tokenize(column, &tokens));
      EXPECT_EQ(tokens.places.size(), 1u);
    }
    result->SetText(text + std::string(arguments[0].GetText()));
  };
  ASSERT_TRUE(AddMatchFunction(&connection_, "Mark", std::move(mark)));
  ASSERT_TRUE(Add(7, "Der Baer  im Wald", "Baer und Wald"));
  auto select = connection_.Prepare("SELECT Mark(Search, '!') FROM Search WHERE Search MATCH '\"bar im\" OR wald'");
  ASSERT_TRUE(select && select->Step());
  // Two columns, then the hits in their order, then the argument. The second column's "Baer" is
  // missing because no "im" follows it.
  EXPECT_EQ(select->GetText(0), "2 0:Baer  im 0:Wald 1:Wald!");
  connection_.Close();
  // The function was moved in, so closing the connection destroys the last copy.
  EXPECT_EQ(held.use_count(), 1);
  EXPECT_FALSE(AddTokenizer(&connection_, "late", {}));
}

}  // namespace
}  // namespace platform::sql
