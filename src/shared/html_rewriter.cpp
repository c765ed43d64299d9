/*
 * Turns a parse tree back into HTML text, all of it within the constructor, after which the
 * results wait in html_ and styles_. Write goes through the tree with HtmlWalk and asks Judge
 * about an element both on entering and on leaving it; the answer rests on the node and the flags
 * alone, so start and end tags stay paired. Start tags pass through WriteStartTag and WriteValue,
 * texts and comments through WriteText, and style sheets through MakeStyle, whether they are met
 * on the way or gathered from the head by CollectStyles. With kNoActiveContent, attributes,
 * addresses and styles also go through the filters of shared/html_safety.h.
 */
#include "shared/html_rewriter.h"

#include <gumbo.h>

#include "platform/base/ascii.h"
#include "shared/html_parser.h"
#include "shared/html_safety.h"
#include "shared/text.h"

namespace shared {
namespace {

// Elements that get no end tag. Browsers would read a "</br>" as one more line break.
bool IsVoid(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_AREA:
    case GUMBO_TAG_BASE:
    case GUMBO_TAG_BASEFONT:
    case GUMBO_TAG_BGSOUND:
    case GUMBO_TAG_BR:
    case GUMBO_TAG_COL:
    case GUMBO_TAG_EMBED:
    case GUMBO_TAG_FRAME:
    case GUMBO_TAG_HR:
    case GUMBO_TAG_IMG:
    case GUMBO_TAG_INPUT:
    case GUMBO_TAG_KEYGEN:
    case GUMBO_TAG_LINK:
    case GUMBO_TAG_META:
    case GUMBO_TAG_PARAM:
    case GUMBO_TAG_SOURCE:
    case GUMBO_TAG_TRACK:
    case GUMBO_TAG_WBR:
      return true;
    default:
      return false;
  }
}

// Of an element that the parser does not know, as its tag has it; "": it would be read as another one, or not at all.
std::string_view UnknownName(const GumboElement& element) {
  // Empty for an element that the parser added by itself, which has no tag in the text; "<o:p
  // class=x>" gives "o:p".
  std::string_view tag(element.original_tag.data, element.original_tag.length);
  if (!tag.starts_with('<')) return {};
  tag.remove_prefix(1);
  const std::string_view name = tag.substr(0, tag.find_first_of(" \t\n\r\f/>"));
  const bool is_unknown = gumbo_tagn_enum(name.data(), static_cast<unsigned>(name.size())) == GUMBO_TAG_UNKNOWN;
  // IsPlainName refuses an empty name, so it must come before the look at name[0].
  return is_unknown && IsPlainName(name) && ClassifyChar(static_cast<uint8_t>(name[0])) == 1 ? name
                                                                                             : std::string_view();
}

// "": it has none that could be written.
std::string_view TagName(const GumboElement& element) {
  // Start and end tags both take their name from here, so a form opens and closes as a div. An
  // empty name makes Judge keep the content alone.
  switch (element.tag) {
    case GUMBO_TAG_XMP:
    case GUMBO_TAG_PLAINTEXT:
      return "pre";  // their text is no markup here
    case GUMBO_TAG_FORM:
      return "div";  // it sends nothing, and its fields would hide properties of its own from our scripts
    case GUMBO_TAG_MARQUEE:
      return "div";  // thousands that move keep the client itself busy; see CalmStyle
    case GUMBO_TAG_UNKNOWN:
      return UnknownName(element);
    default:
      return gumbo_normalized_tagname(element.tag);
  }
}

// Around rows, where nothing but a form may stand.
bool IsFormInTable(const GumboNode* node) {
  // TagName would make the form a div, and browsers move a div that stands directly in a table out
  // in front of it. Judge therefore leaves out its tags.
  const GumboNode* parent = node->parent;
  if (node->v.element.tag != GUMBO_TAG_FORM || !parent || parent->type != GUMBO_NODE_ELEMENT) return false;
  switch (parent->v.element.tag) {
    case GUMBO_TAG_TABLE:
    case GUMBO_TAG_THEAD:
    case GUMBO_TAG_TBODY:
    case GUMBO_TAG_TFOOT:
    case GUMBO_TAG_TR:
      return true;
    default:
      return false;
  }
}

// A missing attribute and an empty one look the same here; where the difference counts,
// gumbo_get_attribute is asked directly.
std::string_view AttributeValue(const GumboElement& element, const char* name) {
  const GumboAttribute* attribute = gumbo_get_attribute(&element.attributes, name);
  return attribute ? attribute->value : std::string_view();
}

// `special` holds the characters that may not stand as they are.
void AppendEscaped(std::string_view text, const char* special, std::string* html) {
  // Copies up to the next special character, writes its entity and goes on behind it: "a&b"
  // becomes "a&amp;b". `special` may name only the four characters handled below, since whatever
  // is not one of the first three comes out as a quote.
  for (;;) {
    const size_t end = text.find_first_of(special);
    html->append(text, 0, end);
    if (end == std::string_view::npos) return;
    switch (text[end]) {
      case '&':
        *html += "&amp;";
        break;
      case '<':
        *html += "&lt;";
        break;
      case '>':
        *html += "&gt;";
        break;
      default:
        *html += "&quot;";
    }
    text.remove_prefix(end + 1);
  }
}

// A "<" in a style sheet stands in a comment mark of old, or in a text, where it may be written as an escape.
std::string WithoutBrackets(std::string_view css) {
  std::string result;
  for (size_t i = 0; i < css.size(); ++i) {
    if (css[i] != '<') {
      result += css[i];
    } else if (css.substr(i, 4) == "<!--") {
      // With the step of the loop this passes all four characters of the mark.
      i += 3;
    } else {
      // The blank ends the escape. Without it, the "b" of "a<b" would be read as one more hex
      // digit.
      result += "\\3C ";
    }
  }
  return result;
}

// The body stands for the whole document: it is read in the direction and the language of that.
void AppendRootAttributes(const GumboNode* body, std::string* html) {
  const GumboNode* root = body->parent;
  if (!root || root->type != GUMBO_NODE_ELEMENT) return;
  for (const char* name : {"dir", "lang"}) {
    const std::string_view value = AttributeValue(root->v.element, name);
    // The body's own attribute wins, even an empty one; a second of the same name would be ignored
    // by browsers.
    if (value.empty() || gumbo_get_attribute(&body->v.element.attributes, name)) continue;
    html->append(" ").append(name) += "=\"";
    AppendEscaped(value, "&\"", html);
    *html += '"';
  }
}

// Looks at direct children only and gives the first match, or null.
const GumboNode* FindChild(const GumboNode* root, GumboTag tag) {
  const GumboVector& children = root->v.element.children;
  for (unsigned i = 0; i < children.length; ++i) {
    const auto* child = static_cast<const GumboNode*>(children.data[i]);
    if (child->type == GUMBO_NODE_ELEMENT && child->v.element.tag == tag) return child;
  }
  return nullptr;
}

}  // namespace

