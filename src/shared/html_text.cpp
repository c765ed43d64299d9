#include "shared/html_text.h"

#include <gumbo.h>

#include "shared/html_parser.h"
#include "shared/text.h"

namespace shared {
namespace {

bool IsHidden(GumboTag tag) {
  return tag == GUMBO_TAG_HEAD || tag == GUMBO_TAG_TITLE || tag == GUMBO_TAG_STYLE || tag == GUMBO_TAG_SCRIPT ||
         tag == GUMBO_TAG_NOSCRIPT;
}

bool EndsLine(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_TR:
    case GUMBO_TAG_H1:
    case GUMBO_TAG_H2:
    case GUMBO_TAG_H3:
    case GUMBO_TAG_H4:
    case GUMBO_TAG_H5:
    case GUMBO_TAG_H6:
    case GUMBO_TAG_P:
    case GUMBO_TAG_HR:
    case GUMBO_TAG_PRE:
    case GUMBO_TAG_BLOCKQUOTE:
    case GUMBO_TAG_OL:
    case GUMBO_TAG_UL:
    case GUMBO_TAG_LI:
    case GUMBO_TAG_DL:
    case GUMBO_TAG_DT:
    case GUMBO_TAG_DIV:
    case GUMBO_TAG_BR:
    case GUMBO_TAG_TABLE:
    case GUMBO_TAG_FORM:
    case GUMBO_TAG_FIELDSET:
    case GUMBO_TAG_DIR:
    case GUMBO_TAG_CENTER:
      return true;
    default:
      return false;
  }
}

}  // namespace

void StripHtmlTags(std::string_view html, std::string* text) {
  WalkHtmlText(GumboParser(html), text);
}

void WalkHtmlText(const GumboParser& parser, std::string* text) {
  text->clear();
  bool line_ended = false;
  for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
    const GumboNode* node = walk.node();
    if (node->type == GUMBO_NODE_TEXT) {
      *text += node->v.text.text;
      line_ended = false;
    } else if (node->type == GUMBO_NODE_WHITESPACE) {
      // It may be all that parts two words: <b>a</b> <i>b</i>.
      if (!text->empty() && !IsAsciiSpace(text->back())) *text += ' ';
    } else if (node->type != GUMBO_NODE_ELEMENT) {
      continue;
    } else if (walk.entering()) {
      if (IsHidden(node->v.element.tag)) walk.SkipChildren();
    } else if (node->v.element.tag == GUMBO_TAG_TD) {
      *text += '\t';
    } else if (EndsLine(node->v.element.tag) && !line_ended) {
      *text += '\n';
      line_ended = true;
    }
  }
}

}  // namespace shared
