/*
 * Turns HTML into text in two ways. StripHtmlTags goes over the tokens once and appends to a
 * string, without a tree; MakePlainText has the text parsed and walks the tree with
 * PlainTextWriter. The writer keeps a stack of TextLines: a cell or quotation opens one, and when
 * the walk leaves it, the finished text goes into the one around it. Enter and Leave have to
 * mirror each other, since what one pushes or counts up the other pops or counts down.
 * ConvertHtmlToUtf8 stands apart from both and brings bytes of a given charset into UTF-8.
 */
#include "shared/html_text.h"

#include <gumbo.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <vector>

#include "platform/base/ascii.h"
#include "shared/charset.h"
#include "shared/html_parser.h"
#include "shared/html_tokens.h"
#include "shared/paragraph_margins.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

// What an element does to the text around or within it. StripHtmlTags acts on each of these;
// PlainTextWriter asks for kLine and kHidden only and treats cells by their tags.
enum class Effect { kNone, kLine, kCell, kText, kHidden };

Effect EffectOf(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_TD:
    case GUMBO_TAG_TH:
      return Effect::kCell;
    case GUMBO_TAG_TEXTAREA:
    case GUMBO_TAG_XMP:
    case GUMBO_TAG_PLAINTEXT:
      return Effect::kText;
    case GUMBO_TAG_TITLE:
    case GUMBO_TAG_STYLE:
    case GUMBO_TAG_SCRIPT:
    case GUMBO_TAG_NOSCRIPT:
    case GUMBO_TAG_IFRAME:
    case GUMBO_TAG_NOEMBED:
    case GUMBO_TAG_NOFRAMES:
      return Effect::kHidden;
    case GUMBO_TAG_ADDRESS:
    case GUMBO_TAG_ARTICLE:
    case GUMBO_TAG_BLOCKQUOTE:
    case GUMBO_TAG_BR:
    case GUMBO_TAG_CENTER:
    case GUMBO_TAG_DD:
    case GUMBO_TAG_DIR:
    case GUMBO_TAG_DIV:
    case GUMBO_TAG_DL:
    case GUMBO_TAG_DT:
    case GUMBO_TAG_FIELDSET:
    case GUMBO_TAG_FOOTER:
    case GUMBO_TAG_FORM:
    case GUMBO_TAG_H1:
    case GUMBO_TAG_H2:
    case GUMBO_TAG_H3:
    case GUMBO_TAG_H4:
    case GUMBO_TAG_H5:
    case GUMBO_TAG_H6:
    case GUMBO_TAG_HEADER:
    case GUMBO_TAG_HR:
    case GUMBO_TAG_LI:
    case GUMBO_TAG_OL:
    case GUMBO_TAG_P:
    case GUMBO_TAG_PRE:
    case GUMBO_TAG_SECTION:
    case GUMBO_TAG_TABLE:
    case GUMBO_TAG_TR:
    case GUMBO_TAG_UL:
      return Effect::kLine;
    default:
      return Effect::kNone;
  }
}

// "&eacute" and what follows it, read by the parser itself: it knows 2,000 names, which of them need no ";", and what
// "&#146;" was meant to be. A mail repeats the same few.
const std::string& ReadReference(std::string_view written) {
  constexpr size_t kMostKept = 500;
  thread_local std::map<std::string, std::string, std::less<>> known;
  if (const auto found = known.find(written); found != known.end()) return found->second;
  // Drops all entries at once, so that many different references can't make the map grow without
  // end. The string returned lives in this map, so a caller has to copy it before the next call.
  if (known.size() >= kMostKept) known.clear();
  std::string& text = known[std::string(written)];
  const std::string source = "<p>|" + std::string(written);  // "|" keeps a blank from being dropped
  const GumboParser parser(source);
  for (HtmlWalk walk(parser.GetRoot()); walk.Next();) {
    const GumboNodeType type = walk.node()->type;
    if (type == GUMBO_NODE_TEXT || type == GUMBO_NODE_WHITESPACE) text += walk.node()->v.text.text;
  }
  // Takes the "|" off again: "&amp;" was parsed as "|&amp;" and came back as "|&", which leaves
  // "&".
  if (!text.empty()) text.erase(0, 1);
  return text;
}

bool IsOfReference(char c) {
  return (c >= '0' && c <= '9') || (platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'z') || c == '#';
}