// The parser is needed only during this call, as the results are copies. Without a tree both stay
// empty.
HTMLRewriter::HTMLRewriter(const GumboParser& parser, int flags, PartFinder find_part)
    : flags_(flags), find_part_(std::move(find_part)) {
  const GumboNode* root = parser.GetRoot();
  if (!root) return;
  // An eighth more than the text leaves room for entities and added end tags: 9,000 bytes for
  // 8,000.
  html_.reserve(parser.text().size() + parser.text().size() / 8);
  if (flags_ & kBodyOnly) {
    if (const GumboNode* head = FindChild(root, GUMBO_TAG_HEAD)) CollectStyles(head);
    // Of the head only the style elements are kept in this mode; without kBodyOnly, styles() stays
    // empty and they are written in place.
    if (const GumboNode* body = FindChild(root, GUMBO_TAG_BODY)) Write(body);
  } else {
    WriteDocumentType(parser.GetDocument());
    Write(root);
  }
}

// kDrop takes an element with all that is in it, kOnlyContent just its tags. Must not depend on
// whether the walk enters or leaves, or tags would lose their partners.
HTMLRewriter::Treatment HTMLRewriter::Judge(const GumboNode* node) const {
  const GumboElement& element = node->v.element;
  const bool safe = flags_ & kNoActiveContent;
  const auto drop_if = [](bool drop) { return drop ? Treatment::kDrop : Treatment::kWrite; };
  switch (element.tag) {
    case GUMBO_TAG_SCRIPT:
    case GUMBO_TAG_EMBED:
    case GUMBO_TAG_PARAM:
    case GUMBO_TAG_LINK:
    case GUMBO_TAG_NOFRAMES:
    case GUMBO_TAG_NOEMBED:
    case GUMBO_TAG_BGSOUND:
      return drop_if(safe);
    case GUMBO_TAG_OBJECT:
    case GUMBO_TAG_APPLET:
    case GUMBO_TAG_NOSCRIPT:
    case GUMBO_TAG_AUDIO:
    case GUMBO_TAG_VIDEO:
      return safe ? Treatment::kOnlyContent : Treatment::kWrite;  // what shows where the rest does not run
    case GUMBO_TAG_IFRAME:
    case GUMBO_TAG_FRAME:
      return drop_if(flags_ & kNoFrames);
    case GUMBO_TAG_BASE:
      // A base without an address, such as one that only names a target, stays.
      return drop_if((flags_ & kNoBase) && gumbo_get_attribute(&element.attributes, "href"));
    case GUMBO_TAG_TEMPLATE:
      return drop_if(safe || (flags_ & kNoTemplates));
    case GUMBO_TAG_META: {
      const std::string_view kind = AttributeValue(element, "http-equiv");
      const bool content_type =
          platform::EqualsIgnoringCase(kind, "content-type") || gumbo_get_attribute(&element.attributes, "charset");
      // A meta that names the character set obeys kNoContentType alone, whatever the other flags
      // say. Of the rest, kNoActiveContent drops those with an http-equiv, such as "refresh", and
      // leaves those with just a name.
      return drop_if(content_type ? flags_ & kNoContentType : safe && !kind.empty());
    }
    default:
      return TagName(element).empty() || IsFormInTable(node) ? Treatment::kOnlyContent : Treatment::kWrite;
  }
}

