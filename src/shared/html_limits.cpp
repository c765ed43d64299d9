#include "shared/html_limits.h"

#include <gumbo.h>

#include <algorithm>
#include <array>
#include <functional>

#include "shared/html_tokens.h"
#include "shared/open_elements.h"
#include "shared/text.h"

namespace shared {
namespace {

// No program nests so deep, but spans and fonts that are never closed may come to it. The last levels are for links and
// tables, so that it is those others that are given up.
constexpr size_t kDeepest = 1100, kLevelsForLinks = 500;
// Whoever has the parser search through all of them again and again gets fewer.
constexpr size_t kDeepestWhenSearched = 150;
constexpr int64_t kMostSearched = 30'000'000;
constexpr int kAttributes = 100;  // of a tag: each is compared with all before it
// What formatting that was left open may cost, and what is left of it once a text is over that.
constexpr int64_t kMostCopied = 100'000'000, kCopiedForByte = 20;
constexpr int64_t kFormattingSize = 1000, kFormattingSizeWithLink = 12'000;

bool HoldsText(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_SCRIPT:
    case GUMBO_TAG_STYLE:
    case GUMBO_TAG_TITLE:
    case GUMBO_TAG_TEXTAREA:
    case GUMBO_TAG_XMP:
    case GUMBO_TAG_IFRAME:
    case GUMBO_TAG_NOEMBED:
    case GUMBO_TAG_NOFRAMES:
    case GUMBO_TAG_PLAINTEXT:
      return true;
    default:
      return false;
  }
}

bool IsLinkOrTable(GumboTag tag) {
  switch (tag) {
    case GUMBO_TAG_A:
    case GUMBO_TAG_TABLE:
    case GUMBO_TAG_TBODY:
    case GUMBO_TAG_THEAD:
    case GUMBO_TAG_TFOOT:
    case GUMBO_TAG_TR:
    case GUMBO_TAG_TD:
    case GUMBO_TAG_TH:
      return true;
    default:
      return false;
  }
}

bool IsBlank(std::string_view text) {
  return std::ranges::all_of(text, IsAsciiSpace);
}

// The parser judges that by the declaration.
bool IsOldDocument(std::string_view html) {
  HtmlTokenReader reader(html);
  HtmlToken token;
  while (reader.Next(&token) && token.kind == HtmlToken::kText &&
         IsBlank(html.substr(token.begin, token.end - token.begin))) {
  }
  const std::string_view declarations = html.substr(0, token.begin);
  if (!declarations.contains("<!")) return true;
  GumboOptions options = kGumboDefaultOptions;
  options.max_errors = 0;
  GumboOutput* const output = gumbo_parse_with_options(&options, declarations.data(), declarations.size());
  const bool is_old = output->document->v.document.doc_type_quirks_mode == GUMBO_DOCTYPE_QUIRKS;
  gumbo_destroy_output(&options, output);
  return is_old;
}

struct Limits {
  bool cuts_formatting = false;
  size_t deepest = kDeepest;
};

class MarkupLimiter {
 public:
  MarkupLimiter(std::string_view html, const Limits& limits)
      : html_(html), limits_(limits), reader_(html, kAttributes), elements_(IsOldDocument(html)) {}

  // False: the text needs the narrower limits that are there now.
  bool Read(Limits* limits) {
    const int64_t most_copied = kMostCopied + kCopiedForByte * static_cast<int64_t>(html_.size());
    HtmlToken token;
    while (reader_.Next(&token)) {
      if (token.kind == HtmlToken::kText) {
        const std::string_view text = html_.substr(token.begin, token.end - token.begin);
        elements_.Text(text.size(), IsBlank(text));
      } else {
        if (token.excess) Blank(token.excess, token.end - 1);
        const GumboTag kind = gumbo_tagn_enum(token.name.data(), static_cast<unsigned>(token.name.size()));
        token.kind == HtmlToken::kStartTag ? Start(token, kind) : End(token, kind);
      }
      if (elements_.copied() > most_copied) limits->cuts_formatting = true;
      if (elements_.searched() > kMostSearched) limits->deepest = kDeepestWhenSearched;
      if (limits->cuts_formatting != limits_.cuts_formatting || limits->deepest != limits_.deepest) return false;
    }
    // A tag cut off by the text's end is none, but the parser compares all its attributes before it finds that out.
    if (token.end == 0 && token.attributes > kAttributes) Blank(token.begin, html_.size());
    return true;
  }

