/*
 * Checks the helpers that deal with names, mail addresses and text people type or import:
 * splitting and completing addresses, pinyin, sorting and counting words, charsets, CSV books and
 * XML answers. Most tests walk a table of inputs with the expected result beside each. The
 * completion test needs the threads running, and the CSV tests go through ReadCsv, which reads a
 * temporary file from start to end.
 */
#include <gtest/gtest.h>

#include "platform/base/exit_manager.h"
#include "shared/address_text.h"
#include "shared/charset.h"
#include "shared/collation.h"
#include "shared/csv_reader.h"
#include "shared/encoding_menu.h"
#include "shared/mail_address_auto_completion.h"
#include "shared/mail_domains.h"
#include "shared/pinyin.h"
#include "shared/regex.h"
#include "shared/thread_manager.h"
#include "shared/typed_address.h"
#include "shared/xml.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

TEST(AddressTextTest, SplitsValidAddressesOnly) {
  // The expected text is user and domain joined by a bar, or empty for a refusal. The domain is
  // turned into its ASCII form, while the user part stays as written, even in Chinese. Full-width
  // letters are refused here, though ReadTypedAddress below accepts them.
  const std::pair<std::string, std::string> cases[] = {
      {"li.wei+x@mail-1.example.com", "li.wei+x|mail-1.example.com"},
      {"o'neil@example.museum", "o'neil|example.museum"},
      {"a@" + std::string(63, 'x') + "." + std::string(63, 'y') + ".org",
       "a|" + std::string(63, 'x') + "." + std::string(63, 'y') + ".org"},
      {"info@bücher.example", "info|xn--bcher-kva.example"},
      {"a@example", ""},
      {"@example.com", ""},
      {"a b@example.com", ""},
      {"a@@example.com", ""},
      {"a@example..com", ""},
      {"a@-example.com", ""},
      {"a@example.com.", ""},
      {"李@example.com", "李|example.com"},  // for servers with SMTPUTF8
      {"jörg@bücher.example", "jörg|xn--bcher-kva.example"},
      {"jo\u0308rg@example.com", "jo\u0308rg|example.com"},
      {"你好，a@example.com", ""},
      {"ａｎｎａ@example.com", ""},
      {"a\xff@example.com", ""},
      {std::string(257, 'a') + "@example.com", ""},
      {"<a@example.com>", ""},
      {"", ""},
  };
  for (const auto& [address, parts] : cases) {
    std::string user, domain;
    EXPECT_EQ(SplitMailAddress(address, &user, &domain) ? user + "|" + domain : "", parts) << address;
  }
  EXPECT_TRUE(GenerateMessageId("li@example.com").ends_with("@example.com"));
  // Without a domain to take from the address, a fixed one is used, so the id still has both
  // parts.
  EXPECT_TRUE(GenerateMessageId("nobody").ends_with("@quorvane"));
  EXPECT_TRUE(IsGmailDomain("GMail.com") && IsKnownMailDomain("189.cn") && !IsKnownMailDomain("example.com"));
}

TEST(MailAddressTest, IsReadAsPeopleTypeAndPasteIt) {
  // Typing habits are mended: full-width signs, blanks and invisible characters around or inside,
  // a display name, a mailto link, a final dot. A text that holds no address, such as >a<, comes
  // back unchanged.
  const std::pair<const char*, const char*> cases[] = {
      {"anna@good.test", "anna@good.test"},
      {"anna＠good。test", "anna@good.test"},
      {"ａｎｎａ@good.test", "anna@good.test"},
      {" anna@good.test\u00A0", "anna@good.test"},
      {"\tanna@\u200Bgood.test\r\n", "anna@good.test"},
      {"Anna <anna@good.test>", "anna@good.test"},
      {"MAILTO:anna@good.test?subject=x", "anna@good.test"},
      {"anna@good.test.", "anna@good.test"},
      {"li@公司.test", "li@xn--55qx5d.test"},
      {"张@good.test", "张@good.test"},
      {"张@公司.test", "张@xn--55qx5d.test"},
      {">a<", ">a<"},
      {"mailto:", ""},
      {"", ""},
  };
  for (const auto& [typed, address] : cases) EXPECT_EQ(ReadTypedAddress(typed), address) << typed;
  EXPECT_EQ(ReadTypedHost(" imap.公司.test\t"), "imap.xn--55qx5d.test");
}

