#include "platform/http/url.h"

#include <gtest/gtest.h>

namespace platform::http {
namespace {

std::string Canonical(std::string_view text) {
  const auto url = Url::Parse(text);
  return url ? url->text() : "none";
}

TEST(UrlTest, HasOneCanonicalForm) {
  const std::pair<const char*, const char*> cases[] = {
      {"HTTPS://Mail.Example.COM:443", "https://mail.example.com/"},
      {"http:////a.test//b/", "http://a.test//b/"},
      {"http:a.test", "http://a.test/"},
      {"https:\\\\a.test\\b?c=\\", "https://a.test/b?c=\\"},
      {"  https://a.test/one\r\n  two\t ", "https://a.test/one%20%20two"},
      {"http://a.test/x/./y/../z/%2E%2e/", "http://a.test/x/"},
      {"http://a.test/../../..", "http://a.test/"},
      {"http://a.test/a/..", "http://a.test/"},
      {"http://a.test/caf\xC3\xA9?q=\xC3\xA9 \"#\xC3\xA9", "http://a.test/caf%C3%A9?q=%C3%A9%20%22#%C3%A9"},
      {"http://a.test/%7euser%zz", "http://a.test/%7euser%zz"},
      {"http://a.test:080/?", "http://a.test/?"},
      {"http://a.test:8080", "http://a.test:8080/"},
      {"http://b\xC3\xBC"
       "cher.test/",
       "http://xn--bcher-kva.test/"},
      {"http://[2001:DB8:0::1]:81/", "http://[2001:db8::1]:81/"},
      {"http://0x7f.1/", "http://127.0.0.1/"},
      {"http://2130706433/", "http://127.0.0.1/"},
      {"http://1e100.test/", "http://1e100.test/"},
      {"http://3com./", "http://3com./"},
      {"http://me:p%40ss:w@a.test/", "http://me:p%40ss%3Aw@a.test/"},
      {"http://good.test@evil.test/", "http://good.test@evil.test/"},
      {"quorvane://webui/read.html?mail=1", "quorvane://webui/read.html?mail=1"},
      // None at all.
      {"", "none"},
      {"www.a.test/", "none"},
      {"mailto:me@a.test", "none"},
      {"file:///etc/passwd", "none"},
      {"http://", "none"},
      {"http://./", "none"},
      {"http://a b.test/", "none"},
      {"http://a%2Fb.test/", "none"},
      {"http://a.test:0/", "none"},
      {"http://a.test:65536/", "none"},
      {"http://a.test:8x/", "none"},
      {"http://1.2.3.256/", "none"},
      {"http://[::1/", "none"},
  };
  for (const auto& [text, canonical] : cases) {
    EXPECT_EQ(Canonical(text), canonical) << text;
    EXPECT_EQ(Canonical(canonical), canonical);  // "none" is none, too
  }
}

TEST(UrlTest, TellsItsPieces) {
  const auto url = Url::Parse("https://u%20ser:p%3Aw@[::1]:8443/a%20b/?x=1&y=%20#end");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->scheme(), "https");
  EXPECT_EQ(url->user(), "u ser");
  EXPECT_EQ(url->password(), "p:w");
  EXPECT_EQ(url->host(), "::1");
  EXPECT_EQ(url->port(), 8443);
  EXPECT_EQ(url->path(), "/a%20b/");
  EXPECT_EQ(url->query(), "x=1&y=%20");
  const auto plain = Url::Parse("https://user@a.test");
  ASSERT_TRUE(plain);
  EXPECT_EQ(plain->user(), "user");
  EXPECT_EQ(plain->password(), "");
  EXPECT_EQ(plain->port(), 443);
  EXPECT_FALSE(plain->has_port());
  EXPECT_EQ(plain->query(), "");
}

TEST(UrlTest, ResolvesLinks) {
  const auto base = Url::Parse("https://a.test:8443/dav/me/?q=1#top");
  ASSERT_TRUE(base);
  const std::pair<const char*, const char*> cases[] = {
      {"", "https://a.test:8443/dav/me/?q=1"},   {"#x", "https://a.test:8443/dav/me/?q=1#x"},
      {"?r", "https://a.test:8443/dav/me/?r"},   {"book", "https://a.test:8443/dav/me/book"},
      {"../you", "https://a.test:8443/dav/you"}, {"/", "https://a.test:8443/"},
      {"//b.test", "https://b.test/"},           {"\\\\b.test\\c", "https://b.test/c"},
      {"http://a.test/", "http://a.test/"},      {"javascript:alert(1)", "none"},
  };
  for (const auto& [reference, result] : cases) {
    const auto url = base->Resolve(reference);
    EXPECT_EQ(url ? url->text() : "none", result) << reference;
  }
}

}  // namespace
}  // namespace platform::http
