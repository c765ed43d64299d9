/*
 * Rewrites the input for display in a page, parses the result anew and walks its whole tree, so
 * that the check sees what a parser makes of the output and not what the rewriter meant. Plain
 * text is taken from the raw input apart from that.
 */
#include <gumbo.h>

#include "shared/html_parser.h"
#include "shared/html_rewriter.h"
#include "shared/html_text.h"
#include "shared/utf8.h"
#include "tests/fuzz/support.h"

using test::Expect;

namespace {

// True for an element that neither loads nor runs anything by its tag or attributes, as far as
// this list goes.
bool MayStandInPage(const GumboElement& element) {
  for (const GumboTag tag :
       {GUMBO_TAG_SCRIPT, GUMBO_TAG_IFRAME, GUMBO_TAG_FRAME, GUMBO_TAG_OBJECT, GUMBO_TAG_EMBED, GUMBO_TAG_APPLET,
        GUMBO_TAG_LINK, GUMBO_TAG_NOSCRIPT, GUMBO_TAG_TEMPLATE, GUMBO_TAG_PLAINTEXT, GUMBO_TAG_XMP, GUMBO_TAG_FORM}) {
    if (element.tag == tag) return false;
  }
  for (unsigned i = 0; i < element.attributes.length; ++i) {
    const std::string_view name = static_cast<const GumboAttribute*>(element.attributes.data[i])->name;
    // The prefix covers event handlers such as onclick and onload.
    if (name.empty() || name.starts_with("on") || name == "srcdoc") return false;
  }
  // Elements of SVG and MathML are refused here, whatever their tag.
  return element.tag_namespace == GUMBO_NAMESPACE_HTML;
}

}  // namespace

// Cleans a mail for a page, and reads what came of it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view html(reinterpret_cast<const char*>(data), size);
  shared::HTMLRewriter rewriter(shared::GumboParser(html), shared::HTMLRewriter::kForPage);
  const std::string clean = rewriter.styles() + rewriter.html();
  Expect(shared::IsUtf8(clean));
  const shared::GumboParser again(clean);
  for (shared::HtmlWalk walk(again.GetRoot()); walk.Next();) {
    Expect(walk.node()->type != GUMBO_NODE_COMMENT);
    if (walk.node()->type == GUMBO_NODE_ELEMENT) Expect(MayStandInPage(walk.node()->v.element));
  }
  Expect(shared::IsUtf8(shared::MakePlainText(shared::GumboParser(html).text())));
  return 0;
}