TEST(MailAddressAutoCompletionTest, CompletesWithDomains) {
  platform::ExitManager exit_manager;
  ASSERT_TRUE(ThreadManager::GetInstance()->Start());
  std::vector<std::string> found;
  // GetSuggestions may return false at first, so it is asked again until it succeeds. The calls
  // after this one count on that and are made only once.
  ASSERT_TRUE(
      test::RunUntil([&] { return MailAddressAutoCompletion::GetInstance()->GetSuggestions("Li", 3, &found); }));
  // The 3 limits the number of suggestions, and the user part keeps its capital as typed.
  EXPECT_EQ(found, (std::vector<std::string>{"Li@qq.com", "Li@gmail.com", "Li@sina.com"}));
  const auto& completion = *MailAddressAutoCompletion::GetInstance();
  // The domain is matched without regard to case. With 0 four suggestions come back, so 0 does not
  // mean none.
  EXPECT_TRUE(completion.GetSuggestions("li@GM", 0, &found));
  EXPECT_EQ(found, (std::vector<std::string>{"li@gmail.com", "li@gmx.com", "li@gmx.de", "li@gmx.net"}));
  // A blank cannot be part of an address, which is no failure: the call succeeds and clears the
  // four earlier suggestions.
  EXPECT_TRUE(completion.GetSuggestions("li wei", 0, &found));
  EXPECT_TRUE(found.empty());
  ThreadManager::GetInstance()->Stop();
}

TEST(PinyinTest, KnowsNamesByTheirSyllables) {
  const PinyinTranslator translator;
  // A blank ends a syllable, so "li n" fits 李娜 but "l ina" does not, as l is no whole syllable.
  // The last syllable may be unfinished. Matching starts at the first character, and names in
  // Latin letters never match in this table.
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"李娜", "li", true},          {"李娜", "li ", true},          {"李娜", "li n", true},
      {"李娜", "lina", true},        {"李娜", "li na ", false},      {"李娜", "l ina", false},
      {"李娜", "na", false},         {"王小明", "wang xiaom", true}, {"单田芳", "shan t", true},
      {"Lina Berg", "li na", false}, {"Li Na", "li na", false},      {"", "", false},
  };
  for (const auto& [name, typed, expected] : cases) {
    EXPECT_EQ(translator.BeginsWithSyllables(name, typed), expected) << name << ": " << typed;
  }
}

TEST(PinyinTest, TranslatesNames) {
  const PinyinTranslator translator;
  // Some characters are read by their place: 单 is shan as the surname in 单田芳 but dan in 单位. The ü
  // of 吕 is written v. Latin letters and digits are kept, and a name that begins with a digit is
  // filed under #.
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"数据", "shuju", "sj", "S"},
      {"张\t伟B", "zhangweiB", "zwB", "Z"},
      {"吕布", "lvbu", "lb", "L"},
      {"曾国藩", "zengguofan", "zgf", "Z"},
      {"3班", "3ban", "3b", "#"},
      {"单田芳", "shantianfang", "stf", "S"},
      {"查良镛 (办公室)", "zhaliangyong (bangongshi)", "zly (bgs)", "Z"},
      {"单位食堂", "danweishitang", "dwst", "D"},
      {"单位", "danwei", "dw", "D"},
      {"小区", "xiaoqu", "xq", "X"},
  };
  std::string full, initials, letter;
  for (const auto& [name, expected_full, expected_initials, expected_letter] : cases) {
    EXPECT_TRUE(translator.Translate(name, &full, &initials, &letter)) << name;
    EXPECT_EQ(full + "|" + initials + "|" + letter,
              std::string(expected_full) + "|" + expected_initials + "|" + expected_letter);
  }
  // False only means that there was no Chinese to translate. The letter is set all the same,
  // without its accent, and is # for other scripts, emoji and an empty name.
  for (const auto& [name, expected] : {std::pair{"apple", "A"}, {"Émile", "E"}, {"Яна", "#"}, {"", "#"}, {"😀", "#"}}) {
    EXPECT_FALSE(translator.Translate(name, &full, &initials, &letter));
    EXPECT_EQ(letter, expected) << name;
  }
}

TEST(PinyinTest, APortraitShowsALetterWhereTheNameHasOne) {
  // Unlike the letter from Translate, the initial keeps its accent. Marks and emoji are passed
  // over while a letter or digit follows; with none, the emoji itself is taken. 𠮷 takes four bytes
  // in UTF-8 and must come out whole.
  constexpr std::pair<const char*, const char*> kNames[] = {
      {"élodie", "É"}, {"'Bob' via Team", "B"}, {"（许）", "许"}, {"🎉 9 to 5", "9"}, {"𠮷野家", "𠮷"}, {" 💬!", "💬"},
      {" ", ""}};
  for (const auto& [name, initial] : kNames) EXPECT_EQ(GetInitial(name), initial) << name;
}

