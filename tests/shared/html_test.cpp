/*
 * Feeds markup to the HTML code and compares what comes out. GumboParser holds the text and its
 * tree, HtmlWalk visits the nodes, and HTMLRewriter writes them out again, with its flags saying
 * what to drop. StripHtmlTags and MakePlainText give text, the latter with lists, quotations and
 * tables still recognizable. LimitMarkup returns changed markup only where nesting would cost too
 * much, and otherwise nothing. Class edits patch the parser's text and leave the rest of it alone.
 */
#include <gtest/gtest.h>
#include <gumbo.h>

#include <ctime>

#include "platform/base/time.h"
#include "shared/html_limits.h"
#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_text.h"

namespace shared {
namespace {

std::string Clean(std::string_view html) {
  // The parser is a temporary that lives until this statement ends, so the tree is there for the
  // whole run of the rewriter.
  return HTMLRewriter(GumboParser(html), HTMLRewriter::kForPage).html();
}

std::string Text(std::string_view html) {
  std::string text;
  StripHtmlTags(html, &text);
  return text;
}

std::string Repeat(std::string_view text, int times) {
  std::string result;
  for (int i = 0; i < times; ++i) result += text;
  return result;
}

TEST(HtmlTextTest, BlocksEndLines) {
  // A block breaks the line before and after itself, but two breaks that meet give one. Closed
  // cells each leave a tab, also the last of a row; where end tags are missing, tabs stand only
  // between cells. "<" before a blank or a digit is text, and a title that is never closed
  // swallows all the rest.
  const std::pair<const char*, const char*> cases[] = {
      {"<p>a</p><p>b</p>", "a\nb\n"},
      {"<div><p>a</p></div>", "a\n"},
      {"<table><tr><td>x</td><td>y</td></tr></table>", "x\ty\t\n"},
      {"<style>p{}</style>t", "t"},
      {"<b>two</b> <i>words</i>", "two words"},
      {"a&nbsp;&lt;b&gt;<!-- c --><script>d</script>", "a\u00A0<b>"},
      {"\xEF\xBB\xBF<title>x</title>a", "a"},
      {"first<div>second</div>third<br>fourth", "first\nsecond\nthird\nfourth"},
      {"<table><tr><td>x<td>y<tr><th>1<th>2</table>", "x\ty\n1\t2\n"},
      {"1 < 2 <3<!-- > --><textarea><b></textarea></nonsense", "1 < 2 <3<b>"},
      {"<title>never closed <p>a", ""},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(Text(html), text) << html;
}

TEST(HtmlTextTest, ThePlainFormOfAMailKeepsItsStructure) {
  const std::pair<const char*, const char*> cases[] = {
      {"<div>a&nbsp; b <i>c</i>\n</div><div><br></div><div>d</div>", "a  b c\n\nd"},
      {"see <a href='https://x.org/a'>this</a>, <a href='https://x.org/'>x.org</a>, <a href='#b'>b</a>",
       "see this <https://x.org/a>, x.org, b"},
      {"<a href='mailto:a@x.org'>a@x.org</a> <a href='https://y.org'><img></a>", "a@x.org <https://y.org>"},
      {"<ol start=9><li>a</li><li><div>b</div><div>c</div><ul><li>d</li><li></li></ul></li></ol>e",
       "9. a\n10. b\n    c\n    - d\n    - \ne"},
      {"<ol><li>a</li><ul><li>b</li></ul><li>c</li></ol><ul><li><br></li></ul>d", "1. a\n   - b\n2. c\n- \nd"},
      {"<table><tr><th>x<th>y<tr><td>1<td><div>2</div><tr><td><td></table>z", "x\ty\n1\t2\nz"},
      {"<table><tr><td><p>a</p><p>b</p><td>c</table>", "a\n\nb\nc"},
      {"<ul><li><table><tr><td>a<td>b<tr><td>c</table></ul>", "- a\tb\n  c"},
      {"<pre>a   b\n  c</pre><style>x</style><title>t</title>d", "a   b\n  c\nd"},
      {"a<blockquote type=cite><p>b</p><br>c<blockquote "
       "type=cite>d</blockquote></blockquote>e<blockquote>f</blockquote>",
       "a\n> b\n>\n> c\n>> d\ne\nf"},
      {"a<blockquote style='margin:0;border-left:1px solid #ccc'>b<blockquote style='MARGIN: 0; BORDER-LEFT: 2px "
       "solid'>"
       "c</blockquote></blockquote>d",
       "a\n> b\n>> c\nd"},
      {"<hr>a<div style='border-top: 1px solid'>b</div><br><hr>c", "a\n\nb\n\nc"},
      {"a<div style='margin-top: 18px'>b</div><div style='margin: 0 9px'>c</div>", "a\n\nb\nc"},
      {"a<p>b</p><p><br></p><p>c</p><div>d</div>e<p style='MARGIN:0 0 1em'>f<p style='margin:0'>g<p>",
       "a\n\nb\n\nc\n\nd\ne\nf\n\ng"},
      {"<style>@media all{.s p.Mso, a{margin:0cm;margin-bottom:.0001pt}}.b{margin:0 0 .1in}</style>"
       "<p class=Mso>a<p class=Mso>b<p class='Mso b'>c<p class=Mso>d<p class=b>e<p class=b>f",
       "a\nb\nc\nd\ne\n\nf"},
      {"thank you <img src=cid:1 alt=&#x1F642;> Lin<img src=cid:2>", "thank you \U0001F642 Lin"},
  };
  for (const auto& [html, text] : cases) EXPECT_EQ(MakePlainText(html), text) << html;
}

TEST(HtmlTextTest, HoweverDeepQuotationsNestTheirPlainFormStaysSmall) {
  std::string html;
  for (int i = 0; i < 1000; ++i) html += "<blockquote type=cite>";
  for (int i = 0; i < 100; ++i) html += "a<br>";
  // With a mark for each level, 100 lines at depth 1000 would need 100,000 of them. The bound of
  // 5000 allows fewer than 50 a line, so the depth that is shown must be capped.
  const std::string text = MakePlainText(html);
  EXPECT_TRUE(text.starts_with(">>")) << text.substr(0, 100);
  EXPECT_LT(text.size(), 5000u);
}

TEST(HtmlTextTest, CellsThatNestDeepAreReadOneBelowTheOther) {
  std::string html;
  for (int i = 0; i < 1000; ++i) html += "<table><tr><td>" + std::to_string(i);
  // The innermost row has two cells. Elsewhere a tab would part them, but this far inside each
  // starts a line of its own, so the text ends with "a" and "b" on separate lines.
  const std::string text = MakePlainText(html + Repeat("a ", 50'000) + "<td>b");
  EXPECT_TRUE(text.starts_with("0\n1\n2\n")) << text.substr(0, 100);
  EXPECT_TRUE(text.contains("\n998\n999a a")) << text.substr(0, 10'000);
  EXPECT_TRUE(text.ends_with("a\nb"));
}

TEST(HtmlRewriterTest, WholeDocuments) {
  constexpr std::string_view kHtml =
      "<!DOCTYPE html PUBLIC \"a\" \"b\"><head><meta charset=gbk><base target=_top><base href=x><!--[if "
      "mso]>1<![endif]-->"
      "<!-- 2 --></head><template>3</template><iframe></iframe><script>a<b</script>";
  using R = HTMLRewriter;
  // Without flags everything is kept; only what the parser supplies is added, such as the html and
  // body tags and the quotes around values.
  EXPECT_EQ(
      R(GumboParser(kHtml), 0).html(),
      "<!DOCTYPE html PUBLIC \"a\" \"b\">\n<html><head><meta charset=\"gbk\"><base target=\"_top\"><base href=\"x\">"
      "<!--[if mso]>1<![endif]--><!-- 2 --><template>3</template></head><body><iframe></iframe><script>a<b</script>"
      "</body></html>");
  // These flags drop just what they name: the script and the ordinary comment stay. Of the two
  // base elements only the one with an href goes, because the other has just a target.
  const int all = R::kNoFrames | R::kNoConditionalComments | R::kNoBase | R::kNoTemplates | R::kNoContentType;
  EXPECT_EQ(R(GumboParser(kHtml), all).html(),
            "<!DOCTYPE html PUBLIC \"a\" \"b\">\n<html><head><base target=\"_top\"><!-- 2 --></head><body>"
            "<script>a<b</script></body></html>");
}

TEST(HtmlRewriterTest, KeepsWhatAReaderSees) {
  // A parser drops the first line feed after a pre tag, so the writer puts one there: "\n\na" is
  // read as "\na" and written as "\n\na" again. An unclosed b is split around the paragraph, as
  // the HTML standard has it. An address that starts with // gets https in front, as it would
  // otherwise take the scheme of the page that shows it.
  const std::pair<const char*, const char*> cases[] = {
      {"<p class=MsoNormal style='color:red'>a<o:p></o:p></p>",
       "<body><p class=\"MsoNormal\" style=\"color:red\">a<o:p></o:p></p></body>"},
      {"<body bgcolor=#fff><b><p>x</b>y", "<body bgcolor=\"#fff\"><b></b><p><b>x</b>y</p></body>"},
      {"<img src=cid:1 alt='Re: \"x\" &lt;'>", "<body><img src=\"cid:1\" alt=\"Re: &quot;x&quot; <\"></body>"},
      {"<a href='https://e.com/?a=1&amp;b=2'>x</a><br>",
       "<body><a href=\"https://e.com/?a=1&amp;b=2\">x</a><br></body>"},
      {"<img src=//cdn.example.com/x.png><a href=#top>up</a>",
       "<body><img src=\"https://cdn.example.com/x.png\"><a href=\"#top\">up</a></body>"},
      {"<!--[if mso]><table><![endif]-->a<!-- open", "<body>a</body>"},
      {"<xmp><b></xmp>", "<body><pre>\n&lt;b&gt;</pre></body>"},
      {"<noscript><b>a</b></noscript><object data=x>b</object>", "<body><b>a</b>b</body>"},
      {"<pre>\n\na</pre>", "<body><pre>\n\na</pre></body>"},
  };
  for (const auto& [html, clean] : cases) {
    EXPECT_EQ(Clean(html), clean);
    // Cleaning its own output must change nothing. A difference would mean that a second reader
    // sees another tree than the one that was written.
    EXPECT_EQ(Clean(Clean(html)), clean);
  }
  // The rewriter outlives its parser here, so its results may not depend on the tree once it is
  // built.
  HTMLRewriter rewriter(
      GumboParser(
          "<style>a{scroll-behavior:smooth}</style><style media=print>b{}</style><style><!-- c>d{} --></style>x"),
      HTMLRewriter::kForPage);
  // Style elements are collected apart from the body, in their order and with their media. The
  // opening comment sign inside a style is taken out.
  EXPECT_EQ(rewriter.styles(),
            "<style>a{scroll-behavior:smooth}</style><style media=\"print\">b{}</style><style> c>d{} --></style>");
}

TEST(HtmlRewriterTest, NothingKeepsTheClientDrawing) {
  // A costly property is renamed to x, which no browser knows, so the rest of the declaration can
  // stay. Names are compared after CSS escapes are read: \69 is i and \77 is w. Times of
  // animations become 0s, so that their end state shows at once. Functions in three dimensions
  // lose the third argument or become translate(0). Text inside url(), strings and comments does
  // not count as a name.
  const std::pair<const char*, const char*> cases[] = {
      {"filter:blur(9px);color:red", "x:blur(9px);color:red"},
      {"f\\69lter:a;\\77 ill-change/* : */\n/**/:b;-WebKit-Filter : c", "x:a;x/* : */\n/**/:b;x : c"},
      // What was to appear is there from the beginning.
      {"opacity:0;animation:appear 1.5s -2e3MS forwards", "opacity:0;animation:appear 0s 0s forwards"},
      {"transform:translate3d(-50%,calc(1px*(2 + 3)),0) scale3d(2,2,2) rotate(9deg)",
       "transform:translate(-50%,calc(1px*(2 + 3))) scale(2,2) rotate(9deg)"},
      {"transform:translate(9px) rotateX(9deg)translateZ(1px)", "transform:translate(9px) translate(0)translate(0)"},
      {"transform:rotate3d(1,1,1,9deg) translateZ(/*)*/9px)", "transform:translate(0) x(/*)*/9px)"},
      {"background:url(https://x/;filter:9s;scale:1.png);content:';filter:9s';--filter:a;width:9sp",
       "background:url(https://x/;filter:9s;scale:1.png);content:';filter:9s';--filter:a;width:9sp"}};
  for (const auto& [style, calm] : cases) {
    EXPECT_EQ(Clean("<p style=\"" + std::string(style) + "\">"),
              "<body><p style=\"" + std::string(calm) + "\"></p></body>");
  }
  // Names in a selector may look like such properties but must stay, or the rules would no longer
  // fit their elements.
  HTMLRewriter rewriter(GumboParser("<style>.filter:hover,#scale,#a9s{will-change:top}</style>"),
                        HTMLRewriter::kForPage);
  EXPECT_EQ(rewriter.styles(), "<style>.filter:hover,#scale,#a9s{x:top}</style>");
  EXPECT_EQ(Clean("<marquee>a</marquee>"), "<body><div>a</div></body>");
  // 200,000 comment signs and 50,000 open brackets: work that grew with the square of these counts
  // would not fit into 5 seconds.
  const int64_t begin = platform::TicksMs();
  Clean("<p style=\"" + Repeat("filter/*", 200'000) + "*/" + Repeat("rotateX(", 50'000) + "\">");
  EXPECT_LT(platform::TicksMs() - begin, 5000);
}

// A browser must find the elements that were judged, wherever it cuts the names.
TEST(HtmlRewriterTest, WritesWhatTheParserHasReadAndNothingElse) {
  // An array and not a pointer, because sizeof has to count past the NUL in the middle. One is
  // taken off for the NUL at the end.
  constexpr char kNul[] = "<a \0=\"x><iframe></iframe>\">a</a>";
  // Markup inside an attribute value has to stay a value, and odd bytes in a tag name must not
  // hide the tag.
  const std::pair<std::string_view, const char*> cases[] = {
      {"<p>a</></><x b=\"><iframe></iframe>\" a=>", "<body><p>a</p></body>"},
      {"<textarea\v>a</textarea><script\v><b lang='</script><iframe>'>b</b>",
       "<body>a<b lang=\"</script><iframe>\">b</b></body>"},
      // The pointer would bring it up.
      {"<a title='https://bank.example'>a</a>", "<body><a>a</a></body>"},
      {{kNul, sizeof kNul - 1}, "<body><a>a</a></body>"},
      // Scripts of ours read a document by names that its elements may take.
      {"<form id=a><input name=matches></form><table><form><tr><td>b</form></table><img name=body alt=c>",
       "<body><div id=\"a\"><input name=\"matches\"></div><table><tbody><tr><td>b</td></tr></tbody></table>"
       "<img alt=\"c\"></body>"},
  };
  for (const auto& [html, clean] : cases) EXPECT_EQ(Clean(html), clean);
}

TEST(HtmlRewriterTest, LinksPicturesWhereABrowserLoadsThem) {
  // Finds one picture only. For other ids it returns an empty string, and the rewriter then leaves
  // the cid address as it was.
  const auto find = [](std::string_view id) { return id == "a b@x" ? std::string("quorvane://a") : std::string(); };
  // In the style the id is written with an escape, a\20 b@x, where the blank ends the escape; it
  // must be found as "a b@x" all the same. In alternative text and in running text the same words
  // are no address and stay.
  HTMLRewriter rewriter(
      GumboParser("<style>p{b:url( CID:a\\20 b@x )}</style><img src=' cid:a b@x' alt='cid:a b@x'>cid:a b@x"
                  "<p style=\"b:url('cid:a b@x') red\"><img src=cid:other>"),
      HTMLRewriter::kForPage, find);
  EXPECT_EQ(rewriter.styles(), "<style>p{b:url( quorvane://a)}</style>");
  EXPECT_EQ(rewriter.html(),
            "<body><img src=\"quorvane://a\" alt=\"cid:a b@x\">cid:a b@x<p style=\"b:url('quorvane://a') red\">"
            "<img src=\"cid:other\"></p></body>");
}

TEST(HtmlRewriterTest, NoAddressOfOursInDisguise) {
  // 300 escaped blanks stand before the address, more than a check that looks at a fixed number of
  // characters may cover.
  const std::string blanks = Repeat("\\20 ", 300);
  // A browser resolves a relative address against the page that shows the mail, so such addresses
  // go: an attribute is dropped and a url() becomes "data:,". One that starts with // gets https
  // and so names a foreign host, even if that host is called webui. A srcset is judged as a whole,
  // so one bad entry removes the good ones too. Escapes are read before the check: \75 RL( is
  // url(.
  const std::pair<std::string, const char*> cases[] = {
      {"<img src='h ttp:/../mailpart/1/55/x'>", "<body><img></body>"},
      {"<img srcset='h&#9;ttp:/x 1x'>", "<body><img></body>"},
      {"<p style='background:url(\"h ttp:/x\")'>x</p>",
       "<body><p style=\"background:url(&quot;data:,&quot;)\">x</p></body>"},
      {"<p style='background:url(\"\\\\68 ttps:/x\")'>x</p>",
       "<body><p style=\"background:url(&quot;data:,&quot;)\">x</p></body>"},
      {"<p style='background:url(\\'>x</p>", "<body><p style=\"background:url(data:,\">x</p></body>"},
      {"<p style='background:url(" + blanks + "/x)'>x</p>", "<body><p style=\"background:url(data:,)\">x</p></body>"},
      {"<img src='/&#9;/webui/mailpart/1/55/x'>", "<body><img></body>"},
      {"<img src=' //webui/mailpart/1/55/x' alt='// x'>",
       "<body><img src=\"https://webui/mailpart/1/55/x\" alt=\"// x\"></body>"},
      {"<img srcset='https://e.com/a 1x, //webui/mailpart/1/55/x 2x'>", "<body><img></body>"},
      {"<img srcset='https://e.com/a 1x, https://e.com/b 2x'>",
       "<body><img srcset=\"https://e.com/a 1x, https://e.com/b 2x\"></body>"},
      {"<p style='content:\"/*\";background:url(quorvane://webui/x);color:\"*/\"'>x</p>", "<body><p>x</p></body>"},
      {"<p style='background:url(\"quor\\a vane://webui/x\")'>x</p>", "<body><p>x</p></body>"},
      {"x<style>p{background:url(quor<!--vane://webui/x)}</style>", "<body>x<style></style></body>"},
      {"<p style='background:url(/mailpart/1/55/x) red'>x</p>",
       "<body><p style=\"background:url(data:,) red\">x</p></body>"},
      {"<p style='/*url(\"https:*/a:\\75 RL( \"//e.com/x\");b:url(x:)url(../:x)'>x</p>",
       "<body><p style=\"/*url(&quot;https:*/a:\\75 RL( "
       "&quot;https://e.com/x&quot;);b:url(x:)url(data:,)\">x</p></body>"},
      {"x<style>p{a:url(#a)url('https://e.com/?(')url(data:font/woff,x)url()}</style>",
       "<body>x<style>p{a:url(#a)url('https://e.com/?(')url(data:font/woff,x)url()}</style></body>"},
  };
  for (const auto& [html, clean] : cases) EXPECT_EQ(Clean(html), clean);
  // The first sheet ends inside a url(), which becomes "data:,". The second has no url() of its
  // own and stays word for word.
  HTMLRewriter rewriter(GumboParser("<style>a{b:url('quor\\</style><style>vane://webui/x')}</style>x"),
                        HTMLRewriter::kForPage);
  EXPECT_EQ(rewriter.styles(), "<style>a{b:url('data:,</style><style>vane://webui/x')}</style>")
      << "no address spans two";
}

// Anything in a cleaned text that could run, embed or load something of ours.
std::string FindActive(const std::string& html) {
  // The text is parsed again, so the check sees what a reader of the output would see and not what
  // the rewriter meant.
  const GumboParser parser(html);
  for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
    const GumboNode* node = walk.node();
    // Cleaned text has no comments at all, so any comment found here is a sign that something was
    // read differently.
    if (node->type == GUMBO_NODE_COMMENT || node->type == GUMBO_NODE_CDATA) return "comment";
    if (node->type != GUMBO_NODE_ELEMENT) continue;
    const GumboElement& element = node->v.element;
    // Inside svg and math, elements such as style are parsed by other rules, so not one may be
    // left.
    if (element.tag_namespace != GUMBO_NAMESPACE_HTML) return "foreign element";
    for (const GumboTag tag : {GUMBO_TAG_SCRIPT, GUMBO_TAG_IFRAME, GUMBO_TAG_FRAME, GUMBO_TAG_OBJECT, GUMBO_TAG_EMBED,
                               GUMBO_TAG_APPLET, GUMBO_TAG_META, GUMBO_TAG_LINK, GUMBO_TAG_BASE, GUMBO_TAG_NOSCRIPT,
                               GUMBO_TAG_TEMPLATE, GUMBO_TAG_PLAINTEXT, GUMBO_TAG_XMP}) {
      if (element.tag == tag) return gumbo_normalized_tagname(tag);
    }
    for (unsigned i = 0; i < element.attributes.length; ++i) {
      const auto* attribute = static_cast<const GumboAttribute*>(element.attributes.data[i]);
      const std::string name = attribute->name;
      std::string value;
      for (const char c : std::string(attribute->value)) {
        // Browsers ignore tabs and line feeds within an address, so all bytes up to the blank are
        // skipped before the words are looked for: "jav&#9;ascript:" is found. The cast keeps
        // bytes above 127, which would be negative in a signed char.
        if (static_cast<uint8_t>(c) > ' ') value += static_cast<char>(std::tolower(c));
      }
      // Every name that starts with "on" counts, so handlers need no list here.
      if (name.starts_with("on") || name == "srcdoc" || name == "action" || name == "formaction") return name;
      // Only data addresses of text count, because pictures may come as data.
      for (const char* word : {"javascript:", "vbscript:", "quorvane:", "data:text"}) {
        if (value.find(word) != std::string::npos) return name + "=" + value;
      }
    }
  }
  return "";
}

TEST(HtmlRewriterTest, NothingActiveSurvives) {
  // A string of its own, because the cases only hold views and it has to live as long as they do.
  const std::string hidden_by_blanks = "<a href='" + Repeat("&#9; ", 200) + "javascript:alert(1)'>x</a>";
  const std::string_view cases[] = {
      "<script>alert(1)</script>",
      "<ScRiPt/x>alert(1)</sCrIpT >",
      "<img src=x onerror=alert(1)>",
      "<img src=x OnErRoR\n=alert(1)>",
      "<img/src=x/onerror=alert(1)>",
      "<img src='x'onerror=alert(1)>",
      "<img \"onerror=alert(1)\" x onerror=alert(1)>",
      "<body onload=alert(1)>x<body onpageshow=alert(1)>y",
      "x<frameset onload=alert(1)>y",
      "x<td onclick=alert(1)><img src=x onerror=alert(1)>",
      "<a href=javascript:alert(1)>x</a>",
      "<a href='  jav&#x09;ascript&colon;alert(1)'>x</a>",
      "<a href='&#1;java\nscript:alert(1)'>x</a>",
      "<a href=\"&#106&#97&#118&#97&#115&#99&#114&#105&#112&#116&#58alert(1)\">x</a>",
      hidden_by_blanks,
      "<a href=data:text/html,<script>alert(1)</script>>x</a>",
      "<img src=data:text/html;base64,PHNjcmlwdD4=>",
      "<a href='vbscript:x'>x</a><a href='file:///etc/passwd'>x</a>",
      "<img src=quorvane://webui/mailpart/1/55/x><td background=QUORVANE://webui/x>",
      "<img data-held=quorvane://webui/mailpart/1/55/x>",
      "<table background=' quorvane://webui/mailpart/1/55/x'><tr><td>x</table>",
      "<img srcset='https://a/b 1x, quorvane://webui/mailpart/1/55/x 2x'>",
      "<p style=\"background:url(quorvane://webui/x)\">x</p>",
      "<p style=\"background:url(\\71 uorvane://webui/x)\">x</p>",
      "<p style=\"background:url(quor/**/vane://webui/x)\">x</p>",
      "<meta http-equiv=refresh content='0;url=https://e.com'><meta http-equiv=Set-Cookie content=a>",
      "<iframe srcdoc='<script>alert(1)</script>'></iframe><iframe src=javascript:alert(1)>",
      "<object data=javascript:alert(1)><embed src=x><applet code=x></applet></object>",
      "<link rel=stylesheet href=https://e.com/x.css><base href=https://e.com/>",
      "<form action=javascript:alert(1)><button formaction=javascript:alert(1)>x</button></form>",
      "<svg onload=alert(1)><script>alert(1)</script><a xlink:href=javascript:alert(1)><text>x</text></a></svg>",
      "<svg><style><img src=x onerror=alert(1)></style></svg>",
      "<math><mtext><table><mglyph><style><!--</style><img title=\"--&gt;&lt;img src=x onerror=alert(1)&gt;\">",
      "<math><script>&lt;img src=x onerror=alert(1)&gt;</script><style>&lt;img src=x onerror=alert(1)&gt;",
      "<noscript><p title=\"</noscript><img src=x onerror=alert(1)>\">",
      "<style><!--</style><img src=x onerror=alert(1)>--></style>",
      "<title><a title=\"</title><img src=x onerror=alert(1)>\"></title>",
      "<textarea><img title=\"</textarea><img src=x onerror=alert(1)>\"></textarea>",
      "<select><noembed></select><script x='a'>alert(1)</script>",
      "<template><s><template><s><img src=x onerror=alert(1)>x</s></template></s></template>",
      "<plaintext><script>alert(1)</script>",
      "<!--><script>alert(1)</script>-->",
      "<!--!><img src=x onerror=alert(1)>--!><img src=x onerror=alert(1)>",
      "<![CDATA[><img src=x onerror=alert(1)>]]>",
      "<x:script xmlns:x=http://www.w3.org/1999/xhtml>alert(1)</x:script>",
      "<a title='</a><script>alert(1)</script>'>x</a>",
      "<img src=\"x` `<script>alert(1)</script>\"` `>",
      "<<script>alert(1);//<</script>",
      "<div <script>alert(1)</script>",
  };
  for (const std::string_view html : cases) {
    const std::string clean = Clean(html);
    EXPECT_EQ(FindActive(clean), "") << html << "\n" << clean;
    // Puts the cleaned mail into a page as the client might. An element left open or a stray quote
    // would then take in what comes after it.
    EXPECT_EQ(FindActive("<!doctype html><div>" + clean + "<p>ours</p></div>"), "") << html << "\n" << clean;
    // A second cleaning must change nothing, for these inputs too.
    EXPECT_EQ(Clean(clean), clean) << html;
  }
}

TEST(HtmlLimitsTest, NoMailTakesMoreThanAMoment) {
  std::string attributes, formatting, bodies;
  for (int i = 0; i < 50'000; ++i) attributes += " a" + std::to_string(i) + "=1";
  // Each size differs on purpose: the parser keeps no more than three equal formatting elements,
  // so equal ones would not pile up.
  for (int i = 0; i < 3'000; ++i) formatting += "<font size=" + std::to_string(i) + ">";
  // A later body tag adds its attributes to the first body, so one element collects 100,000 of
  // them.
  for (int i = 0; i < 100'000; ++i) bodies += "<body a" + std::to_string(i) + ">";
  // Each case makes some work grow faster than the input. With the long font name, every paragraph
  // opens the unclosed font again: 4,000 times 20,000 bytes make 80 MB out of some 36 KB.
  const std::pair<const char*, std::string> cases[] = {
      {"addresses", "<style>" + Repeat("url(https:", 100'000) + "</style>x"},
      {"nested", Repeat("<div>", 100'000) + "end"},
      {"nested, closed", Repeat("<div>a", 100'000) + Repeat("</div>", 100'000) + "end"},
      {"tables", Repeat("<table><tr><td>", 100'000) + "end"},
      {"attributes", "<p" + attributes + "></p>end"},
      {"attributes of an end", "<p></p" + attributes + ">end"},
      {"attributes of a tag without end", Repeat("<x ", 1'000'000)},
      {"formatting", "<p>" + formatting + "</p>" + Repeat("<p>a</p>", 30'000) + "end"},
      {"long formatting", "<p><font face='" + Repeat("a", 10'000) + "'>" + Repeat("<p>a", 100'000) + "end"},
      {"formatting that becomes 80 MB", "<p><font face='" + Repeat("a", 20'000) + "'>" + Repeat("<p>a", 4'000) + "end"},
      {"bodies", bodies + "end"},
      {"wrong ends", Repeat("<b><div></b>", 100'000) + "end"},
      {"ends that do not count", Repeat("<div><table></div>", 100'000) + "end"},
      {"hidden in a style", "<svg>" + Repeat("<style><!--</style><div><style>--></style>", 50'000) + "</svg>end"},
      {"hidden ends",
       "<select>" + Repeat("<style><!--</style></select><div><div></div></div><style>--></style>", 50'000)},
      {"framesets that are none",
       "x" + Repeat("<frameset>" + Repeat("<div>", 10) + "</frameset>", 4'000) + Repeat("<dd>x</dd>", 5'000) + "end"},
      {"items far inside", Repeat("<div>", 1'499) + Repeat("<dd>x</dd>", 100'000) + "end"},
      {"20 MB",
       "<table>" + Repeat("<tr><td class=\"cell\">Some text<td><a href=\"https://e.com/\">more</a></tr>", 270'000)},
  };
  for (const auto& [name, html] : cases) {
    // std::clock counts the time of the processor, so other programs on the machine disturb the
    // result little.
    const std::clock_t start = std::clock();
    const std::string text = Text(html), clean = Clean(html);
    EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC) << name;  // a plain build takes a tenth of it
    // Works both ways: the word "end" must survive where the markup ends with it, and must not
    // turn up in the other cases.
    EXPECT_EQ(text.find("end") == std::string::npos, !html.ends_with("end")) << name;
    EXPECT_EQ(clean.find("<body"), 0u) << name;
    // The output may grow with the input but not with its square: the font case has to stay near
    // 30 MB where full copies would need 80.
    EXPECT_LT(clean.size(), 30'000'000 + 20 * html.size()) << name;
  }
}

TEST(HtmlLimitsTest, OrdinaryMailsStayAsTheyAre) {
  // The paragraphs, items and fonts are never closed, but each cell or row that ends closes them,
  // so 50,000 rows do not nest.
  const std::string rows = Repeat("<tr><td><p>unclosed<li>item</td><td><font color=red><b>x</b></font><br>", 50'000);
  EXPECT_FALSE(LimitMarkup("<table>" + rows + "</table>"));
  // 300 pairs are 600 levels, which is still allowed.
  EXPECT_FALSE(LimitMarkup(Repeat("<blockquote><div>", 300) + "quoted" + Repeat("</div></blockquote>", 300)));
  std::string colours;
  for (int i = 0; i < 3'000; ++i) {
    // The fonts are opened again in each later paragraph, but i % 8 gives only eight colours, and
    // the parser keeps three equal ones: at most 24 fonts nest.
    colours += "<p><font color=#0" + std::to_string(i % 8) + "0000 size=2 face=Arial><b>unclosed</p>";
  }
  EXPECT_FALSE(LimitMarkup(colours));
  // The table tags stand inside a comment and open nothing, so nothing is missing its end.
  EXPECT_FALSE(LimitMarkup(Repeat("<!--[if mso]><table><tr><td><![endif]--><p>a</p>", 5'000)));
  // As old newsletters and office programs write it.
  const char* const sloppy[] = {
      "<p><b><font color=red>crossed</b></font> <a href=x>more</a></p>\n",
      "<tr><td><font size=2>unclosed</td><td><b><font face=Arial><a href=x>more</a></td></tr>\n",
      "<div><span>unclosed</div><center><div align=left>crossed</center></div>\n",
      "<li><span><b>unclosed<li><i><a href=x>crossed</i></a></span>\n",
      "<p><table><form><tr><td><input><font size=1>x</td></tr></form></table></p>\n",
      "<p class=MsoNormal><span lang=EN><font face=Arial>crossed<o:p></o:p></span></font></p><x:a><x:b></x:a></x:b>\n",
      "<a href=x><p>crossed<a name=y><h2>unclosed</a></h2>\n",
  };
  for (const std::string text : sloppy) {
    // Rows need a table around them, or the parser would ignore their tags.
    const std::string table = text.starts_with("<tr>") ? "<table>" : "";
    EXPECT_FALSE(LimitMarkup(table + Repeat(text, 50'000))) << text;
    // Without a doctype the parser is in quirks mode, where a table does not close an open
    // paragraph. The nesting differs, so both ways are tried.
    EXPECT_FALSE(LimitMarkup("<!DOCTYPE html>" + table + Repeat(text, 50'000))) << text;
  }
}

// These do nest by the thousand, for a browser, too.
TEST(HtmlLimitsTest, LinksAndTablesOutliveWhatIsNeverClosed) {
  const std::string rest = "<table><tr><td><a href=x>link</a></td></tr></table>";
  for (const std::string unclosed : {"<span>a<br>", "<div>", "<p><font size=1>a</p>\n", "<center>a"}) {
    // 5,000 elements that stay open put the table thousands of levels deep, so here the markup has
    // to be changed.
    const std::optional<std::string> limited = LimitMarkup(Repeat(unclosed, 5'000) + rest);
    ASSERT_TRUE(limited) << unclosed;
    // The closed part at the end must come through byte for byte, however much is taken from what
    // stands before it.
    EXPECT_TRUE(limited->ends_with(rest)) << unclosed;
  }
}

TEST(HtmlLimitsTest, MuchTextFarInsideNestsLess) {
  // Neither the depth nor the amount of text is too much by itself: the text alone passes, and so
  // do its first 10,000 bytes inside 1,000 levels. Only the whole text at that depth is limited.
  const std::string nest = Repeat("<div>", 1'000) + "<b>";
  for (const std::string& text : {Repeat("word ", 200'000), Repeat("<p>x</p>", 50'000), Repeat("<dd>x</dd>", 6'000)}) {
    EXPECT_FALSE(LimitMarkup(text)) << text.substr(0, 9);
    EXPECT_FALSE(LimitMarkup(nest + text.substr(0, 10'000))) << text.substr(0, 9);
    EXPECT_TRUE(LimitMarkup(nest + text)) << text.substr(0, 9);
  }
}

// The parser's own assertions fail at these, and end whoever reads the mail.
TEST(HtmlParserTest, FormulasAndDrawingsEndNobody) {
  // The math tag is renamed to m-th, which the parser takes for an unknown HTML element, so its
  // contents are read by the ordinary rules.
  EXPECT_EQ(Clean("<table><math><th><mo><select></table>a"),
            "<body><m-th></m-th><table><tbody><tr><th><mo><select></select></mo></th></tr></tbody></table>a</body>");
  // An svg tag inside an attribute value is part of an address and must not be renamed.
  EXPECT_EQ(Clean("<MATH><mi>x</mi></MATH><img src=\"data:image/svg+xml,<svg><path/></svg>\">"),
            "<body><m-th><mi>x</mi></m-th><img src=\"data:image/svg+xml,<svg><path/></svg>\"></body>");
}

TEST(HtmlParserTest, EditsLandWhereTheyShould) {
  // Only the bytes of the class attribute change; the case of names, the quotes and missing blanks
  // elsewhere stay. A value without quotes gets some, since two names need them, and a class that
  // is there already is not added twice.
  const std::pair<const char*, const char*> cases[] = {
      {"\xEF\xBB\xBF<div id=x class=\"a\">", "<div id=x class=\"new a\">"},
      {"<div class='a b'id=x>", "<div class='new a b'id=x>"},
      {"<div class=\"a new\">", "<div class=\"a new\">"},
      {"<DIV CLASS=a id=x>", "<DIV class=\"new a\" id=x>"},
      {"<div class id=x>", "<div class=\"new\" id=x>"},
      {"<div class=''>", "<div class='new'>"},
      {"<div>", "<div class=\"new\">"},
      {"<div/id=x>", "<div class=\"new\"/id=x>"},
  };
  for (const auto& [html, expected] : cases) {
    const GumboParser parser(html);
    for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
      if (walk.node()->type != GUMBO_NODE_ELEMENT || walk.node()->v.element.tag != GUMBO_TAG_DIV) continue;
      HtmlEdit edit;
      ASSERT_TRUE(MakeAddClassEdit(walk.node(), "new", &edit));
      // The positions count in parser.text(), which lacks the byte order mark that html may start
      // with, so the edits must not be applied to html.
      EXPECT_EQ(ApplyHtmlEdits(parser.text(), {edit}), expected);
      break;
    }
  }
  // An edit is a position, a length and the new text. Positions refer to the original text and
  // need not be sorted: "bc" goes, "e" becomes "E", and position 6, the end, takes an insertion.
  EXPECT_EQ(ApplyHtmlEdits("abcdef", {{4, 1, "E"}, {0, 0, "<"}, {1, 2, ""}, {6, 0, ">"}}), "<adEf>");
}

}  // namespace
}  // namespace shared
