/*
 * Checks that JSON comes back as it was written, and what the reader makes of damaged or hostile
 * text. Person shows how a record turns into a Json and back, alone or in a vector. The later
 * tests cover keys and paths, limits of the reader, number ranges, and the UTF-8 and UTF-16
 * helpers.
 */
#include "shared/json.h"

#include <gtest/gtest.h>

#include "shared/utf8.h"

namespace shared {
namespace {

struct Person : JsonSeriable {
  std::string name;
  int64_t id = 0;
  std::vector<std::string> tags;
  Json ToJson() const override {
    Json result;
    result.Set("name", name);
    result.Set("id", id);
    result.Set("tags", tags);
    return result;
  }
  // Each Get leaves its field alone when the key has a value of the wrong type, so the result only
  // tells whether there was an object at all, not whether the fields were filled.
  bool FromJson(const Json& value) override {
    value.Get("name", &name);
    value.Get("id", &id);
    value.Get("tags", &tags);
    return value.IsObject();
  }
};

TEST(JsonTest, RecordsReadWhatTheyWrote) {
  Person person;
  person.name = "李 \"w\" \\ \n";
  person.id = 9007199254740993;  // a double would lose the last digit
  person.tags = {"a", "b"};
  const std::string text = JsonWrite(Json(std::vector<Person>{person}));
  // Keys come out sorted, not in the order of the Set calls, and the large id is written as text.
  EXPECT_EQ(text, R"([{"id":"9007199254740993","name":"李 \"w\" \\ \n","tags":["a","b"]}])");
  std::vector<Person> again;
  ASSERT_TRUE(JsonRead(text).Read(&again));
  ASSERT_EQ(again.size(), 1u);
  EXPECT_EQ(again[0].ToJson(), person.ToJson());
  // A value of the wrong type changes nothing.
  EXPECT_TRUE(person.FromJson(JsonRead(R"({"id": true, "name": 5, "tags": ["x", 1]})")));
  EXPECT_EQ(person.id, 9007199254740993);
  EXPECT_EQ(person.tags, std::vector<std::string>{"x"});
}

TEST(JsonTest, PathsAndLiteralKeys) {
  Json value;
  value.Set("a.b", 1);
  value.SetPath("a.b", 2);
  EXPECT_EQ(JsonWrite(value), R"({"a":{"b":2},"a.b":1})");
  EXPECT_EQ(*value.Find("a.b"), Json(1));
  EXPECT_EQ(*value.FindPath("a.b"), Json(2));
  // The path ends at the number 2, which has nothing inside, so the answer is null and not an
  // error.
  EXPECT_EQ(value.FindPath("a.b.c"), nullptr);
}

TEST(JsonTest, ReadsOnlyWhatIsSound) {
  EXPECT_TRUE(JsonRead(R"({"a": [1, 2,],})").IsObject());
  // The last text is closed properly and still refused: 101 levels are too deep. The million
  // brackets must fail by that limit too and not use up the stack.
  for (const std::string& bad : {std::string("{"), std::string("{} x"), std::string(), std::string(1000000, '['),
                                 std::string(101, '[') + std::string(101, ']')}) {
    EXPECT_TRUE(JsonRead(bad).IsNull()) << bad.substr(0, 20);
  }
  EXPECT_EQ(JsonRead(std::string("\"a\\u0000b\"")).text(), std::string("a\0b", 3));
  // Half a surrogate pair becomes one U+FFFD and what follows it is kept. In the third text the
  // first half stands alone and the next two make the emoji; in the fourth the backslash itself is
  // escaped, so nothing is decoded.
  const struct {
    std::string written, read;
  } damaged[] = {{R"(\ud83d)", "\uFFFD"},     {R"(\ude00a)", "\uFFFDa"},   {R"(\ud83d\ud83d\ude00)", "\uFFFD😀"},
                 {R"(\\ud83d)", R"(\ud83d)"}, {R"(\ud83d\n)", "\uFFFD\n"}, {"\xF0\x9F", "\uFFFD"}};
  for (const auto& each : damaged) EXPECT_EQ(JsonRead("[\"" + each.written + "\"]").items().at(0).text(), each.read);
  std::string text = "old";
  EXPECT_FALSE(JsonWrite(Json(), &text));
  EXPECT_EQ(text, "");
  EXPECT_EQ(JsonWrite(Json("a\xFF")), "\"a\uFFFD\"");
}

TEST(JsonTest, TextsOfEachLengthAreReadWherever16BytesBeginAndEnd) {
  for (size_t length = 0; length < 50; ++length) {
    for (size_t escaped = 0; escaped <= length; ++escaped) {
      std::string text(length, 'a');
      // Puts one control character at each place in turn, such as character 7 at index 2 of 5.
      // When escaped equals length the text stays plain.
      if (escaped < length) text[escaped] = static_cast<char>((length + escaped) % ' ');
      const Json value(Json::Array{Json("€"), Json(text), Json(text + "\"")});
      const std::string written = JsonWrite(value);
      ASSERT_EQ(JsonRead(written), value) << length << ", " << escaped;
      ASSERT_TRUE(std::ranges::none_of(written, [](char c) { return c >= 0 && c < ' '; }))
          << "no page reads " << written;
    }
  }
}

TEST(JsonTest, SafeGettersTakeNumbersInTheirRange) {
  const Json value = JsonRead(
      R"({"n": 4294967295, "f": 3.0, "t": "5", "big": 18446744073709551615, "null": null, "ms": 1766736000000})");
  int32_t i32 = -1;
  uint32_t u32 = 0;
  int64_t i64 = 0;
  uint64_t u64 = 0;
  // 4294967295 is the largest uint32_t, one bit too wide for int32_t. A refused value leaves the
  // target as it was, which the checks of i32 and i64 below rely on.
  EXPECT_FALSE(JsonSafeGetValue(value, "n", &i32));
  EXPECT_TRUE(JsonSafeGetValue(value, "n", &u32));
  EXPECT_TRUE(JsonSafeGetValue(value, "n", &i64));
  EXPECT_FALSE(JsonSafeGetValue(value, "big", &i64));
  EXPECT_TRUE(JsonSafeGetValue(value, "big", &u64));
  EXPECT_EQ(u64, 18446744073709551615u);
  for (const char* name : {"f", "t", "null", "missing"}) EXPECT_FALSE(JsonSafeGetValue(value, name, &i64)) << name;
  EXPECT_EQ(i32, -1);
  EXPECT_EQ(i64, 4294967295);
  EXPECT_TRUE(JsonSafeGetValue(value, "ms", &i64));
  EXPECT_EQ(i64, 1766736000000);
}

TEST(Utf8Test, BrokenBytesAndUtf16Units) {
  // The cut off E4 B8 gives one U+FFFD, but C0 80 gives two and the surrogate ED A0 80 three, as
  // none of these bytes begins a valid character.
  EXPECT_EQ(ToValidUtf8("a\xE4\xB8z\xC0\x80\xED\xA0\x80"), "a\uFFFDz\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD");
  EXPECT_TRUE(IsUtf8("\uFFFD😀"));
  EXPECT_EQ(Utf16Length("a中😀"), 4);
  EXPECT_EQ(Utf16Prefix("a中😀b", 3), "a中");  // half a character is left out
  EXPECT_EQ(Utf16Prefix("a中😀b", 4), "a中😀");
  EXPECT_EQ(Utf16Prefix("a中😀b", 9), "a中😀b");
}

}  // namespace
}  // namespace shared
