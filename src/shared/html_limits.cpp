#include "shared/html_limits.h"

#include <gumbo.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "shared/html_tokens.h"

namespace shared {
namespace {

// Steps over open elements (a nanosecond each), and elements that the parser makes anew because formatting was left
// open.
constexpr int64_t kMostSteps = 400'000'000, kMostCopies = 500'000, kBytesForCopy = 8;
// What is left once a text is over that.
constexpr int kAttributes = 100;
constexpr size_t kDepth = 150, kFormatting = 8;

template <GumboTag... tags>
constexpr bool Is(GumboTag tag) {
  return ((tag == tags) || ...);
}

bool IsVoid(GumboTag tag) {
  return Is<GUMBO_TAG_AREA, GUMBO_TAG_BASE, GUMBO_TAG_BASEFONT, GUMBO_TAG_BGSOUND, GUMBO_TAG_BR, GUMBO_TAG_COL,
            GUMBO_TAG_EMBED, GUMBO_TAG_FRAME, GUMBO_TAG_HR, GUMBO_TAG_IMAGE, GUMBO_TAG_IMG, GUMBO_TAG_INPUT,
            GUMBO_TAG_KEYGEN, GUMBO_TAG_LINK, GUMBO_TAG_META, GUMBO_TAG_PARAM, GUMBO_TAG_SOURCE, GUMBO_TAG_TRACK,
            GUMBO_TAG_WBR>(tag);
}

bool IsFormatting(GumboTag tag) {
  return Is<GUMBO_TAG_A, GUMBO_TAG_B, GUMBO_TAG_BIG, GUMBO_TAG_CODE, GUMBO_TAG_EM, GUMBO_TAG_FONT, GUMBO_TAG_I,
            GUMBO_TAG_NOBR, GUMBO_TAG_S, GUMBO_TAG_SMALL, GUMBO_TAG_STRIKE, GUMBO_TAG_STRONG, GUMBO_TAG_TT,
            GUMBO_TAG_U>(tag);
}

bool HoldsText(GumboTag tag) {
  return Is<GUMBO_TAG_SCRIPT, GUMBO_TAG_STYLE, GUMBO_TAG_TITLE, GUMBO_TAG_TEXTAREA, GUMBO_TAG_XMP, GUMBO_TAG_IFRAME,
            GUMBO_TAG_NOEMBED, GUMBO_TAG_NOFRAMES, GUMBO_TAG_PLAINTEXT>(tag);
}

// Inside these a style or a comment may begin for us and not for the parser.
bool IsForeign(GumboTag tag) {
  return Is<GUMBO_TAG_SVG, GUMBO_TAG_MATH, GUMBO_TAG_SELECT, GUMBO_TAG_FRAMESET>(tag);
}

// An element of these ends the one before it, unless one that is counted lies between them: they never nest by
// themselves, and mails leave them open by the thousand.
bool EndsItsKind(GumboTag tag) {
  return Is<GUMBO_TAG_P, GUMBO_TAG_LI, GUMBO_TAG_OPTION, GUMBO_TAG_TD, GUMBO_TAG_TH, GUMBO_TAG_TR, GUMBO_TAG_TBODY,
            GUMBO_TAG_THEAD, GUMBO_TAG_TFOOT, GUMBO_TAG_CAPTION, GUMBO_TAG_COLGROUP, GUMBO_TAG_HTML, GUMBO_TAG_HEAD,
            GUMBO_TAG_BODY>(tag);
}

bool IsInline(GumboTag tag) {
  return IsFormatting(tag) || Is<GUMBO_TAG_SPAN, GUMBO_TAG_BR, GUMBO_TAG_IMG, GUMBO_TAG_SUB, GUMBO_TAG_SUP>(tag);
}

// Follows which elements are open. It may take closed ones for open but never the other way round: an element counts as
// closed only when its end comes while it is the innermost.
class MarkupLimiter {
 public:
  explicit MarkupLimiter(std::string_view html)
      : html_(html),
        reader_(html, kAttributes),
        most_copies_(kMostCopies + static_cast<int64_t>(html.size()) / kBytesForCopy) {}

  // With `limited` (the same text at first) never too much, since what would be is blanked there.
  bool IsTooMuch(std::string* limited) {
    limited_ = limited;
    for (HtmlToken tag; reader_.Next(&tag);) {
      if (tag.kind == HtmlToken::kText) continue;
      const GumboTag kind = gumbo_tagn_enum(tag.name.data(), static_cast<unsigned>(tag.name.size()));
      tag.kind == HtmlToken::kStartTag ? Start(tag, kind) : End(tag, kind);
      if (!limited && (steps_ > kMostSteps || copies_ > most_copies_)) return true;
    }
    return false;
  }

