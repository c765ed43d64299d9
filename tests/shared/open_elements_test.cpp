/*
 * Checks that the nesting depth which OpenElements works out from tokens alone agrees with the
 * tree of the gumbo parser. Random snippets of markup go two ways: token by token into
 * OpenElements, and whole into the parser, whose tree is walked to the last text. The two depths
 * are compared, and a small share of differences is allowed.
 */
#include "shared/open_elements.h"

#include <gtest/gtest.h>
#include <gumbo.h>

#include <random>

#include "shared/html_parser.h"
#include "shared/html_tokens.h"

namespace shared {
namespace {

// Formatting that crosses blocks is where the tree may differ from what is open: in one text of a thousand.
TEST(OpenElementsTest, AreThoseOfTheParser) {
  constexpr std::string_view kPieces[] = {
      "<a>",  "</a>",  "<b>",    "</b>",    "<i>",  "</i>",  "<font>", "</font>",         "<div>",    "</div>",
      "<p>",  "</p>",  "<span>", "</span>", "<ul>", "</ul>", "<li>",   "</li>",           "<h1>",     "</h1>",
      "<dd>", "</dd>", "<o:p>",  "</o:p>",  "text", " ",     "<td>",   "<table><tr><td>", "<tr><td>", "</table>"};
  // The fixed seed makes each run build the same 5,000 texts, so the count of differences is
  // repeatable.
  std::mt19937 random(1);
  int different = 0;
  for (int i = 0; i < 5'000; ++i) {
    std::string html;
    OpenElements elements(true);
    for (size_t length = random() % 40; length > 0; --length) html += kPieces[random() % std::size(kPieces)];
    // Gives each text a final text node to measure at. It may merge with a "text" piece before it,
    // hence the ends_with below.
    html += "end";
    HtmlTokenReader reader(html);
    for (HtmlToken token; reader.Next(&token);) {
      const int kind = gumbo_tagn_enum(token.name.data(), static_cast<unsigned>(token.name.size()));
      const std::string_view text = std::string_view(html).substr(token.begin, token.end - token.begin);
      if (token.kind == HtmlToken::kText) elements.Text(text.size(), text == " ");
      if (token.kind == HtmlToken::kStartTag) elements.Start({kind, 0, std::hash<std::string_view>()(text)}, 1000);
      if (token.kind == HtmlToken::kEndTag) elements.End(kind);
    }
    size_t depth = 0, last = 0;
    const GumboParser parser(html);
    for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
      if (walk.node()->type == GUMBO_NODE_ELEMENT) depth += walk.entering() ? 1 : -1;
      if (walk.node()->type == GUMBO_NODE_TEXT && std::string_view(walk.node()->v.text.text).ends_with("end"))
        last = depth;
    }
    different += last != elements.depth() + 2;  // html and body
  }
  // Fewer than 25 of 5,000 is less than half a percent.
  EXPECT_LT(different, 25);
}

}  // namespace
}  // namespace shared
