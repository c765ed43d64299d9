/*
 * Checks how bytes of doubtful charset become UTF-8 and back, and how entities and blanks in text
 * are treated. ConvertFromCharset follows the given charset and reports failure, while
 * ConvertCharsetToUtf8 takes the label as a hint and returns a reading even of damaged bytes. The
 * first test takes its cases from a table; the others state theirs in the code.
 */
#include "shared/charset.h"

#include <gtest/gtest.h>

#include <sstream>

#include "shared/html_entities.h"
#include "shared/text.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

std::string FromHex(std::string_view digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
  }
  return bytes;
}

// Python's codecs wrote the bytes (data/make_charsets.py).
TEST(CharsetTest, MailsReadAsTheirReadersExpect) {
  std::istringstream table(test::ReadText(test::DataFile("charsets.tsv")));
  int rows = 0;
  // Label, hex digits and text, parted by tabs; the text goes to the end of its line.
  for (std::string label, digits, text;
       std::getline(table, label, '\t') && std::getline(table, digits, '\t') && std::getline(table, text); ++rows) {
    const std::string bytes = FromHex(digits);
    EXPECT_EQ(ConvertCharsetToUtf8(bytes, label), text)
        << "label \"" << label << "\", detected " << DetectCharset(bytes);
  }
  // Without rows the loop would pass; a table that cannot be read fails here.
  EXPECT_GT(rows, 90);
}

TEST(CharsetTest, DamagedTextKeepsWhatCanBeRead) {
  const std::string good = "\xBB\xE1\xD2\xE9";  // 会议 in GBK
  std::string text;
  EXPECT_TRUE(ConvertFromCharset(good, "gb2312", true, &text));
  EXPECT_EQ(text, "会议");
  // Strict conversion fails at the bad byte and clears the output; the lenient one below puts
  // U+FFFD there and goes on.
  EXPECT_FALSE(ConvertFromCharset(good + "\xFF" + good, "gb2312", true, &text));
  EXPECT_EQ(text, "");
  EXPECT_TRUE(ConvertFromCharset(good + "\xFF" + good, "gb2312", false, &text));
  EXPECT_EQ(text, "会议\uFFFD会议");
  EXPECT_FALSE(ConvertFromCharset(good, "no-such-charset", false, &text));
  EXPECT_TRUE(ConvertCharsetToUtf8(good + good + good + "\xBB", "gb2312").starts_with("会议会议会议"));
  EXPECT_EQ(ConvertCharsetToUtf8("caf\xC3\xA9 \xFF caf\xC3\xA9", "utf-8"), "café \uFFFD café");
  const std::string meeting = "会议安排在明天下午三点";
  // Whatever the label, the text is seen to be UTF-8. Cutting one byte leaves two of the last
  // character's three, and these become one U+FFFD.
  for (const char* label : {"", "utf-8", "gb2312", "iso-8859-1", "us-ascii", "shift_jis"}) {
    EXPECT_EQ(ConvertCharsetToUtf8(meeting.substr(0, meeting.size() - 1), label),
              meeting.substr(0, meeting.size() - 3) + "\uFFFD")
        << label;
    EXPECT_EQ(ConvertCharsetToUtf8(meeting + "\xFF" + meeting, label), meeting + "\uFFFD" + meeting) << label;
  }
  EXPECT_EQ(ConvertCharsetToUtf8(std::string("Привет, это письмо").substr(0, 32)), "Привет, это письм\uFFFD");
  // A letter and its accent become one character, as everywhere else.
  EXPECT_TRUE(ConvertFromCharset("e\xEC", "windows-1258", true, &text));
  EXPECT_EQ(text, "\u00E9");
  // Nothing is lost of what nobody could read anyway.
  std::string marks = "e";
  // Each round adds two marks of two bytes, 401 bytes in all with the e. The acute composes past
  // the mark below, so three bytes become the two of é: 400.
  for (int i = 0; i < 100; ++i) marks += "\u0316\u0301";
  EXPECT_TRUE(ConvertFromCharset(marks, "utf-8", true, &text));
  EXPECT_EQ(text.size(), marks.size() - 1);  // "é" is one
}

