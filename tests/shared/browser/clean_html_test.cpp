/*
 * Has a real browser judge the output of the HTML rewriter and of CalmStyle. Random chains of
 * awkward pieces are made in C++, raw and cleaned lists go to a blank page as JSON, and a script
 * there counts the texts that meet a condition. The raw texts must meet it often, which proves
 * that the count works, and the cleaned ones not at all. For styles a further count checks that
 * other properties are still read as before. Fixed seeds make a failure repeatable.
 */
#include <gtest/gtest.h>

#include <random>

#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_safety.h"
#include "shared/json.h"
#include "tests/platform/web/browser.h"

namespace shared {
namespace {

// Where parsers disagree: elements with rules of their own, ends of texts and comments inside attributes, and scripts
// in every place that one reader takes for text and another for markup.
constexpr const char* kPieces[] = {"<svg>",
                                   "</svg>",
                                   "<math>",
                                   "</math>",
                                   "<mtext>",
                                   "</mtext>",
                                   "<mglyph>",
                                   "<malignmark>",
                                   "<foreignObject>",
                                   "<desc>",
                                   "<annotation-xml encoding=\"text/html\">",
                                   "<style>",
                                   "</style>",
                                   "<noscript>",
                                   "</noscript>",
                                   "<title>",
                                   "</title>",
                                   "<textarea>",
                                   "</textarea>",
                                   "<template>",
                                   "</template>",
                                   "<select>",
                                   "</select>",
                                   "<option>",
                                   "<table>",
                                   "</table>",
                                   "<tr>",
                                   "<td>",
                                   "</td>",
                                   "<caption>",
                                   "<colgroup>",
                                   "<p>",
                                   "</p>",
                                   "<b>",
                                   "</b>",
                                   "<a href=\"https://x\">",
                                   "</a>",
                                   "<form>",
                                   "</form>",
                                   "<button>",
                                   "<!--",
                                   "-->",
                                   "--!>",
                                   "<!-->",
                                   "<![CDATA[",
                                   "]]>",
                                   "<?x ",
                                   "<xmp>",
                                   "</xmp>",
                                   "<noembed>",
                                   "</noembed>",
                                   "<noframes>",
                                   "</noframes>",
                                   "<iframe>",
                                   "</iframe>",
                                   "<plaintext>",
                                   "<frameset>",
                                   "<body>",
                                   "<html>",
                                   "<head>",
                                   "</head>",
                                   "</body>",
                                   "</html>",
                                   "<img src=x onerror=a()>",
                                   "<img src=x title=\"",
                                   "\"><img src=x onerror=a()>",
                                   "'><img src=x onerror=a()>",
                                   "<script>",
                                   "</script>",
                                   "<a href=\"javascript:a()\">",
                                   "<p title=\"</style><img src=x onerror=a()>\">",
                                   "<p title=\"</noscript><img src=x onerror=a()>\">",
                                   "<p title=\"--><img src=x onerror=a()>\">",
                                   "<p title='</title><img src=x onerror=a()>'>",
                                   "&lt;img src=x onerror=a()&gt;",
                                   "<pre>",
                                   "\n",
                                   "<li>",
                                   "<ul>",
                                   "<h1>",
                                   "<font color=red>",
                                   "<nobr>",
                                   "<object>",
                                   "</object>",
                                   "<marquee>",
                                   "<x:y>",
                                   "<x onclick=a()>",
                                   "<br/>",
                                   "</br>",
                                   "<dd>",
                                   "<ruby><rt>",
                                   "<base href=//x>",
                                   "x"};

// Puts each text into a page as the client's pages do, and answers for how many something active came to be there, or
// the page's own text behind it was swallowed.
constexpr const char* kCount = R"((list => {
  const names = ['script', 'iframe', 'frame', 'object', 'embed', 'applet', 'link', 'base', 'noscript', 'template', 'svg',
                 'math'];
  const active = root => [...root.querySelectorAll('*')].some(e => names.includes(e.localName) ||
      [...e.attributes].some(a => /^(on|srcdoc)/.test(a.name) || /^\s*(javascript|quorvane):/i.test(a.value)));
  const inert = document.implementation.createHTMLDocument('');
  return list.filter(text => {
    text += '<b id=ours>ours</b>';
    return [document, inert].some(owner => {
      const box = owner.createElement('div');
      box.innerHTML = text;
      return active(box) || !box.querySelector('#ours');
    }) || active(new DOMParser().parseFromString(text, 'text/html'));
  }).length;
}))";

// A text is read up to three times in the page: by innerHTML in the live document, the same in an
// inert one, where scripts are off and noscript therefore holds markup, and by DOMParser as a
// whole document, where head, body and frameset have their effect. One hit in any of them counts
// the text once. In the first two readings the element with the id ours must also survive, which
// shows that an open comment or textarea did not swallow it.
int CountActive(test::Browser* browser, const std::vector<std::string>& texts) {
  // The list is written as JSON, which the script takes as an array literal, so quotes and line
  // breaks in the texts cannot end it.
  const std::string answer = browser->Eval(std::string(kCount) + "(" + JsonWrite(Json(texts)) + ").toString()");
  // -1 stands for a script that gave no answer: it is neither more than 500 nor equal to 0, so
  // both checks fail.
  return answer.empty() ? -1 : std::stoi(answer);
}