void HTMLRewriter::Write(const GumboNode* root) {
  for (HtmlWalk walk(root); walk.Next();) {
    const GumboNode* node = walk.node();
    if (node->type != GUMBO_NODE_ELEMENT && node->type != GUMBO_NODE_TEMPLATE) {
      WriteText(node);
      continue;
    }
    const Treatment treatment = Judge(node);
    // Only on entering: the walk would keep a request made on leaving and skip the children of the
    // next element instead.
    if (treatment == Treatment::kDrop && walk.entering()) walk.SkipChildren();
    if (treatment != Treatment::kWrite) continue;
    if (walk.entering()) {
      WriteStartTag(node);
    } else if (!IsVoid(node->v.element.tag)) {
      html_.append("</").append(TagName(node->v.element)) += '>';
    }
  }
}

void HTMLRewriter::WriteDocumentType(const GumboNode* document) {
  const GumboDocument& type = document->v.document;
  // None is made up, since it would take browsers from quirks mode to standards mode.
  if (!type.has_doctype) return;
  html_ += "<!DOCTYPE";
  if (*type.name) html_.append(" ").append(type.name);
  if (*type.public_identifier) html_.append(" PUBLIC \"").append(type.public_identifier) += '"';
  if (*type.system_identifier) html_.append(" \"").append(type.system_identifier) += '"';
  html_ += ">\n";
}

void HTMLRewriter::WriteStartTag(const GumboNode* node) {
  const GumboElement& element = node->v.element;
  html_.append("<").append(TagName(element));
  for (unsigned i = 0; i < element.attributes.length; ++i) {
    const auto* attribute = static_cast<const GumboAttribute*>(element.attributes.data[i]);
    const std::string_view name = attribute->name, value = attribute->value;
    // A name with a quote or a "<" in it could change where the tag ends for a browser, so this
    // check holds without any flag, too.
    if (!IsPlainName(name) || ((flags_ & kNoActiveContent) && !IsSafeAttribute(name, value))) continue;
    // A picture by the name of "body" would be that of its document for our scripts.
    if (element.tag == GUMBO_TAG_IMG && name == "name") continue;
    html_.append(" ").append(name);
    // A name alone means the same as one with an empty value.
    if (!value.empty()) WriteValue(name, value);
  }
  if ((flags_ & kBodyOnly) && element.tag == GUMBO_TAG_BODY) AppendRootAttributes(node, &html_);
  html_ += '>';
  // A reader drops one line feed here.
  if (const std::string_view name = TagName(element); name == "pre" || name == "textarea" || name == "listing") {
    // Written even if the text begins with a line feed: this one is dropped and the text keeps its
    // own. It also serves xmp and plaintext, which TagName turns into pre.
    html_ += '\n';
  }
}