 private:
  struct Open {
    GumboTag kind;
    size_t name;  // hash, for elements that the parser has no number for
    bool blanked;
  };

  void Blank(size_t begin, size_t end) { std::fill(limited_->begin() + begin, limited_->begin() + end, ' '); }

  void Start(const HtmlToken& tag, GumboTag kind) {
    if (HoldsText(kind)) return SkipText(tag, kind);
    if (!IsInline(kind)) CountCopies();
    steps_ += depth_ + (tag.attributes > 16 ? int64_t{2} * tag.attributes * tag.attributes : 0);
    bool blanked = false;
    if (kind == GUMBO_TAG_BODY || kind == GUMBO_TAG_HTML) {  // the attributes of all of them are joined
      root_attributes_ += tag.attributes;
      steps_ += int64_t{4} * root_attributes_ * tag.attributes;
      blanked = root_attributes_ > kAttributes;
    }
    foreign_ = foreign_ || IsForeign(kind);
    const bool counts = !IsVoid(kind) && !EndsItsKind(kind);
    blanked = blanked || (counts && depth_ >= kDepth) || (IsFormatting(kind) && formatting_.size() >= kFormatting);
    if (limited_ && blanked) {
      Blank(tag.begin, tag.end);
    } else if (limited_ && tag.excess) {
      Blank(tag.excess, tag.end - 1);
    }
    if (!counts) return;
    open_.push_back({kind, kind == GUMBO_TAG_UNKNOWN ? std::hash<std::string_view>()(tag.name) : 0, blanked});
    if (limited_ && blanked) return;
    ++depth_;
    if (IsFormatting(kind)) AddFormatting(tag, kind);
  }

  // Of equal formatting the parser repeats the last three only.
  void AddFormatting(const HtmlToken& tag, GumboTag kind) {
    const size_t hash = std::hash<std::string_view>()(html_.substr(tag.begin, tag.end - tag.begin));
    const auto equal = [hash](const Formatting& other) { return other.hash == hash; };
    if (std::ranges::count_if(formatting_, equal) >= 3) formatting_.erase(std::ranges::find_if(formatting_, equal));
    formatting_.push_back({kind, hash});
  }

  void End(const HtmlToken& tag, GumboTag kind) {
    const bool innermost = !unsure_ && !open_.empty() && open_.back().kind == kind &&
                           (kind != GUMBO_TAG_UNKNOWN || open_.back().name == std::hash<std::string_view>()(tag.name));
    if (innermost && limited_ && open_.back().blanked) Blank(tag.begin, tag.end);
    const auto formatting = std::ranges::find(formatting_.rbegin(), formatting_.rend(), kind, &Formatting::kind);
    if (formatting != formatting_.rend()) formatting_.erase(std::next(formatting).base());
    if (innermost) {
      if (!limited_ || !open_.back().blanked) --depth_;
      open_.pop_back();
      return;
    }
    steps_ += IsFormatting(kind) ? 8 * depth_ : depth_;
    CountCopies();
  }

  // A block that begins or ends inside formatting may close it, and the parser opens it again for the text to come.
  void CountCopies() {
    if (!open_.empty() && IsFormatting(open_.back().kind)) copies_ += formatting_.size();
  }

  void SkipText(const HtmlToken& tag, GumboTag kind) {
    const size_t begin = reader_.position();
    const std::string_view content = reader_.SkipText(tag.name);
    const bool ambiguous = kind == GUMBO_TAG_SCRIPT ? content.find("<!--") != std::string_view::npos
                                                    : foreign_ && content.find('<') != std::string_view::npos;
    if (!ambiguous) return;
    // The parser may see tags here, or a comment that hides the end tags to come.
    if (limited_) {
      std::replace(limited_->begin() + begin, limited_->begin() + begin + content.size(), '<', ' ');
    } else {
      unsure_ = true;
    }
  }

  struct Formatting {
    GumboTag kind;
    size_t hash;
  };

  const std::string_view html_;
  HtmlTokenReader reader_;
  const int64_t most_copies_;
  std::string* limited_ = nullptr;
  std::vector<Open> open_;
  std::vector<Formatting> formatting_;
  size_t depth_ = 0;  // of open_, without what is blanked
  int64_t steps_ = 0, copies_ = 0, root_attributes_ = 0;
  bool foreign_ = false, unsure_ = false;
};

}  // namespace

std::optional<std::string> LimitMarkup(std::string_view html) {
  if (!MarkupLimiter(html).IsTooMuch(nullptr)) return std::nullopt;
  std::string limited(html);
  MarkupLimiter(html).IsTooMuch(&limited);
  return limited;
}

}  // namespace shared