// In "Tom &amp; Ann" this copies "Tom ", has "&amp;" read and goes on with " Ann". A reference is
// followed for 40 characters at most, which also bounds the keys that ReadReference keeps. A lone
// "&" has a length of 1 and is copied as it is.
void AppendWithReferences(std::string_view piece, std::string* text) {
  constexpr size_t kLongest = 40;
  for (size_t start; (start = piece.find('&')) != std::string_view::npos;) {
    text->append(piece, 0, start);
    size_t end = start + 1;
    const size_t limit = std::min(piece.size(), start + kLongest);
    while (end < limit && IsOfReference(piece[end])) ++end;
    if (end < limit && piece[end] == ';') ++end;
    const std::string_view written = piece.substr(start, end - start);
    written.size() > 1 ? text->append(ReadReference(written)) : text->append(written);
    piece.remove_prefix(end);
  }
  text->append(piece);
}

// A piece with anything but blanks keeps its own blanks. One of blanks alone shrinks to a single
// space, and to nothing at the start of the text or behind another blank.
void AppendText(std::string_view piece, std::string* text) {
  if (!std::ranges::all_of(piece, IsAsciiSpace)) {
    AppendWithReferences(piece, text);
  } else if (!text->empty() && !IsAsciiSpace(text->back())) {
    *text += ' ';  // it may be all that parts two words: <b>a</b> <i>b</i>
  }
}

// A missing attribute looks like an empty one to the callers. The view points into the parsed
// tree, so it lasts no longer than the parser.
std::string_view GetAttribute(const GumboElement& element, const char* name) {
  const GumboAttribute* attribute = gumbo_get_attribute(&element.attributes, name);
  return attribute ? attribute->value : "";
}

// What a reader would type of an address.
std::string_view GetBareAddress(std::string_view url) {
  url = TrimAscii(url);
  for (const std::string_view scheme : {"https://", "http://", "mailto:", "tel:"}) {
    if (url.starts_with(scheme)) url.remove_prefix(scheme.size());
  }
  if (url.ends_with('/')) url.remove_suffix(1);
  return url;
}

// Lines that grow: those of a text, or of one cell of a table.
class TextLines {
 public:
  // Unless the text is kept as written, blanks are only noted in blank_, and only once the line
  // has a character; Put writes a single one before the next character. So "a", two blanks, a line
  // break and "b" give "a b", and blanks at either end of a line vanish.
  void Add(std::string_view piece, bool as_written) {
    constexpr std::string_view kFixedBlank = "\u00A0";
    for (size_t i = 0; i < piece.size(); ++i) {
      if (piece.substr(i).starts_with(kFixedBlank)) {
        Put(' ');
        // The fixed blank has two bytes in UTF-8: this skips one, the loop's own step the other.
        ++i;
      } else if (as_written && piece[i] == '\n') {
        EndLine();
      } else if (as_written || !IsAsciiSpace(piece[i])) {
        Put(piece[i]);
      } else {
        blank_ = open_;
      }
    }
  }
  // Ends even an empty line, so two line breaks in a row leave an empty line between texts.
  // EndBlock acts on an open line only, so nested blocks that end together give one line break.
  void EndLine() {
    if (!mark_.empty()) Begin();  // of an item that has nothing in its first line
    blank_ = open_ = false;
    text_ += '\n';
  }
  void EndBlock() {
    if (open_) EndLine();
  }
  // What comes next stands apart from this.
  void LeaveLine() {
    EndBlock();
    // Only noted here: Begin adds the empty line when more text comes. Thus the end of one
    // paragraph and the start of the next ask for the same single empty line, and none is added
    // after the last.
    apart_ = true;
  }
  // mark_ has room for one mark, so an outer item still without text first gets its mark on a line
  // of its own. The width is taken before the string is moved away.
  void OpenItem(std::string mark) {
    ShowMark();
    items_.push_back(mark.size());
    mark_ = std::move(mark);
  }
  // For a list that stands directly in another list: its lines are set in below the item before
  // it, with no mark of their own. Leave calls CloseItem at the end of such a list to take the
  // width off again.
  void GoOnWithItem(size_t width) { items_.push_back(width); }
  void CloseItem() {
    ShowMark();
    if (!items_.empty()) items_.pop_back();
  }

  size_t size() const { return text_.size(); }
  std::string_view GetFrom(size_t position) const { return std::string_view(text_).substr(position); }
  std::string Take() {
    while (text_.ends_with('\n')) text_.pop_back();
    return std::exchange(text_, {});
  }

