/*
 * Checks how address lists from mail headers are split into names and addresses, how an address is
 * formatted so that it can be read again, and how lists are stored in text columns. Parsed results
 * are turned into one short string, so a failure shows the whole list at once. The column lists
 * keep their stored text and hand out parsed items on request, and copies in several threads must
 * share one result.
 */
#include "entity/mail_address.h"

#include <gtest/gtest.h>

#include <thread>

namespace entity {
namespace {

// Writes each entry as [name|mail], so that an empty name or address stays visible.
std::string Show(const std::vector<MailAddress>& addresses) {
  std::string text;
  for (const MailAddress& address : addresses) text += "[" + address.name + "|" + address.mail + "]";
  return text;
}

TEST(MailAddressTest, ListsOfRealMail) {
  // A comma does not always separate: Smith is joined to John because a name follows, while root
  // stands alone before a bare address. Commas in quotes, comments and encoded words do not split
  // either, and encoded words stay undecoded. Group names and relay routes are dropped, but the
  // members of a group are kept. An unclosed quote ends at the angle bracket, so the address after
  // it is still found.
  const std::pair<std::string, const char*> kCases[] = {
      {"li@example.com", "[|li@example.com]"},
      {"\"Li, Wei\" <li@example.com>, Bo <bo@example.com>; c@example.com",
       "[Li, Wei|li@example.com][Bo|bo@example.com][|c@example.com]"},
      {"Li Wei li@example.com", "[Li Wei|li@example.com]"},
      {"li@example.com (Li (the \\) elder) Wei)", "[Li (the ) elder) Wei|li@example.com]"},
      {"Friends: a@example.com, Bo <b@example.com>; undisclosed-recipients:;, c@example.com",
       "[|a@example.com][Bo|b@example.com][|c@example.com]"},
      {"\"A \\\"quoted\\\" \\\\ name\"\r\n <a@example.com>", "[A \"quoted\" \\ name|a@example.com]"},
      {"\"john smith\"@example.com, <\"a,b\"@example.com>", "[|\"john smith\"@example.com][|\"a,b\"@example.com]"},
      {"=?utf-8?Q?Li=2C,_Wei?= <li@example.com>", "[=?utf-8?Q?Li=2C,_Wei?=|li@example.com]"},
      {"Smith, John <john@example.com>, a@example.com", "[Smith, John|john@example.com][|a@example.com]"},
      {"\"li@example.com\", 'bo@example.com', <<c@example.com>>", "[|li@example.com][|bo@example.com][|c@example.com]"},
      {"a@example.com b@example.com, C <c@example.com> D <d@example.com>",
       "[|a@example.com][|b@example.com][C|c@example.com][D|d@example.com]"},
      {"<@relay.example,@other.example:li@example.com>, me@[IPv6:::1]", "[|li@example.com][|me@[IPv6:::1]]"},
      {"\"never closed <a@example.com>, (also <b@example.com", "[never closed|a@example.com][also|b@example.com]"},
      {"\"\xD5\x5C\" <a@example.com>", "[\xD5\x5C|a@example.com]"},  // GBK; its second byte is a backslash
      {"a@example.com =?utf?", "[|a@example.com]"},
      {"nobody, just a name", ""},
      {"root, a@example.com, Friends: postmaster, b@example.com;",
       "[|root][|a@example.com][|postmaster][|b@example.com]"},
      {"john(at (the) office)@example.com, <bo@example.com (Bo)>",
       "[at (the) office|john@example.com][|bo@example.com]"},
      {" ,,; <>, :;\t", ""},
  };
  for (const auto& [text, expected] : kCases) EXPECT_EQ(Show(ParseMailAddressList(text)), expected) << text;
}

TEST(MailAddressTest, TheFirstAddressOrTheWholeTextAsName) {
  // The rest of the list is ignored. Text without an address is not lost but becomes the name,
  // with an empty mail.
  EXPECT_EQ(Show({ParseMailAddress("Bo <bo@example.com>, c@example.com")}), "[Bo|bo@example.com]");
  EXPECT_EQ(Show({ParseMailAddress("Smith, John")}), "[Smith, John|]");
}

TEST(MailAddressTest, HostileListsEndSoon) {
  // Most of these pieces open something that is not closed. Searching the rest of the text again
  // for each one would take quadratic time. "a@b," yields 125000 addresses in 500000 characters,
  // so the list has to be cut off.
  for (const std::string piece : {"\"", "(", "<", "\"\\", "=?", "a@b,", ":", "<@", "((\"<"}) {
    std::string text;
    while (text.size() < 500000) text += piece;
    EXPECT_LE(ParseMailAddressList(text).size(), 10000u) << piece;
  }
}

TEST(MailAddressTest, FormattedAddressesCanBeReadAgain) {
  EXPECT_EQ(MailAddress("Li, Wei", "li@example.com").Format(), "\"Li, Wei\" <li@example.com>");
  EXPECT_EQ(MailAddress("李伟", "li@example.com").Format(), "李伟 <li@example.com>");
  EXPECT_EQ(MailAddress("", "li@example.com").Format(), "li@example.com");
  // CR and LF each become a blank, hence the two blanks. Otherwise the name could begin a header
  // line of its own.
  EXPECT_EQ(MailAddress("Li\r\nBcc: x@example.com", "li@example.com").Format(),
            "\"Li  Bcc: x@example.com\" <li@example.com>");
  // Quotes, backslashes, brackets and outer blanks must come back exactly, which needs both
  // quoting and escaping in Format.
  for (const std::string name : {"a \"b\" \\", "<x@example.com>", " (blank) ", "J. R.; Tolkien", "@"}) {
    EXPECT_EQ(Show({ParseMailAddress(MailAddress(name, "a@b").Format())}), "[" + name + "|a@b]");
  }
}

TEST(LazyListTest, ColumnsOfListsReadWhatWasWritten) {
  const AddressList list(std::vector<MailAddress>{{"Li \"W\"", "li@example.com"}, {"", "b@example.com"}});
  // The column holds an array of strings, and each string is itself the JSON text of one address,
  // so quotes in a name are escaped twice. Readers must decode both levels. An empty list is
  // stored as empty text, not as [].
  EXPECT_EQ(
      list.stored(),
      R"(["{\"mail\":\"li@example.com\",\"name\":\"Li \\\"W\\\"\"}","{\"mail\":\"b@example.com\",\"name\":\"\"}"])");
  EXPECT_EQ(Show(AddressList::FromStored(list.stored()).items()), Show(list.items()));
  EXPECT_EQ(TextList(std::vector<std::string>{"a@b", ""}).stored(), R"(["a@b",""])");
  EXPECT_EQ(AddressList(std::vector<MailAddress>()).stored(), "");
}

TEST(LazyListTest, UnreadableColumnsAreEmpty) {
  // Elements must be strings, so an array that holds the object directly counts as empty. Both
  // calls are made on fresh lists, since empty() and items() have to agree without help from each
  // other.
  for (const char* text : {"", " ", "[]", "[ ]", "null", "{}", "[{\"mail\":\"a@b\"}]", "[\"{\\\"mail\\\"", "a@b"}) {
    EXPECT_TRUE(AddressList::FromStored(text).empty()) << text;
    EXPECT_TRUE(AddressList::FromStored(text).items().empty()) << text;
  }
  // One broken element costs nothing but itself.
  EXPECT_EQ(Show(AddressList::FromStored(R"(["{", "{\"mail\":\"a@b\"}", 5, ""])").items()), "[|a@b]");
}

TEST(LazyListTest, ThreadsShareOneParsedList) {
  const TextList list = TextList::FromStored(R"(["a","b"])");
  // The size is fixed before the threads start, because each one holds a reference to its own slot
  // and growing the vector would leave it dangling. Separate slots need no lock.
  std::vector<const std::vector<std::string>*> seen(8);
  std::vector<std::thread> threads;
  for (auto& mine : seen) threads.emplace_back([&mine, copy = list] { mine = &copy.items(); });
  for (std::thread& thread : threads) thread.join();
  // A set with one pointer proves that the copies did not parse for themselves. The pointers are
  // still valid here because list outlives the threads.
  EXPECT_EQ(std::set(seen.begin(), seen.end()), std::set{&list.items()});
  EXPECT_EQ(list.items().size(), 2u);
}

}  // namespace
}  // namespace entity
