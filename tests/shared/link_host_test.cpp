/*
 * Checks that FindHiddenHost returns the host a link really leads to when its text shows the
 * address of another site, and an empty string when there is nothing to warn of. A table covers
 * disguises and harmless links, then a loop tries the ASCII punctuation marks in the link and in
 * its text.
 */
#include "shared/link_host.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(LinkHostTest, ALinkThatSaysAnotherAddressIsFound) {
  constexpr char kEvil[] = "https://evil.test/login";
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"https://www.mybank.example/login", kEvil, "evil.test"},
      {"  WWW.mybank.example", kEvil, "evil.test"},
      {"mybank.com/login", kEvil, "evil.test"},
      {"\u201Chttps://mybank.example\u201D", kEvil, "evil.test"},
      {"ht\u200Btps://mybank.example (safe)", kEvil, "evil.test"},
      {"\uFF48ttps\uFF1A//mybank.example", kEvil, "evil.test"},
      {"\u202Eelpmaxe.knabym.www", kEvil, "evil.test"},
      {"https://mybank.example", "https://mybank.example@evil.test/", "evil.test"},
      {"https://mybank.example", "https:\\\\evil.test\\mybank.example", "evil.test"},
      {"https://mybank.example", "https://mybank.example.evil.test/", "mybank.example.evil.test"},
      {"https://mybank.example", "https://notmybank.example/", "notmybank.example"},
      {"https://mybank.example", "http://mybank.example@a%2Cb.evil.test:80?", "b.evil.test"},
      {"https://\u4E2D\u6587.example:login", kEvil, "evil.test"},
      // Letters that look like others are told apart, and Chinese can be read.
      {"https://apple.com", "https://\u0430pple.com/", "xn--pple-43d.com"},
      {"https://mybank.example", "https://\u4E2D\u6587.example/", "\u4E2D\u6587.example"},

      {"https://www.mybank.example/login", "https://mybank.example/", ""},
      {"example.com", "https://www.example.com", ""},
      {"www.shop.example", "http://click.mail.shop.example/?to=shop", ""},
      {"https://www.mybank.example\u767B\u5F55", "https://www.mybank.example/", ""},
      {"https://\u4E2D\u6587.example/", "https://xn--fiq228c.example/", ""},
      {"https://mybank.example", "mailto:help@evil.test", ""},
      {"(https://mybank.example:8443/a)", "https://mybank.example:8443/a", ""},
      {"https://me@mybank.example.", "https://me@mybank.example./", ""},
      // Links that were made of a text lead nowhere when it goes on without a blank.
      {"https://mybank.example,https://shop.example", "https://mybank.example%2Chttps://shop.example", ""},
      {"https://mybank.example\uFF0C\u8BF7", "https://mybank.example%2Cxn--siq/", ""},
      // Texts that are no address.
      {"Log in", kEvil, ""},
      {"", kEvil, ""},
      {"report.pdf", kEvil, ""},
      {"Node.js", kEvil, ""},
      {"ASP.NET", kEvil, ""},
      {"user.name", kEvil, ""},
      {"help@mybank.com", kEvil, ""},
      {"All of mybank.com", kEvil, ""},
      {"mybank.com and more", kEvil, ""},
  };
  for (const auto& [text, url, host] : cases) EXPECT_EQ(FindHiddenHost(text, url), host) << text << " " << url;
}

TEST(LinkHostTest, NoMarkHidesWhereALinkLeads) {
  for (char mark = '!'; mark <= '~'; ++mark) {
    if (!ispunct(mark)) continue;
    if (mark != ':') {  // no browser opens what has such a port
      // The host depends on the mark: a slash ends it after the a, a dot makes it a.b.evil.test.
      // So the check only asks for some host, as an empty answer would mean no warning.
      EXPECT_NE(FindHiddenHost("https://mybank.example", std::string("https://a") + mark + "b.evil.test/"), "") << mark;
    }
    // Here the mark follows the address in the text, and the colon is tried as well, since the
    // link itself stays valid.
    EXPECT_EQ(FindHiddenHost(std::string("https://mybank.example") + mark + "a", "https://evil.test/"), "evil.test")
        << mark;
  }
}

}  // namespace
}  // namespace shared