TEST(CharsetTest, TwoByteUnits) {
  // The length is given because of the zero bytes; DC 80 is 0x80DC, lowest byte first.
  EXPECT_EQ(ConvertCharsetToUtf8(std::string_view("N\0,\0\xDC\x80", 6), "utf-16le"), "N,胜");
  // Too short for statistics, and the label does not tell the order of the bytes.
  for (const char* order : {"utf-16be", "utf-16le"}) {
    for (const std::string text : {"你好", "收到", "谢谢", "OK", "да", "ひな", "회의", "안녕하세요", "漢字"}) {
      std::string bytes;
      EXPECT_TRUE(ConvertUtf8ToCharset(text, order, &bytes));
      EXPECT_EQ(ConvertCharsetToUtf8(bytes, "utf-16"), text) << order;
      EXPECT_EQ(ConvertCharsetToUtf8(bytes, order), text) << order;
    }
    const std::string lines = "이름,전화\r\n김민수,010\r\n";  // of a file, which has no label
    std::string bytes;
    EXPECT_TRUE(ConvertUtf8ToCharset(lines, order, &bytes));
    EXPECT_EQ(ConvertCharsetToUtf8(bytes), lines) << order;
  }
  // No page in that charset could say so in ASCII.
  const std::string page = "<meta charset=utf-16><p>";
  // So the utf-16 claim is dropped and the bytes are read as GBK.
  EXPECT_EQ(ConvertCharsetToUtf8(page + "\xBB\xE1\xD2\xE9"), page + "会议");
}

TEST(CharsetTest, WritesOtherCharsets) {
  std::string bytes;
  EXPECT_TRUE(ConvertUtf8ToCharset("会议", "gbk", &bytes));
  EXPECT_EQ(bytes, "\xBB\xE1\xD2\xE9");
  EXPECT_TRUE(ConvertUtf8ToCharset("会议", "UTF-8", &bytes));
  EXPECT_EQ(bytes, "会议");
  EXPECT_FALSE(ConvertUtf8ToCharset("x", "", &bytes));
  EXPECT_FALSE(ConvertUtf8ToCharset("x", "no-such-charset", &bytes));
}

TEST(HtmlEntitiesTest, DecodesOnceAndOnlyWhatIsOne) {
  const std::pair<std::string, std::string> cases[] = {
      {"a &amp;lt; b", "a &lt; b"},
      {"&#x41;&#66;&#X4e2D;", "AB中"},
      {"&#6a;&nosuch;&#;&#x;", "&#6a;&nosuch;&#;&#x;"},
      {"&#99999999999;", "&#99999999999;"},
      {"1 & 2 &apos;", "1 & 2 '"},
      {"&Eacute;&eacute;&euro;&zwnj;", "Éé€\u200C"},
      {"no end &amp", "no end &amp"},
      {"&#0;&#xD800;", std::string("\0\uFFFD", 4)},
  };
  // The output is not read again, so text that was escaped twice stays escaped once. Wrong digits,
  // missing semicolons and numbers too large stay as they are, while number 0 gives a zero byte
  // and the lone surrogate D800 gives U+FFFD.
  for (const auto& [text, expected] : cases) EXPECT_EQ(UnescapeHtmlEntities(text), expected);
  EXPECT_EQ(EscapeForHtml("<a href=\"x\">'&'</a>"), "&lt;a href=&quot;x&quot;&gt;&#39;&amp;&#39;&lt;/a&gt;");
}

TEST(TextTest, WhiteSpaceAndIdeographs) {
  std::string text = "\r\n 会议\t\u3000 at\u00A0 \n10:00 ";
  NormalizeWhitespace(&text);
  EXPECT_EQ(text, "会议 at 10:00");
  text = " \t";
  NormalizeWhitespace(&text);
  EXPECT_EQ(text, "");
  EXPECT_TRUE(ContainsCjk("abc中"));
  // Kana do not count, nor does an ideograph beyond the 16-bit range.
  EXPECT_FALSE(ContainsCjk("カナ abc \U00020000"));
}

}  // namespace
}  // namespace shared
