#include "shared/html_limits.h"

#include <gumbo.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "shared/html_tokens.h"
#include "shared/text.h"

namespace shared {
namespace {

// Steps over open elements (some nanoseconds each), and elements that the parser makes anew because formatting was left
// open.
constexpr int64_t kMostSteps = 100'000'000, kStepsForAll = 2'000'000, kStepsForByte = 50;
constexpr int64_t kMostCopies = 500'000, kBytesForCopy = 8;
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

// Inside these other rules hold: a style is no text, a cell may hold a cell, and each step takes longer.
bool IsForeign(GumboTag tag) {
  return Is<GUMBO_TAG_SELECT, GUMBO_TAG_FRAMESET, GUMBO_TAG_TEMPLATE>(tag);
}

// Also there: they are empty, or end whatever is foreign.
bool NeverNests(GumboTag tag) {
  return Is<GUMBO_TAG_BR, GUMBO_TAG_HR, GUMBO_TAG_IMG, GUMBO_TAG_EMBED, GUMBO_TAG_META, GUMBO_TAG_P, GUMBO_TAG_LI,
            GUMBO_TAG_BODY, GUMBO_TAG_HEAD>(tag);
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
        most_steps_(std::min(kMostSteps, kStepsForAll + kStepsForByte * static_cast<int64_t>(html.size()))),
        most_copies_(kMostCopies + static_cast<int64_t>(html.size()) / kBytesForCopy) {}

  // False: too much. `cut`: what would be too much is blanked instead.
  bool Read(bool cut) {
    cut_ = cut;
    HtmlToken tag;
    while (reader_.Next(&tag)) {
      if (tag.kind == HtmlToken::kText) continue;
      const GumboTag kind = gumbo_tagn_enum(tag.name.data(), static_cast<unsigned>(tag.name.size()));
      if (tag.attributes > 16) steps_ += int64_t{2} * tag.attributes * tag.attributes;  // also those of end tags
      if (cut && tag.excess) Blank(tag.excess, tag.end - 1);
      tag.kind == HtmlToken::kStartTag ? Start(tag, kind) : End(tag, kind);
      if (!cut && (steps_ > most_steps_ || copies_ > most_copies_)) return false;
    }
    // A tag cut off by the text's end is none, but the parser compares all its attributes before it finds that out.
    if (tag.end == 0 && tag.attributes > kAttributes) Blank(tag.begin, html_.size());
    return true;
  }

  std::optional<std::string> TakeResult() { return std::move(result_); }

 private:
  struct Open {
    GumboTag kind;
    size_t name;  // hash, for elements that the parser has no number for
    bool blanked;
  };
  struct Formatting {
    GumboTag kind;
    size_t hash;
  };

  void Blank(size_t begin, size_t end) {
    if (!result_) result_ = html_;
    std::fill(result_->begin() + begin, result_->begin() + end, ' ');
  }

  void Start(const HtmlToken& tag, GumboTag kind) {
    if (HoldsText(kind)) return SkipText(tag, kind);
    if (!IsInline(kind)) CountCopies();
    CountSteps(1);
    bool blanked = false;
    if (kind == GUMBO_TAG_BODY || kind == GUMBO_TAG_HTML) {  // the attributes of all of them are joined
      root_attributes_ += tag.attributes;
      steps_ += int64_t{4} * root_attributes_ * tag.attributes;
      blanked = root_attributes_ > kAttributes;
    }
    const bool counts = foreign_ > 0 ? !NeverNests(kind) && !ClosesItself(tag) : !IsVoid(kind) && !EndsItsKind(kind);
    blanked = blanked || (counts && depth_ >= kDepth) || (IsFormatting(kind) && formatting_.size() >= kFormatting);
    blanked = blanked && cut_;
    if (blanked) Blank(tag.begin, tag.end);
    if (!counts) return;
    open_.push_back({kind, kind == GUMBO_TAG_UNKNOWN ? std::hash<std::string_view>()(tag.name) : 0, blanked});
    if (blanked) return;
    ++depth_;
    foreign_ += IsForeign(kind);
    if (IsFormatting(kind)) AddFormatting(tag, kind);
  }

  // Only what no reader could take for a part of the last attribute.
  bool ClosesItself(const HtmlToken& tag) const {
    if (!html_.substr(0, tag.end).ends_with("/>")) return false;
    const char before = html_[tag.end - 3];
    return tag.attributes == 0 || before == '"' || before == '\'' || IsAsciiSpace(before);
  }

  // Of equal formatting the parser repeats the last three only.
  void AddFormatting(const HtmlToken& tag, GumboTag kind) {
    const size_t hash = std::hash<std::string_view>()(html_.substr(tag.begin, tag.end - tag.begin));
    const auto equal = [hash](const Formatting& other) { return other.hash == hash; };
    steps_ += 30 * formatting_.size();  // their attributes are compared
    if (std::ranges::count_if(formatting_, equal) >= 3) formatting_.erase(std::ranges::find_if(formatting_, equal));
    formatting_.push_back({kind, hash});
  }

  void End(const HtmlToken& tag, GumboTag kind) {
    const auto formatting = std::ranges::find(formatting_.rbegin(), formatting_.rend(), kind, &Formatting::kind);
    if (formatting != formatting_.rend()) formatting_.erase(std::next(formatting).base());
    if (open_.empty() || open_.back().kind != kind ||
        (kind == GUMBO_TAG_UNKNOWN && open_.back().name != std::hash<std::string_view>()(tag.name))) {
      CountSteps(IsFormatting(kind) ? 8 : 1);
      CountCopies();
      return;
    }
    if (open_.back().blanked) {
      Blank(tag.begin, tag.end);
    } else {
      --depth_;
      foreign_ -= IsForeign(kind);
    }
    open_.pop_back();
  }

  // A tag for which the parser looks through all open elements.
  void CountSteps(int times) { steps_ += times * (foreign_ > 0 ? 20 : 1) * static_cast<int64_t>(depth_); }

  // A block that begins or ends inside formatting may close it, and the parser opens it again for the text to come.
  void CountCopies() {
    if (!open_.empty() && IsFormatting(open_.back().kind)) copies_ += formatting_.size();
  }

  // The parser may see tags where we see text, or a comment that hides the tags to come. It shall not.
  void SkipText(const HtmlToken& tag, GumboTag kind) {
    const size_t begin = reader_.position();
    const std::string_view content = reader_.SkipText(tag.name);
    if (kind == GUMBO_TAG_SCRIPT ? content.find("<!--") == std::string_view::npos : foreign_ == 0) return;
    for (size_t i = content.find('<'); i != std::string_view::npos; i = content.find('<', i + 1)) {
      Blank(begin + i, begin + i + (content.substr(i, 4) == "<!--" ? 4 : 1));
    }
  }

  const std::string_view html_;
  HtmlTokenReader reader_;
  const int64_t most_steps_, most_copies_;
  bool cut_ = false;
  std::optional<std::string> result_;  // with blanks, once there are any
  std::vector<Open> open_;
  std::vector<Formatting> formatting_;
  size_t depth_ = 0;  // of open_, without what is blanked
  int foreign_ = 0;   // of these
  int64_t steps_ = 0, copies_ = 0, root_attributes_ = 0;
};

}  // namespace

std::optional<std::string> LimitMarkup(std::string_view html) {
  if (MarkupLimiter reader(html); reader.Read(false)) return reader.TakeResult();
  MarkupLimiter cutter(html);
  cutter.Read(true);
  return cutter.TakeResult();
}

}  // namespace shared