 private:
  void Put(char c) {
    Begin();
    if (std::exchange(blank_, false)) text_ += ' ';
    text_ += c;
  }
  // Does its work once for each line, before the first character; open_ tells that it is done.
  void Begin() {
    if (std::exchange(open_, true)) return;
    if (std::exchange(apart_, false) && !text_.empty() && !text_.ends_with("\n\n")) text_ += '\n';
    constexpr size_t kDeepestList = 20;  // else a line would be as long as lists are nested
    size_t indent = 0;
    for (size_t i = 0; i < std::min(items_.size(), kDeepestList); ++i) indent += items_[i];
    // The widths include that of the item's own mark, which takes the last places of the indent.
    // "1. " inside "- " makes 3 + 2 = 5, so 2 blanks and the mark are written; later lines of the
    // item have no mark left and get 5 blanks.
    text_.append(indent - std::min(indent, mark_.size()), ' ').append(std::exchange(mark_, {}));
  }
  void ShowMark() {
    if (!mark_.empty()) Begin();
    EndBlock();
  }

  std::string text_;
  std::vector<size_t> items_;  // of the lists around the line: how wide their marks are
  std::string mark_;           // of an item that has no text yet
  bool open_ = false, blank_ = false, apart_ = false;
};

class PlainTextWriter {
 public:
  std::string Write(const GumboNode* root) {
    for (HtmlWalk walk(root); walk.Next();) {
      const GumboNode& node = *walk.node();
      if (node.type == GUMBO_NODE_TEXT || node.type == GUMBO_NODE_WHITESPACE) {
        texts_.back().Add(node.v.text.text, as_written_ > 0);
      } else if (node.type == GUMBO_NODE_ELEMENT) {
        const Effect effect = EffectOf(node.v.element.tag);
        // Enter still gets the element itself, which is how a style sheet is read though its
        // content is never shown.
        if (effect == Effect::kHidden && walk.entering()) walk.SkipChildren();
        // Comes before Enter and Leave, while the topmost text is still the one the line belongs
        // to: a quotation thus starts on a new line of the text around it. BR is left out because
        // its own EndLine would then add a second line break behind text.
        if (effect == Effect::kLine && node.v.element.tag != GUMBO_TAG_BR) texts_.back().EndBlock();
        walk.entering() ? Enter(node.v.element) : Leave(node.v.element);
      }
    }
    return texts_.back().Take();
  }

 private:
  static constexpr int kDeepest = 20;  // cells and quotations: each writes its text again, and mails nest at will

  struct List {
    bool numbered;
    int next;
    bool is_between;       // the items of another list, as editors write it: it belongs to the one above
    size_t width = 2;      // of the last item's mark
    bool in_item = false;  // the walk is
  };
  // The depth of texts_ and an offset into the topmost one when the link began; AddAddress uses
  // them to look at what was shown for the link.
  struct Link {
    size_t text, begin;
  };

