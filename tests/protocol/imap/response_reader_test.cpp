/*
 * Checks how the reader turns the bytes of a server into responses, with texts in place of a
 * connection. Next() gives one response at a time and returns false both at the end and for
 * nonsense; malformed() tells the two apart. Large bodies and search results can go to a sink or
 * an index set instead of the values.
 */
#include "protocol/imap/response_reader.h"

#include <gtest/gtest.h>

namespace mail {
namespace {

// (a "b" (NIL)) as "(a 'b' (-))", so that the kinds can be told.
std::string Show(const std::vector<IMAPValue>& values) {
  std::string text;
  for (const IMAPValue& value : values) {
    if (!text.empty()) text += ' ';
    // Lists call Show again, so nesting of any depth is written out. An atom stays bare, which
    // sets the atom X apart from the string 'X'.
    text += value.kind == IMAPValue::List     ? "(" + Show(value.list) + ")"
            : value.kind == IMAPValue::String ? "'" + value.text + "'"
            : value.kind == IMAPValue::Nil    ? "-"
                                              : value.text;
  }
  return text;
}

ByteReader::Source SourceOf(std::string text) {
  return [text = std::move(text), at = size_t{0}](char* buffer, size_t size) mutable {
    // Hands out at most 7 bytes at a time, so line ends, literal lengths and words get cut between
    // two reads. At the end copy() gives 0, which tells the reader that nothing follows.
    const size_t count = text.copy(buffer, std::min<size_t>(size, 7), at);
    at += count;
    return static_cast<ptrdiff_t>(count);
  };
}

TEST(ResponseReader, ReadsValues) {
  const struct {
    std::string text, values;
  } cases[] = {
      {"* 12 FETCH (UID 7 FLAGS (\\Seen [x $a]) )\r\n", "* 12 FETCH (UID 7 FLAGS (\\Seen [x $a]))"},
      {"* 1 FETCH (BODY[HEADER.FIELDS (FROM \"TO\")]<0> {4}\r\na\r\nb)\r\n",
       "* 1 FETCH (BODY[HEADER.FIELDS (FROM \"TO\")]<0> 'a\r\nb')"},
      {"* LIST () nil \"a\\\"b\\\\\"\r\n", "* LIST () - 'a\"b\\'"},
      {"* LIST (\\Sent)\"/\"[Mail]/Sent\n", "* LIST (\\Sent) '/' [Mail]/Sent"},
      {"* OK [UIDVALIDITY 3] (not a list\r\n", "* OK '[UIDVALIDITY 3] (not a list'"},
      {"A1 NO\r\n", "A1 NO ''"},
      {"+ PDE+\r\n", "+ 'PDE+'"},
      {"+\r\n", "+ ''"},
      {"\r\n* SEARCH 1 2\r\n", "* SEARCH 1 2"},
      {"* X ~{3+}\r\n\"((\r\n", "* X '\"(('"},
  };
  for (const auto& each : cases) {
    ResponseReader reader(SourceOf(each.text));
    std::vector<IMAPValue> response;
    EXPECT_TRUE(reader.Next(&response)) << each.text;
    EXPECT_EQ(Show(response), each.values);
    // The end of the input between two responses is not an error, so malformed() stays false.
    EXPECT_FALSE(reader.Next(&response));  // that was all
    EXPECT_FALSE(reader.malformed()) << each.text;
  }
}

TEST(ResponseReader, RefusesWhatMakesNoSense) {
  // Besides broken syntax these try the limits: a length of twenty digits, which does not fit a
  // signed 64-bit number, 100,000 open lists, and a word of 100 MB that never ends.
  const std::string cases[] = {
      "* (a\r\n",
      "* a)\r\n",
      "* \"a\r\n",
      "* {x}\r\n",
      "* {12345678901234567890}\r\n",
      "* {99999999}\r\nx",  // more than a response may hold
      "* \x01\r\n",
      "* " + std::string(100'000, '('),
      "* " + std::string(100 << 20, 'a'),
  };
  for (const std::string& text : cases) {
    ResponseReader reader(SourceOf(text));
    std::vector<IMAPValue> response;
    EXPECT_FALSE(reader.Next(&response));
    EXPECT_TRUE(reader.malformed()) << text.substr(0, 40);
    // Once something made no sense, the reader gives nothing more.
    EXPECT_FALSE(reader.Next(&response));
  }
}

TEST(ResponseReader, BodiesAndSearchesNeedNoMemory) {
  const std::string body(1 << 20, 'x');
  ResponseReader reader(SourceOf("* 1 FETCH (BODY[] {1048576}\r\n" + body + " UID 7)\r\n* SEARCH 9 3 4 1\r\n" +
                                 "* ESEARCH (TAG \"Q1\") UID ALL 20:22,30\r\n"));
  uint64_t size = 0, told = 0;
  // Gets the body in pieces, each with the total from the literal's length, 1 << 20 = 1048576. The
  // value in the response stays empty, and the reader goes on behind the body with "UID 7".
  reader.body_sink = [&](std::string_view piece, uint64_t total) {
    size += piece.size();
    told = total;
    return true;
  };
  std::vector<IMAPValue> response;
  ASSERT_TRUE(reader.Next(&response));
  EXPECT_EQ(Show(response), "* 1 FETCH (BODY[] '' UID 7)");
  EXPECT_TRUE(size == body.size() && told == size);

  shared::IndexSet found;
  // The reader writes into `found` and does not empty it between responses: SEARCH adds 1, 3, 4
  // and 9, in whatever order they come, and ESEARCH adds 20 to 22 and 30.
  reader.search_result = &found;
  ASSERT_TRUE(reader.Next(&response) && reader.Next(&response));
  EXPECT_EQ(found, ParseIndexSet("1,3:4,9,20:22,30"));
}

TEST(ResponseReader, ASearchResultIsReadWholeOrNotAtAll) {
  const struct {
    const char* text;
    const char* found;  // "": refused
  } cases[] = {
      {"* SEARCH  1 2  5 \r\n", "1:2,5"},
      {"* SEARCH 7 8 (MODSEQ 917162500)\r\n", "7:8"},
      {"* SEARCH 1 2 x 5\r\n", ""},
      {"* SEARCH 1,2,5\r\n", ""},
      {"* ESEARCH (TAG \"Q1\") UID ALL 1:2,x,5\r\n", ""},
  };
  for (const auto& each : cases) {
    ResponseReader reader(SourceOf(each.text));
    std::vector<IMAPValue> response;
    shared::IndexSet found;
    reader.search_result = &found;
    // An empty `found` starts with the closing zero, so for those cases Next() has to return
    // false. The set must then be empty too: in "1 2 x 5" the 1 and 2 read before the error are
    // not kept.
    EXPECT_EQ(reader.Next(&response), *each.found != 0) << each.text;
    EXPECT_EQ(found, ParseIndexSet(each.found)) << each.text;
  }
}

}  // namespace
}  // namespace mail