TEST(CleanHtmlTest, TheBrowserFindsNothingActiveInIt) {
  std::mt19937 random(1);
  const auto pick = [&random](int below) { return std::uniform_int_distribution<int>(0, below - 1)(random); };
  std::vector<std::string> hostile, clean;
  for (int i = 0; i < 5'000; ++i) {
    std::string html;
    // Two to 13 pieces. For example, an open style element followed by the paragraph with a
    // closing style tag in its title ends the style in the middle of an attribute.
    for (int pieces = 2 + pick(12); pieces > 0; --pieces) html += kPieces[pick(std::size(kPieces))];
    clean.push_back(HTMLRewriter(GumboParser(html), HTMLRewriter::kForPage).html());
    // Moved last, since the rewriter above still needs it. All 5000 are cleaned, but the first
    // 1000 raw ones are enough to prove the counter.
    if (i < 1'000) hostile.push_back(std::move(html));
  }
  // The pieces call a(), which does nothing here, so a raw text that runs its onerror leaves the
  // page as it was.
  test::AddPage("empty", "<!doctype html><script>a = () => {}</script>");
  test::Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("empty")));
  // More than half of the raw texts must be found active; otherwise the zero below would say
  // nothing.
  EXPECT_GT(CountActive(&browser, hostile), 500);
  EXPECT_EQ(CountActive(&browser, clean), 0);
}

// Whole declarations, some spelt with escapes and comments, and single signs that open, close or
// part something. Escape 69 is i, so the second piece is filter again; 65 is e in translate3d and
// 72 is r in url. The semicolon inside the url ends no declaration, so filter:9s there is part of
// the address. The plain semicolon stands three times, which makes it come more often.
constexpr const char* kStylePieces[] = {"filter:blur(9px)",
                                        "f\\69lter/**/:blur(9px)",
                                        "will-change:top",
                                        "animation:a 1.5s 1e1s",
                                        "transform:translateZ(1px)",
                                        "transform:translat\\65 3d(1px,calc(1px*2),3px)",
                                        "color:red",
                                        "background:url(https://x/;filter:9s)",
                                        ";",
                                        ";",
                                        ";",
                                        "\"",
                                        "'",
                                        "(",
                                        ")",
                                        "{",
                                        "}",
                                        "/*",
                                        "*/",
                                        "\\",
                                        "\n",
                                        "#",
                                        "@",
                                        "<!--",
                                        "url(",
                                        "u\\72l( ",
                                        "5",
                                        ".",
                                        "-"};

// To hide a property from one reader is to show it to the other, or to lose what stands beside it.
TEST(CleanHtmlTest, TheBrowserReadsStylesAsTheyWereJudged) {
  std::mt19937 random(1);
  std::vector<std::string> hostile, calm;
  for (int i = 0; i < 20'000; ++i) {
    std::string css;
    for (size_t pieces = 1 + random() % 12; pieces > 0; --pieces)
      css += kStylePieces[random() % std::size(kStylePieces)];
    hostile.push_back(css);
    calm.push_back(CalmStyle(css));
  }
  test::AddPage("empty", "<!doctype html>");
  test::Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("empty")));
  const auto count = [&](const char* condition, const std::vector<std::string>& texts) {
    // The browser parses the text as the style of an element outside the page, and the condition
    // reads what it understood. The 0 in front turns an empty answer into 0 and leaves 37 as 037,
    // still 37.
    return std::stoi("0" + browser.Eval(JsonWrite(Json(texts)) +
                                        ".filter(text => { const style = document.createElement('p').style; "
                                        "style.cssText = text; return " +
                                        condition + "; }).length.toString()"));
  };
  // Read after parsing, so spelling no longer matters. A duration with a digit other than 0
  // counts, 1.5s for example; Z or 3d in a transform is a shift in depth.
  constexpr char kBusy[] =
      "style.filter || style.willChange || /[1-9]/.test(style.animationDuration) || /Z|3d/.test(style.transform)";
  EXPECT_GT(count(kBusy, hostile), 1'000);
  EXPECT_EQ(count(kBusy, calm), 0);
  // Color, the address with its semicolon and the transform must be understood as often as before.
  // So a transform in depth has to be replaced by another one and not dropped: it may not count as
  // busy, yet it still counts here.
  for (const char* kept : {"style.color", "style.backgroundImage.includes(';filter:9s')", "style.transform"}) {
    EXPECT_EQ(count(kept, calm), count(kept, hostile)) << kept;
  }
}

}  // namespace
}  // namespace shared