  void Enter(const GumboElement& element) {
    switch (element.tag) {
      case GUMBO_TAG_BR:
        return texts_.back().EndLine();
      case GUMBO_TAG_HR:
        return texts_.back().LeaveLine();
      case GUMBO_TAG_IMG:  // emoji often are pictures
        return texts_.back().Add(GetAttribute(element, "alt"), false);
      case GUMBO_TAG_STYLE:
        return ReadSheet(element);
      case GUMBO_TAG_P:
        if (FindMargins(element).above.value_or(true)) texts_.back().LeaveLine();
        return;
      case GUMBO_TAG_DIV: {  // an answered mail begins with a line, a signature with some room
        const std::string_view style = GetAttribute(element, "style");
        const bool stands_apart = style.contains("border-top:") || ReadBlockMargins(style).above.value_or(false);
        if (stands_apart) texts_.back().LeaveLine();
        return;
      }
      case GUMBO_TAG_PRE:
        ++as_written_;
        return;
      case GUMBO_TAG_OL:
      case GUMBO_TAG_UL: {
        int start = 1;
        const std::string_view written = GetAttribute(element, "start");
        // Where no number can be read, from_chars leaves the value alone, so the list counts from
        // 1.
        std::from_chars(written.data(), written.data() + written.size(), start);
        // The walk is in a list but in none of its items.
        const bool is_between = !lists_.empty() && !lists_.back().in_item;
        if (is_between) texts_.back().GoOnWithItem(lists_.back().width);
        lists_.push_back({element.tag == GUMBO_TAG_OL, start, is_between});
        return;
      }
      case GUMBO_TAG_LI: {
        if (lists_.empty()) return texts_.back().OpenItem("- ");
        List& list = lists_.back();
        std::string mark = list.numbered ? std::to_string(list.next++) + ". " : "- ";
        list.width = mark.size();
        list.in_item = true;
        return texts_.back().OpenItem(std::move(mark));
      }
      case GUMBO_TAG_TR:
        rows_.emplace_back();
        return;
      case GUMBO_TAG_TD:
      case GUMBO_TAG_TH:
        // A 21st nested cell gets no text of its own and writes into that of the 20th as a block.
        // Leave compares the count before lowering it, so just the cells that opened a text here
        // close one there.
        if (++cells_ > kDeepest) return texts_.back().EndBlock();
        texts_.emplace_back();
        return;
      case GUMBO_TAG_A:
        links_.push_back({texts_.size(), texts_.back().size()});
        return;
      case GUMBO_TAG_BLOCKQUOTE:
        // Only quotations are counted. Leave asks IsQuotation about the same element again, so
        // both agree on whether a text was opened.
        if (IsQuotation(element) && ++quotations_ <= kDeepest) texts_.emplace_back();
        return;
      default:
        return;
    }
  }

  void Leave(const GumboElement& element) {
    switch (element.tag) {
      case GUMBO_TAG_P:
        if (FindMargins(element).below.value_or(true)) texts_.back().LeaveLine();
        return;
      case GUMBO_TAG_PRE:
        --as_written_;
        return;
      case GUMBO_TAG_OL:
      case GUMBO_TAG_UL:
        if (lists_.back().is_between) texts_.back().CloseItem();
        return lists_.pop_back();
      case GUMBO_TAG_LI:
        if (!lists_.empty()) lists_.back().in_item = false;
        return texts_.back().CloseItem();
      case GUMBO_TAG_TR:
        AddRow(std::exchange(rows_.back(), {}));
        return rows_.pop_back();
      case GUMBO_TAG_TD:
      case GUMBO_TAG_TH:
        if (cells_-- > kDeepest) return texts_.back().EndBlock();
        if (!rows_.empty()) rows_.back().push_back(texts_.back().Take());
        return texts_.pop_back();
      case GUMBO_TAG_A:
        AddAddress(links_.back(), TrimAscii(GetAttribute(element, "href")));
        return links_.pop_back();
      case GUMBO_TAG_BLOCKQUOTE:
        if (IsQuotation(element) && quotations_-- <= kDeepest) AddQuotation();
        return;
      default:
        return;
    }
  }

  // The walk reads sheets as it meets them: paragraphs that came before this one were judged
  // without it.
  void ReadSheet(const GumboElement& style) {
    if (style.children.length == 0) return;
    const auto* const text = static_cast<const GumboNode*>(style.children.data[0]);
    if (text->type == GUMBO_NODE_TEXT) margins_.ReadSheet(text->v.text.text);
  }
  BlockMargins FindMargins(const GumboElement& paragraph) const {
    return margins_.Find(GetAttribute(paragraph, "class"), GetAttribute(paragraph, "style"));
  }

  // What somebody else wrote. Some programs draw a line beside it in place of the type; without both it is only set in.
  static bool IsQuotation(const GumboElement& element) {
    return platform::EqualsIgnoringCase(GetAttribute(element, "type"), "cite") ||
           platform::ToLowerAscii(GetAttribute(element, "style")).contains("border-left");
  }

  // The finished text is popped first, so that back() is the one around the quotation. The lines
  // "a", "" and "> b" become "> a", ">" and ">> b": neither an empty line nor one quoted already
  // gets a blank behind the new mark.
  void AddQuotation() {
    const std::string text = texts_.back().Take();
    texts_.pop_back();
    std::string quoted;
    for (size_t begin = 0, end = 0; end != text.npos && !text.empty(); begin = end + 1) {
      end = text.find('\n', begin);
      const std::string_view line = std::string_view(text).substr(begin, end - begin);
      quoted.append(begin == 0 ? "" : "\n").append(line.empty() || line.starts_with('>') ? ">" : "> ").append(line);
    }
    texts_.back().Add(quoted, true);
    texts_.back().EndBlock();
  }