TEST(PinyinTest, RefusesADamagedTable) {
  test::TemporaryFolder folder;
  const std::string good = test::ReadText(PinyinTranslator::GetDataPath());
  ASSERT_GT(good.size(), 80'000u);
  std::string full, initials, letter;
  // One missing byte must be enough for a refusal, as must files of the wrong size filled with a
  // single byte. 数据 is translated with the good table, so false here comes from the damage.
  for (const std::string& bad : {good.substr(0, good.size() - 1), good.substr(0, 1000), std::string(2000, '\xFF'),
                                 std::string(2000, '\x7F'), std::string(2000, '\0')}) {
    test::WriteText(folder / "table", bad);
    EXPECT_FALSE(PinyinTranslator(folder / "table").Translate("数据", &full, &initials, &letter));
  }
  // Offsets that lead out of the pool are no text.
  std::string wild = good;
  // Overwrites bytes 8 to 83,615 and leaves the size and the first 8 bytes as they were, so a
  // check of the length alone would not notice.
  std::fill(wild.begin() + 8, wild.begin() + 8 + 4 * 20902, '\x7F');
  test::WriteText(folder / "table", wild);
  EXPECT_FALSE(PinyinTranslator(folder / "table").Translate("数据", &full, &initials, &letter));
}

TEST(CollationTest, SortsChineseByPinyin) {
  // In Unicode order both this pair and the next would come out the other way round, so a plain
  // comparison of code points fails here.
  EXPECT_LT(CompareChinese("李", "张"), 0);
  EXPECT_LT(CompareChinese("阿", "波"), 0);
  EXPECT_EQ(CompareChinese("王", "王"), 0);
}

TEST(CollationTest, CountsWordsAsAReaderDoes) {
  const std::string text =
      "Die große Straße,\n\tdie GROSSE  STRASSE. José, aaaa, ｎｏ．7; sail\u00ADboat \u4E2D\u6587\uFF0C";
  // Case, accents, width, soft hyphens and runs of blanks make no difference, and ß equals ss.
  // Matches may lie inside a word but do not overlap: aaaa holds aa twice, not three times.
  const std::pair<const char*, int> cases[] = {
      {"grosse strasse", 2}, {" Straße ", 2}, {"jose", 1}, {"aa", 2}, {"No.7", 1},
      {"SAILBOAT", 1},       {"中文,", 1},    {"ship", 0}, {"", 0},   {" ", 0}};
  for (const auto& [words, count] : cases) EXPECT_EQ(CountWords(text, words), count) << words;
}

TEST(TextTest, WordsAndEncodingsOfMenus) {
  EXPECT_TRUE(TextHasEnoughWords("I am ok", 2));
  // Split at blanks the text has three words, and yet it passes for 2 and not for 3.
  EXPECT_FALSE(TextHasEnoughWords("I am ok", 3));
  EXPECT_EQ(GetEncodingMenu().size(), 36u);
  std::string text;
  for (const EncodingMenuItem& item : GetEncodingMenu()) {
    // Only success matters here: a charset in the menu that the converter does not know would
    // fail.
    EXPECT_TRUE(ConvertFromCharset("", item.charset, true, &text)) << item.charset;
  }
  EXPECT_EQ(GetCharsetOfEncodingMenu("menu_encoding_thai"), "windows-874");
  EXPECT_EQ(GetEncodingMenuOfCharset("utf-8"), std::nullopt);
}

using Records = std::vector<std::vector<std::string>>;

Records ReadCsv(const std::string& bytes) {
  test::TemporaryFolder folder;
  test::WriteText(folder / "book.csv", bytes);
  CsvReader reader;
  EXPECT_TRUE(reader.Init(folder / "book.csv"));
  Records records;
  std::vector<std::string> fields;
  for (bool more = reader.ReadFirst(&fields); more; more = reader.ReadNext(&fields)) records.push_back(fields);
  // Tells a finished file from reading that stopped early, which would also end the loop.
  EXPECT_TRUE(reader.IsEnd());
  return records;
}

TEST(CsvReaderTest, ReadsWhatOtherProgramsWrite) {
  // A blank line gives no record, a line break inside quotes belongs to the field, and a comma at
  // the end of a line adds an empty field.
  EXPECT_EQ(ReadCsv("a,\"b,c\",\"say \"\"hi\"\"\"\r\n\r\n\"two\r\nlines\",\n"),
            (Records{{"a", "b,c", "say \"hi\""}, {"two\r\nlines", ""}}));
  // A quote counts only at the very start of a field and closes only before a separator or line
  // end. One that never closes is kept as text, so the comma after it separates again.
  EXPECT_EQ(ReadCsv("5\" pipe,x\n\"say \"hi\" now\",y\n\"never closed,z\na, \"b\n"),
            (Records{{"5\" pipe", "x"}, {"say \"hi\" now", "y"}, {"\"never closed", "z"}, {"a", " \"b"}}));
  EXPECT_EQ(ReadCsv("\xEF\xBB\xBFname,mail\n李,li@example.com"), (Records{{"name", "mail"}, {"李", "li@example.com"}}));
  // These bytes are not UTF-8 and are read as Chinese in a GB encoding.
  EXPECT_EQ(ReadCsv("\xD0\xD5\xC3\xFB,\xB5\xD8\xD6\xB7\n\xC0\xEE,x\n"), (Records{{"姓名", "地址"}, {"李", "x"}}));
  // The length has to be given, since the text contains zero bytes at which the constructor would
  // otherwise stop. The first two bytes mark UTF-16, here with the low byte first and below with
  // the high byte first.
  EXPECT_EQ(ReadCsv(std::string("\xFF\xFE\x4E\x67,\0b\0\n\0", 10)), (Records{{"李", "b"}}));
  EXPECT_EQ(ReadCsv("\xFE\xFF\x67\x4E"), (Records{{"李"}}));
  EXPECT_EQ(ReadCsv("\n\r\n"), Records());
  // The separator is found from the text itself: commas inside quotes do not count, so the
  // semicolon wins and 1,5 stays one field.
  EXPECT_EQ(ReadCsv("name;\"a,b,c\";mail\n1,5;x;y"), (Records{{"name", "a,b,c", "mail"}, {"1,5", "x", "y"}}));
  EXPECT_EQ(ReadCsv("name\tmail\nLee, Ann\tx"), (Records{{"name", "mail"}, {"Lee, Ann", "x"}}));
  EXPECT_EQ(ReadCsv("\"never closed,x\ny"), (Records{{"\"never closed", "x"}, {"y"}}));
  // Nobody is lost by it, in front of it or behind.
  EXPECT_EQ(ReadCsv("\"Li, A\",\"a\nBo,\"b, c\"\n\"Cy\",\"\"\n\"D, E\",\"two\nlines\"\n"),
            (Records{{"Li, A", "\"a"}, {"Bo", "b, c"}, {"Cy", ""}, {"D, E", "two\nlines"}}));
  EXPECT_EQ(ReadCsv("\"Li, A\",\"a\n\"Bo, B\",\"b\n"), (Records{{"Li, A", "\"a"}, {"Bo, B", "\"b"}}));
  CsvReader reader;
  EXPECT_FALSE(reader.Init("/no/such/file"));
}

TEST(XmlTest, ReadsAnswers) {
  const auto root = xml::ParseDocument("<a><result><b>x<c/>y</b></result></a>");
  ASSERT_TRUE(root);
  // Only the text before the first child element is returned, so y is left out. The blank in the
  // path is ignored.
  EXPECT_EQ(xml::GetElementText(xml::FindElement(*root, "result/ b")), "x");
  EXPECT_EQ(xml::FindElement(*root, "result/none"), nullptr);
  EXPECT_FALSE(xml::ParseDocument("<a><b></a>"));
  EXPECT_FALSE(xml::ParseDocument(""));
  std::string deep;
  for (int i = 0; i < 100'000; ++i) deep += "<a>";
  // Nesting this deep has to be refused before it can exhaust the stack.
  EXPECT_FALSE(xml::ParseDocument(deep));
  // A picture may be long, a tag not.
  const std::string longest(100'000, 'x');
  EXPECT_TRUE(xml::ParseDocument("<a b='>\"'><!--\"--><![CDATA[<b " + longest + "]]><c/></a>"));
  EXPECT_FALSE(xml::ParseDocument("<a><b c='>" + longest + "'/></a>"));
  // With kWhatCanBeRead the overlong tag does not spoil the whole document: what stands before it
  // is kept.
  const auto beginning = xml::ParseDocument("<a><b>x</b><c d='" + longest + "'/></a>", xml::kWhatCanBeRead);
  ASSERT_TRUE(beginning);
  EXPECT_EQ(xml::GetElementText(xml::FindElement(*beginning, "b")), "x");
  const auto entity = xml::ParseDocument("<!DOCTYPE a [<!ENTITY f SYSTEM \"file:///etc/passwd\">]><a>&f;</a>");
  // Refusing the document and leaving the entity empty are both fine; the content of the named
  // file must not appear.
  EXPECT_TRUE(!entity || entity->text.empty());
}

}  // namespace
}  // namespace shared
