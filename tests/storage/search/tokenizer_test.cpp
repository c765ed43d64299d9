/*
 * Checks how the search tokenizer cuts texts into words, for documents and for two kinds of query.
 * Split runs it with a sink that checks the positions and joins the words into one string, in
 * which the marks for the ends of an address are made visible. The last tests cover very long
 * input and the helpers that measure how much of a found word was typed.
 */
#include "storage/search/tokenizer.h"

#include <gtest/gtest.h>

namespace storage {
namespace {

using platform::sql::Tokenizer;

// The words in their order, "+" before one at the place of the one before, "^" and "$" before the ends of an address.
std::string Split(Tokenizer::Purpose purpose, std::string_view text) {
  struct Joiner final : platform::sql::TokenSink {
    bool Add(std::string_view token, int begin, int end, bool same_place) override {
      EXPECT_LT(begin, end);
      EXPECT_FALSE(token.empty());
      // Words come in the order of the text and don't overlap; only a second form of the same word
      // may go back to its place.
      EXPECT_TRUE(same_place || begin >= last_end);
      last_end = end;
      if (!words.empty()) words += ' ';
      if (same_place) words += '+';
      words += token;
      return true;
    }
    std::string words;
    int last_end = 0;
  } joiner;
  EXPECT_TRUE(MakeSearchTokenizer()->Tokenize(purpose, text, &joiner));
  // The tokenizer marks the first word of an address with byte 1 and the last with byte 2.
  std::ranges::replace(joiner.words, '\x01', '^');
  std::ranges::replace(joiner.words, '\x02', '$');
  return joiner.words;
}

TEST(SearchTokenizerTest, SplitsTexts) {
  // Chinese, Japanese and Korean text gives one word for each character, and case, width and
  // composed forms are made equal. Invalid bytes and NUL separate words, while soft hyphens and
  // zero-width characters vanish inside them. The literal is broken after \xFE because the b would
  // be read as another hex digit.
  const struct {
    std::string_view text, words;
  } kCases[] = {
      {"", ""},
      {" -- ，。!? ", ""},
      {"Re: Report_2024,v2", "re report 2024 v2"},
      {"请查收meeting纪要。", "请 查 收 meeting 纪 要"},
      {"ＡＢＣ１２ straße İ", "abc12 strasse i\u0307"},
      {"ÜBER U\u0308ber", "über über"},
      {"カタカナ ｶﾞｷﾞ か\u3099 ラーメン", "カ タ カ ナ ガ ギ が ラ ー メ ン"},
      {"한글 \u1112\u1161\u11AB\u1100\u1173\u11AF", "한 글 한 글"},  // as some systems write file names
      {"News\u00ADletter\u200B\u200C \u200D", "newsletter"},
      {"𠮷野家 Привет हिन्दी", "𠮷 野 家 привет हिन्दी"},
      {"a\xFF\xFE"
       "b\xE4\xBD c",
       "a b c"},
      {std::string_view("a\0b", 3), "a b"},
  };
  for (const auto& [text, words] : kCases) {
    EXPECT_EQ(Split(Tokenizer::kDocument, text), words) << text;
    EXPECT_EQ(Split(Tokenizer::kPrefixQuery, text), words) << text;
  }
}

TEST(SearchTokenizerTest, WholeAddressesHaveEdges) {
  // A document keeps the plain word and adds the marked one at the same place, so both kinds of
  // query can match; a whole-address query has the marked form alone. Thus "^lily" is not found in
  // mary.lily@a-b.cn, where "^mary" is the beginning. Punctuation around an address doesn't belong
  // to it, and an "@" without a word on both sides marks nothing.
  const struct {
    std::string_view text, document, query;
  } kCases[] = {
      {"Lily@Example.com", "lily +^lily example com +$com", "^lily example $com"},
      {"请发到mary.lily@a-b.cn，谢谢", "请 发 到 mary +^mary lily a b cn +$cn 谢 谢",
       "请 发 到 ^mary lily a b $cn 谢 谢"},
      {"<a@b.c>;x@y.", "a +^a b c +$c x +^x y +$y", "^a b $c ^x $y"},
      {"a @b c@ @ @@ @d@", "a b c d", "a b c d"},
      {"a@b@c", "a +^a b +$b c", "^a $b c"},
  };
  for (const auto& [text, document, query] : kCases) {
    EXPECT_EQ(Split(Tokenizer::kDocument, text), document);
    EXPECT_EQ(Split(Tokenizer::kQuery, text), query);
    EXPECT_EQ(Split(Tokenizer::kPrefixQuery, text).find('^'), std::string::npos);
  }
}

TEST(SearchTokenizerTest, LongTextsTakeNoLongerThanTheyAre) {
  // Each would take hours if a part were looked at again and again.
  for (const std::string piece : {"@", "a@", "a.", "@a", "\u0308", "\u1161", "a\u200D"}) {
    std::string text;
    while (text.size() < 1 << 20) text += piece;
    // The words aren't compared; Split still checks their positions.
    Split(Tokenizer::kDocument, text);
  }
}

TEST(SearchTokenizerTest, EndlessWordsAreFoundByTheirBeginning) {
  std::string word;
  for (int i = 0; i < 2000; ++i) word += "é";
  // Words are cut at 1000 bytes, here 500 characters of two bytes, and the rest is dropped, not
  // made into another word.
  EXPECT_EQ(Split(Tokenizer::kDocument, word + "e b"), word.substr(0, 1000) + " b");
  // The "e" takes one byte, so 499 of the two-byte characters fit and the word ends at 999 bytes.
  EXPECT_EQ(Split(Tokenizer::kQuery, "E" + word), "e" + word.substr(0, 998));  // no half character
  EXPECT_EQ(GetTypedPart(word, GetLastWordSize(word.substr(0, 40))), 40u);
}

TEST(SearchTokenizerTest, MarksWhatWasTyped) {
  // The size is that of the last word in bytes after folding: 3 for "rep", also 3 for the single
  // character 议, and 0 if there is no word.
  EXPECT_EQ(GetLastWordSize("annual Rep"), 3u);
  EXPECT_EQ(GetLastWordSize("会议"), 3u);
  EXPECT_EQ(GetLastWordSize("-- *"), 0u);
  EXPECT_EQ(GetTypedPart("Reporting", 3), 3u);
  // Goes from folded bytes back to those of the shown word: "strass" has six, and "Straß" has six
  // as well, since "ß" takes two.
  EXPECT_EQ(GetTypedPart("Straßen", GetLastWordSize("strass")), std::string_view("Straß").size());
  // The folded "ü" has two bytes, but the shown one is a U with a combining mark and takes three.
  EXPECT_EQ(GetTypedPart("U\u0308ber", GetLastWordSize("ü")), 3u);
  // More than the word holds is limited to its size.
  EXPECT_EQ(GetTypedPart("ab", 9), 2u);
}

}  // namespace
}  // namespace storage