  // One of data is a line. What only lies side by side comes one below the other.
  void AddRow(const std::vector<std::string>& cells) {
    const bool is_line = std::ranges::none_of(cells, [](const std::string& cell) { return cell.contains('\n'); });
    std::string line;
    for (const std::string& cell : cells) {
      // Each cell but the first has a separator before it, even if all cells so far were empty, so
      // columns keep their places: "a", "" and "c" give "a", two tabs and "c".
      if (!line.empty() || &cell != &cells.front()) line += is_line ? '\t' : '\n';
      line += cell;
    }
    // A row without cells ends here too. Past this line there is a character that is no blank,
    // which the loop below needs to stop before back() meets an empty string.
    if (std::ranges::all_of(line, IsAsciiSpace)) return;
    while (IsAsciiSpace(line.back())) line.pop_back();
    texts_.back().Add(line, true);
    texts_.back().EndBlock();
  }

  void AddAddress(const Link& link, std::string_view address) {
    constexpr std::string_view kSchemes[] = {"http:", "https:", "ftp:", "mailto:", "tel:"};
    const bool is_known = std::ranges::any_of(kSchemes, [&](auto scheme) { return address.starts_with(scheme); });
    TextLines& text = texts_.back();
    // The offset counts only in the text it was taken from.
    if (!is_known || link.text != texts_.size()) return;
    // Nothing is added when the text shown for the link already holds the address.
    if (text.GetFrom(link.begin).contains(GetBareAddress(address))) return;
    // Only notes a blank, so link text that ends in one doesn't get two.
    text.Add(" ", false);
    text.Add("<" + std::string(address) + ">", true);
  }

  std::vector<TextLines> texts_{1};  // the whole one, and those of the cells and quotations in which the walk is
  std::vector<std::vector<std::string>> rows_;  // with the cells that are done
  std::vector<List> lists_;
  std::vector<Link> links_;
  ParagraphMargins margins_;
  int as_written_ = 0, quotations_ = 0, cells_ = 0;  // around the walk
};

}  // namespace

// The result points into either the input or the converted string, so the caller has to keep both
// while using it. The latter stays untouched when the input is returned.
std::string_view ConvertHtmlToUtf8(std::string_view html, std::string_view charset, std::string* converted) {
  // Escapes and zeros are those of other charsets, whatever the label says.
  const bool is_plain = !html.contains('\0') && !html.contains('\x1B');
  if (is_plain && platform::EqualsIgnoringCase(TrimAscii(charset), "utf-8") && IsUtf8(html)) return html;
  *converted = ConvertCharsetToUtf8(html, charset);
  return *converted;
}

void StripHtmlTags(std::string_view html, std::string* text) {
  text->clear();
  if (html.starts_with("\xEF\xBB\xBF")) html.remove_prefix(3);
  HtmlTokenReader reader(html);
  for (HtmlToken token; reader.Next(&token);) {
    if (token.kind == HtmlToken::kText) {
      AppendText(html.substr(token.begin, token.end - token.begin), text);
      continue;
    }
    const bool starts = token.kind == HtmlToken::kStartTag;
    switch (EffectOf(gumbo_tagn_enum(token.name.data(), static_cast<unsigned>(token.name.size())))) {
      case Effect::kNone:
        break;
      case Effect::kHidden:
        // Without an end tag this passes over all the rest of the text.
        if (starts) reader.SkipText(token.name);
        break;
      case Effect::kText:
        if (starts) AppendText(reader.SkipText(token.name), text);
        break;
      case Effect::kCell:
        // An end tag adds its tab even for an empty cell, which keeps the columns apart; a start
        // tag does so only to part the cell from text right before it. Cells "a" and "b" give "a",
        // tab, "b", tab.
        if (!starts || (!text->empty() && !IsAsciiSpace(text->back()))) *text += '\t';
        break;
      case Effect::kLine:
        // Never doubles a line break, so unlike in MakePlainText several BR in a row leave no
        // empty line.
        if (!text->empty() && text->back() != '\n') *text += '\n';
    }
  }
}

// The parser owns the nodes that the writer reads, so it has to live until Write returns.
std::string MakePlainText(std::string_view html) {
  const GumboParser parser(html);
  return PlainTextWriter().Write(parser.GetRoot());
}

}  // namespace shared
