/*
 * Checks how plain text becomes HTML that keeps its line breaks and spaces, escapes markup and
 * turns web addresses into links.
 */
#include "shared/text_to_html.h"

#include <gtest/gtest.h>

namespace shared {
namespace {

TEST(TextToHtmlTest, LooksTheSameAndLinks) {
  // A link ends before a quote or a full-width stop and leaves out a closing bracket that was
  // opened before it, but keeps a pair of its own.
  const std::pair<const char*, const char*> kCases[] = {
      {"a <b> & \"c\"\r\n\n  d  e", "a &lt;b&gt; &amp; &quot;c&quot;<br>\n<br>\n&nbsp;&nbsp;d &nbsp;e"},
      {"见https://example.com/a?b=1&c=2。谢谢",
       "见<a href=\"https://example.com/a?b=1&amp;c=2\">https://example.com/a?b=1&amp;c=2</a>。谢谢"},
      {"(see www.example.com).", "(see <a href=\"http://www.example.com\">www.example.com</a>)."},
      {"HTTP://example.com/a_(b)", "<a href=\"HTTP://example.com/a_(b)\">HTTP://example.com/a_(b)</a>"},
      {"http://x\"onclick=\"y", "<a href=\"http://x\">http://x</a>&quot;onclick=&quot;y"},
      {"javascript://www http:// awww.b", "javascript://www http:// awww.b"},
  };
  for (const auto& [text, html] : kCases) EXPECT_EQ(ConvertTextToHtml(text), html);
}

TEST(TextToHtmlTest, ALongTextHasBlocksThatShowEachOfItsLines) {
  std::string text;
  // That makes 100 lines of x, two empty ones, "end" and "last". "end" has no <br>, since the div
  // after it starts a new line anyway.
  for (int i = 0; i < 99; ++i) text += "x\n";
  const std::string html = ConvertTextToHtml(text + "x\r\n\r\n\r\nend\nlast\n");
  EXPECT_TRUE(html.ends_with("x<br>\n<br>\n<br>\nend\n<div>last<br>\n</div>")) << html;
}

}  // namespace
}  // namespace shared