  std::optional<std::string> TakeResult() { return std::move(result_); }

 private:
  void Blank(size_t begin, size_t end) {
    if (!result_) result_ = html_;
    std::fill(result_->begin() + begin, result_->begin() + end, ' ');
  }

  void Ignore(const HtmlToken& tag) {
    Blank(tag.begin, tag.end);
    elements_.Text(tag.end - tag.begin, true);
  }

  void Start(const HtmlToken& token, GumboTag kind) {
    const bool ignored = elements_.GetPlace() == GUMBO_TAG_SELECT && kind != GUMBO_TAG_TEXTAREA;
    const bool holds_text = kind == GUMBO_TAG_SCRIPT || (HoldsText(kind) && !ignored);
    if (!Open(token, kind)) Ignore(token);
    if (holds_text) SkipText(token, kind);
  }

  // False: the parser shall not see it.
  bool Open(const HtmlToken& token, GumboTag kind) {
    if (templates_ > 0) {  // nobody sees what is in one
      templates_ += kind == GUMBO_TAG_TEMPLATE;
      return false;
    }
    if (kind == GUMBO_TAG_BODY || kind == GUMBO_TAG_HTML) {  // the attributes of all of them are joined
      root_attributes_ += token.attributes;
      return root_attributes_ <= kAttributes;
    }
    const int attributes = std::min(token.attributes, kAttributes);
    const std::string_view text = html_.substr(token.begin, token.end - token.begin);
    // What a tag says is written and read again several times on its way to the page.
    const OpenElements::Tag tag{.kind = kind,
                                .attributes = attributes,
                                .text_hash = std::hash<std::string_view>()(text),
                                .size = 200 + 150 * attributes + 4 * static_cast<int64_t>(text.size())};
    const bool opens = !IsTooMuchFormatting(tag) &&
                       elements_.Start(tag, limits_.deepest + (IsLinkOrTable(kind) ? kLevelsForLinks : 0));
    if (!opens) ++ignored_[kind];
    if (opens && kind == GUMBO_TAG_TEMPLATE) ++templates_;
    return opens;
  }

  bool IsTooMuchFormatting(const OpenElements::Tag& tag) const {
    if (!limits_.cuts_formatting || !OpenElements::IsFormatting(tag.kind)) return false;
    const int64_t most = tag.kind == GUMBO_TAG_A ? kFormattingSizeWithLink : kFormattingSize;
    return elements_.GetFormattingSize() + tag.size > most;
  }

  void End(const HtmlToken& token, GumboTag kind) {
    if (templates_ > 0) {
      templates_ -= kind == GUMBO_TAG_TEMPLATE;
      if (templates_ > 0) return Ignore(token);
    }
    if (ignored_[kind] > 0) {
      --ignored_[kind];
      return Ignore(token);
    }
    if (elements_.End(kind)) ignored_.fill(0);  // they were inside
  }

  void SkipText(const HtmlToken& token, GumboTag kind) {
    const size_t begin = reader_.position();
    const std::string_view content = reader_.SkipText(token.name);
    // The parser may see tags where we see text, or a comment that hides the tags to come. It shall not.
    if (templates_ > 0 || (kind == GUMBO_TAG_SCRIPT && content.contains("<!--"))) Blank(begin, begin + content.size());
  }

  const std::string_view html_;
  const Limits limits_;
  HtmlTokenReader reader_;
  OpenElements elements_;
  std::array<uint32_t, GUMBO_TAG_LAST + 1> ignored_{};  // start tags whose end tags are to come
  int templates_ = 0, root_attributes_ = 0;
  std::optional<std::string> result_;  // with blanks, once there are any
};

}  // namespace

std::optional<std::string> LimitMarkup(std::string_view html) {
  for (Limits limits;;) {
    MarkupLimiter limiter(html, limits);
    if (limiter.Read(&limits)) return limiter.TakeResult();
  }
}

}  // namespace shared