void HTMLRewriter::WriteValue(std::string_view name, std::string_view value) {
  std::string changed;
  if (flags_ & kNoActiveContent) {
    if (name == "style") {
      // `value` becomes a view of `changed`, which therefore lives until the end of the method.
      value = changed = CalmStyle(CompleteStyleAddresses(value, find_part_));
    } else if (HoldsAddress(name)) {
      changed = LinkPart(value, find_part_);
      if (changed.empty() && TrimAscii(value).starts_with("//")) changed.append("https:").append(TrimAscii(value));
      if (!changed.empty()) value = changed;
    }
  }
  html_ += "=\"";
  // Escaped last, so that what find_part gives cannot end the value either.
  AppendEscaped(value, "&\"", &html_);
  html_ += '"';
}

void HTMLRewriter::WriteText(const GumboNode* node) {
  const std::string_view text = node->v.text.text;
  if (node->type == GUMBO_NODE_COMMENT) {
    const bool conditional = platform::EqualsIgnoringCase(text.substr(0, 3), "[if") || text == "[endif]";
    // kNoActiveContent drops all comments, kNoConditionalComments only those that begin with "[if"
    // or are exactly "[endif]".
    if ((flags_ & kNoActiveContent) || (conditional && (flags_ & kNoConditionalComments))) return;
    html_.append("<!--").append(text) += "-->";
    return;
  }
  const GumboNode* parent = node->parent;
  const GumboTag tag = parent && parent->type == GUMBO_NODE_ELEMENT ? parent->v.element.tag : GUMBO_TAG_UNKNOWN;
  if (tag == GUMBO_TAG_STYLE) {
    // Browsers decode no entities within style and script, so escaping as below would change what
    // they mean.
    html_ += MakeStyle(text);
  } else if (tag == GUMBO_TAG_SCRIPT) {
    // Comes up only without kNoActiveContent, as Judge otherwise drops the script with its text.
    html_ += text;
  } else {
    // Never the text as it was written: tags that the parser ignored stand in its midst.
    AppendEscaped(text, "&<>", &html_);
  }
}

std::string HTMLRewriter::MakeStyle(std::string_view written) const {
  std::string css = WithoutBrackets(written);  // first: what it takes out may have stood within an address
  // Without the flag, only the brackets are changed.
  if (!(flags_ & kNoActiveContent)) return css;
  // Judged after the marks are gone: "java<!--script:" has by then become "javascript:" and is
  // found. One such find gives up the whole sheet, not just its rule.
  return IsSafeStyle(css) ? CalmStyle(CompleteStyleAddresses(css, find_part_)) : "";
}

// Each stays an element of its own: what one leaves open must not swallow the next.
void HTMLRewriter::CollectStyles(const GumboNode* head) {
  const GumboVector& children = head->v.element.children;
  for (unsigned i = 0; i < children.length; ++i) {
    const auto* style = static_cast<const GumboNode*>(children.data[i]);
    if (style->type != GUMBO_NODE_ELEMENT || style->v.element.tag != GUMBO_TAG_STYLE) continue;
    std::string css;
    for (unsigned j = 0; j < style->v.element.children.length; ++j) {
      // The parser reads the content of a style element as plain text, so v.text holds for its
      // children.
      css += static_cast<const GumboNode*>(style->v.element.children.data[j])->v.text.text;
    }
    css = MakeStyle(css);
    // Nothing is left of a sheet that was empty or refused, not even its tags.
    if (css.empty()) continue;
    styles_ += "<style";
    // Without its media, a sheet meant for print or for small screens would apply everywhere.
    // Other attributes are left out.
    if (const std::string_view media = AttributeValue(style->v.element, "media"); !media.empty()) {
      styles_ += " media=\"";
      AppendEscaped(media, "&\"", &styles_);
      styles_ += '"';
    }
    styles_.append(">").append(css) += "</style>";
  }
}

}  // namespace shared
