/*
 * Checks how header fields are read and written: text with encoded words, address lists,
 * parameters, message ids, file names and dates. Several tests hold a table of raw input and
 * expected result, including broken input that must still give something useful. The tests for
 * writing feed the output back to the reader, so both directions have to agree. Line breaks inside
 * a value must not survive writing, as they would start a new header field.
 */
#include "protocol/mime/header_text.h"

#include <gmock/gmock.h>
#include <stdlib.h>
#include <time.h>

#include "platform/base/time.h"
#include "shared/charset.h"

namespace mime {
namespace {

// Makes raw bytes in another charset from a literal, while the source itself stays UTF-8. It uses
// EXPECT because ASSERT can't stand in a function that returns a value.
std::string InCharset(std::string_view text, std::string_view charset) {
  std::string bytes;
  EXPECT_TRUE(shared::ConvertUtf8ToCharset(text, charset, &bytes));
  return bytes;
}

TEST(HeaderText, ReadsWhatSendersWrite) {
  // Blanks between two encoded words vanish, but blanks beside plain text stay. The word with
  // =E4=BD holds two of the three bytes of 你, whose full form =E4=BD=A0 stands in another row.
  // Neighbouring words must therefore be joined as bytes before they are converted, even if one is
  // Q and the next B.
  const std::pair<std::string, std::string> cases[] = {
      {"Plain  text", "Plain  text"},
      {" folded\r\n line\n\tand another", "folded line and another"},
      {"=?utf-8?B?5L2g5aW9?=", "你好"},
      {"=?UTF-8*zh?q?=E4=BD=A0_a?= b", "你 a b"},
      {"=?utf-8?B?5L0=?=\r\n =?utf-8?B?oOWlvQ==?=", "你好"},  // a character cut in two
      {"=?utf-8?Q?=E4=BD?= =?UTF-8?B?oA==?=", "你"},
      {"a=?utf-8?B?5L2g?=b =?utf-8?B?5aW9?=", "a你b 好"},  // no blanks around
      {"=?utf-8?B?5L2g?==?gbk?B?usM=?=", "你好"},
      {"=?utf-8?B?5L2g5aW9", "你好"},  // no padding, no end
      {"=?utf-8?B?5L2g =?utf-8?B?5aW9?=", "你好"},
      {"=?utf-8?Q?two words?=", "two words"},
      {"=?x-nobody-knows?B?xOO6ww==?=", "你好"},
      {InCharset("会议纪要", "gbk"), "会议纪要"},  // raw
      {InCharset("会议", "gbk") + " =?utf-8?B?5L2g?=", "会议 你"},
      {"1 =? 2 ?= 3", "1 =? 2 ?= 3"},
      {"=?utf-8?B?YQ0KQmNjOiB4?=", "a  Bcc: x"},  // no line of its own
      {"=?", "=?"},
      {"=?utf-8?Q?"
       "?=",
       ""},
  };
  for (const auto& [raw, text] : cases) EXPECT_EQ(DecodeHeaderText(raw), text) << raw;
  // Shows that the decoded text has an upper limit: 17 million letters must come back as fewer
  // than 100'000 bytes.
  EXPECT_LT(DecodeHeaderText(std::string(17'000'000, 'w')).size(), 100'000u) << "each list would hold it";
}

TEST(HeaderText, WritesWhatItReads) {
  std::string long_chinese, long_ascii;
  // Each word starts with a blank, so substr(1) below drops the one in front of "word0".
  for (int i = 0; i < 60; ++i) long_chinese += "邮件a", long_ascii += " word" + std::to_string(i);
  // The 3000 letters have no blank at which a line could be folded. The text that looks like an
  // encoded word must itself be encoded, or reading would turn it into "no".
  for (const std::string& text :
       {std::string("Hello"), std::string("你好"), long_chinese, long_ascii.substr(1), std::string(3000, 'x'),
        std::string(" blanks around "), std::string("=?utf-8?Q?no?="), std::string("😀😀😀😀😀😀😀😀😀😀😀😀😀😀😀😀")}) {
    for (const size_t column : {0, 9, 29, 60}) {
      const std::string value = EncodeHeaderText(text, column);
      EXPECT_EQ(DecodeHeaderText(value), text);
      // Walks over the lines of the value; begin skips the two bytes of each line break. The
      // column, which is the room already taken in front of the value, counts only for the first
      // line.
      for (size_t begin = 0, end, before = column; begin < value.size(); begin = end + 2, before = 0) {
        end = std::min(value.find("\r\n", begin), value.size());
        // A line may have 76 characters, so with column 60 the first one has room for 16. An empty
        // first line passes whatever the column is, since the value may start with a fold.
        EXPECT_LE(end - begin + (end > begin ? before : 0), 76u) << value;
      }
    }
  }
  // CR and LF become one blank each, which is why two blanks stand before "Bcc".
  EXPECT_EQ(EncodeHeaderText("a\r\nBcc: x@example.com", 9), "a  Bcc: x@example.com");
}

TEST(HeaderText, ReadsAddresses) {
  const auto read = [](std::string_view raw) {
    std::string result;
    for (const entity::MailAddress& each : ParseAddressField(raw)) result += each.name + "|" + each.mail + "\n";
    return result;
  };
  // A comma within quotes or within an encoded word does not separate addresses, while a semicolon
  // outside them does. A comment behind a bare address becomes its name, with the nested brackets
  // kept.
  EXPECT_EQ(read("\"Li, Wei\" <li@example.com>,\r\n =?utf-8?B?TGksIFdlaQ==?= <b@example.com>; c@example.com (C (c))"),
            "Li, Wei|li@example.com\nLi, Wei|b@example.com\nC (c)|c@example.com\n");
  EXPECT_EQ(read("\"=?gbk?B?xOO6ww==?=\" <a@example.com>"), "你好|a@example.com\n");
  EXPECT_EQ(read(InCharset("张三", "gbk") + " <a@example.com>"), "张三|a@example.com\n");
  EXPECT_EQ(read("=?utf-8?B?QW5uIDxhbm5AZXhhbXBsZS5jb20+?="), "Ann|ann@example.com\n");
  EXPECT_EQ(read("undisclosed-recipients:;"), "");
}

TEST(HeaderText, WritesAddressesThatAreReadAgain) {
  std::vector<entity::MailAddress> addresses = {{"", "a@example.com"}, {"Li, \"Wei\"", "b@example.com"}};
  for (int i = 0; i < 30; ++i)
    addresses.emplace_back("张三, 李四" + std::to_string(i), std::to_string(i) + "@example.com");
  // The line breaks in this last entry can't come back unchanged, so the loop below stops one
  // short of it. It still has to count as one address in the size check.
  addresses.emplace_back("evil\r\nBcc: x", "c@example.com\r\nBcc: y@example.com");
  const std::string value = FormatAddressField(addresses, 4);
  EXPECT_EQ(value.find("\nBcc"), value.npos);
  const std::vector<entity::MailAddress> read = ParseAddressField(value);
  ASSERT_EQ(read.size(), addresses.size());
  for (size_t i = 0; i + 1 < read.size(); ++i) {
    EXPECT_EQ(read[i].name, addresses[i].name);
    EXPECT_EQ(read[i].mail, addresses[i].mail);
  }
}

TEST(HeaderText, ReadsParameters) {
  // Types and parameter names come back in lower case. A missing semicolon or closing quote
  // doesn't lose the parameter. Numbered pieces are sorted first: filename*1* stands before
  // filename*0* in its row, yet %E4%BD, %A0.p and df join to 你.pdf. A file name keeps only what
  // follows the last slash or backslash, so "../../.ssh/id" gives "id". A boundary isn't decoded,
  // since it must match the lines of the body byte for byte.
  const struct {
    std::string raw, value, name, parameter;
  } cases[] = {
      {"Text/Plain; CHARSET=\"utf-8\"", "text/plain", "charset", "utf-8"},
      {"text/plain; charset=us-ascii (Plain text)", "text/plain", "charset", "us-ascii"},
      {"text/plain charset=gbk", "text/plain", "charset", "gbk"},
      {"text/plain; charset=gbk format=flowed", "text/plain", "format", "flowed"},
      {"a/b; name=\"say \\\"hi\\\".txt\"", "a/b", "name", "say \"hi\".txt"},
      {"a/b; name=my report (1).pdf; x=y", "a/b", "name", "my report (1).pdf"},
      {"a/b; name=\"never closed.pdf; x=y", "a/b", "name", "never closed.pdf"},
      {"a/b; name=\"=?utf-8?B?5L2g?=\r\n =?utf-8?B?5aW9?=.pdf\"", "a/b", "name", "你好.pdf"},
      {"attachment; filename*=utf-8'zh'%E4%BD%A0.pdf; filename=x", "attachment", "filename", "你.pdf"},
      {"attachment; filename*1*=%A0.p; filename*0*=UTF-8''%E4%BD; filename*2=df", "attachment", "filename", "你.pdf"},
      {"attachment; filename=\"" + InCharset("会议纪要", "gbk") + ".doc\"", "attachment", "filename", "会议纪要.doc"},
      {"attachment; filename=\"C:\\dir\\..\\a.txt\"", "attachment", "filename", "a.txt"},
      {"attachment; filename=../../.ssh/id", "attachment", "filename", "id"},
      {"attachment; filename=\"=?utf-8?B?4oCuZmRwLmV4ZQ==?=\"", "attachment", "filename", "fdp.exe"},
      {"multipart/mixed; boundary=\"=?a?Q?b?=\"", "multipart/mixed", "boundary", "=?a?Q?b?="},
      {"multipart/mixed; boundary=----=_Part_1=2", "multipart/mixed", "boundary", "----=_Part_1=2"},
      {";;;=;", "", "x", ""},
  };
  for (const auto& [raw, value, name, parameter] : cases) {
    ParameterField field = ParseParameterField(raw);
    EXPECT_EQ(field.value, value) << raw;
    // The index operator gives an empty string for a parameter that is missing, as for "x" in the
    // last row; this is why the field isn't const.
    EXPECT_EQ(field.parameters[name], parameter) << raw;
  }
}

TEST(HeaderText, FindsMessageIds) {
  using testing::ElementsAre;
  // A fold inside the brackets is taken out, so "<c", a line break and " d@e>" give "cd@e". Words
  // outside brackets count only when there are no brackets, as in "a@b c@d".
  EXPECT_THAT(ParseMessageIds("<a@b>\r\n <c\r\n d@e>,<f>"), ElementsAre("a@b", "cd@e", "f"));
  EXPECT_THAT(ParseMessageIds("Your mail of Monday, <x@y>"), ElementsAre("x@y"));
  EXPECT_THAT(ParseMessageIds("a@b c@d"), ElementsAre("a@b", "c@d"));
  EXPECT_THAT(ParseMessageIds("<<<<"), ElementsAre());
}

TEST(HeaderText, CutsNoCharacterOfAFileName) {
  const std::string text = FormatFileNameParameter("年度财务报告及明年预算草案（最终修订版🌊）.pdf");
  EXPECT_THAT(text, testing::HasSubstr("filename*2*="));
  // Bytes 80 to BF continue a UTF-8 character, so their first hex digit is 8, 9, A or B. A piece
  // that began with one would start in the middle of a character.
  EXPECT_THAT(text, testing::Not(testing::ContainsRegex("=%[89AB]")));
}

TEST(HeaderText, ReadsDates) {
  const int64_t expected = 1751331900'000;  // 2025-07-01 01:05:00 UTC
  // All forms mean the same moment. EST is five hours behind UTC, so 20:05 on 30 June is 01:05 on
  // 1 July. The year 125 counts from 1900. An unknown zone such as XYZ and the impossible -9999
  // are read as UTC.
  for (const char* raw : {
           "Tue, 1 Jul 2025 09:05:00 +0800",
           "1 jul 25 9:05 +0800",
           "Tue, 01 Jul 2025 01:05:00 GMT (it is so)",
           "(a (b)) Tuesday, 1-July-2025 01:05:00",
           "Tue Jul  1 01:05:00 2025",
           "Mon, 30 Jun 2025 20:05:00 EST",
           "Tue, 1 Jul 2025 09:05:00.123 +08:00",
           "2025-07-01T09:05:00+08:00",
           "1 Jul 125 01:05:00",
           "Jul 1, 2025 1:05 am",
           "Tue, 1 Jul 2025 01:05:00 XYZ",
           "Tue,1 Jul 2025 01:05:00 -9999",
       }) {
    EXPECT_EQ(ParseDate(raw), expected) << raw;
  }
  EXPECT_EQ(ParseDate("1 Jan 70 00:00:01"), 1000);
  // 0 stands for a date that can't be read, so the case above uses one second after the epoch
  // instead of midnight.
  for (const char* raw : {"", "yesterday", "32 Jul 2025 00:00:00", "32 Jul 2025 09:05:00 +08:2147483647", "1 Jul",
                          "1 Jul 99999999999999 00:00:00", "-", "("}) {
    EXPECT_EQ(ParseDate(raw), 0) << raw;
  }
}

TEST(HeaderText, WritesDatesInTheLocalZone) {
  setenv("TZ", "Asia/Kolkata", 1);
  // The C library takes over the changed TZ here; without this call the conversion could still use
  // the zone from before.
  tzset();
  EXPECT_EQ(FormatDate(1751331900'000), "Tue, 1 Jul 2025 06:35:00 +0530");
  setenv("TZ", "America/St_Johns", 1);
  tzset();
  // Two and a half hours before 01:05 is 22:35 of the previous day, so weekday, day and month
  // change as well. Both zones have half hours, which shows that the minutes of the offset are
  // written too.
  EXPECT_EQ(FormatDate(1751331900'000), "Mon, 30 Jun 2025 22:35:00 -0230");
  EXPECT_EQ(ParseDate(FormatDate(1751331900'000)), 1751331900'000);
}

}  // namespace
}  // namespace mime
