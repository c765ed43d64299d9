/*
 * Checks how a text from outside is cut down to one visible line, and how a display name that
 * shows a different mail address is recognised.
 */
#include "shared/visible_text.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(VisibleTextTest, NothingHidesOrTurnsTheTextOfAName) {
  // Line break characters turn into a space each, ends are trimmed, and of eight stacked marks six
  // remain. A joiner between Persian letters and a wide space between words are kept, as they
  // belong to the writing.
  const std::pair<const char*, const char*> cases[] = {
      {"invoice\u202Efdp.exe", "invoicefdp.exe"},
      {"\u2066Anna\u2069 K\u00ADeller\u200B", "Anna Keller"},
      {" two\r\nlines ", "two  lines"},
      {"H\u0316\u0317\u0318\u0319\u0300\u0301\u0302\u0303i", "H\u0316\u0317\u0318\u0319\u0300\u0301i"},
      {"\u3164\u2800\u3000\u00A0\u115F", ""},
      {"\u200E\u200D\uFE0F", ""},
      {"\u062E\u0627\u0646\u0647\u200C\u0647\u0627", "\u062E\u0627\u0646\u0647\u200C\u0647\u0627"},
      {"\u5173\u4E8E\u3000\u901A\u77E5", "\u5173\u4E8E\u3000\u901A\u77E5"},
  };
  for (const auto& [text, visible] : cases) EXPECT_EQ(KeepVisibleLine(text), visible) << text;
}

TEST(VisibleTextTest, ANameThatReadsLikeAnotherAddressIsFound) {
  // Invisible characters and the full-width @ do not hide an address, letter case makes no
  // difference, and one foreign address is enough even beside the right one.
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"boss@example.org", "thief@evil.test", true},
      {"The boss (boss\u200B\uFF20example.org)", "thief@evil.test", true},
      {"thief@evil.test, boss@example.org", "thief@evil.test", true},
      {"Anna <Anna@example.org>", "anna@example.org", false},
      {"Anna @ Sales", "anna@example.org", false},
      {"Dr. Anna", "anna@example.org", false},
  };
  for (const auto& [name, address, found] : cases) EXPECT_EQ(NamesOtherAddress(name, address), found) << name;
}

}  // namespace
}  // namespace shared
