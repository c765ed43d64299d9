/*
 * Follows which HTML elements a parser would have open after each tag and text, without building a
 * tree, and adds up in `searched_` and `copied_` the work it would have. Start, End and Text must
 * be called in the order of the document. `open_` is the stack of elements, `formatting_` the list
 * of formatting that may have to be opened again. An entry belongs to the element with the same
 * number; once that number is gone from the stack, RepeatFormatting opens it anew. Markers of kind
 * GUMBO_TAG_LAST divide the list at cells, objects and the like.
 */
#include "shared/open_elements.h"

#include <gumbo.h>

#include <algorithm>
#include <array>
#include <initializer_list>

namespace shared {
namespace {

enum Trait {
  kEmpty = 1,        // nothing is open after its start tag
  kFormatting = 2,   // opened again in each block until its end tag comes
  kBlock = 4,        // ends a paragraph, and does not repeat formatting itself
  kSpecial = 8,      // end tags without rules of their own do not reach out of it
  kScope = 16,       // no end tag but its own does
  kList = 32,        // nor one of a list item
  kButton = 64,      // nor one of a paragraph
  kImplied = 128,    // needs no end tag
  kPlace = 256,      // decides what may stand in it
  kTablePart = 512,  // stands nowhere but in a table
  kHeading = 1024,
  kRepeatsNothing = 2048  // what is no block, either
};

// Filled at compile time. Traits from several calls add up: HR is empty, special and repeats
// nothing by the second call, and becomes a block by a later one.
constexpr auto kTraits = [] {
  std::array<uint16_t, GUMBO_TAG_LAST + 1> traits{};
  const auto add = [&traits](int trait, std::initializer_list<GumboTag> tags) {
    for (const GumboTag tag : tags) traits[tag] |= trait;
  };
  add(kEmpty | kSpecial, {GUMBO_TAG_AREA, GUMBO_TAG_BR, GUMBO_TAG_EMBED, GUMBO_TAG_IMAGE, GUMBO_TAG_IMG,
                          GUMBO_TAG_KEYGEN, GUMBO_TAG_WBR, GUMBO_TAG_INPUT, GUMBO_TAG_XMP});
  add(kEmpty | kSpecial | kRepeatsNothing,
      {GUMBO_TAG_BASE, GUMBO_TAG_BASEFONT, GUMBO_TAG_BGSOUND, GUMBO_TAG_LINK, GUMBO_TAG_META, GUMBO_TAG_MENUITEM,
       GUMBO_TAG_PARAM, GUMBO_TAG_SOURCE, GUMBO_TAG_TRACK, GUMBO_TAG_HR, GUMBO_TAG_ISINDEX, GUMBO_TAG_TITLE,
       GUMBO_TAG_STYLE, GUMBO_TAG_SCRIPT, GUMBO_TAG_TEXTAREA, GUMBO_TAG_IFRAME, GUMBO_TAG_NOEMBED, GUMBO_TAG_NOFRAMES});
  add(kFormatting,
      {GUMBO_TAG_A, GUMBO_TAG_B, GUMBO_TAG_BIG, GUMBO_TAG_CODE, GUMBO_TAG_EM, GUMBO_TAG_FONT, GUMBO_TAG_I,
       GUMBO_TAG_NOBR, GUMBO_TAG_S, GUMBO_TAG_SMALL, GUMBO_TAG_STRIKE, GUMBO_TAG_STRONG, GUMBO_TAG_TT, GUMBO_TAG_U});
  add(kBlock | kSpecial,
      {GUMBO_TAG_ADDRESS, GUMBO_TAG_ARTICLE,    GUMBO_TAG_ASIDE,  GUMBO_TAG_BLOCKQUOTE, GUMBO_TAG_CENTER,
       GUMBO_TAG_DETAILS, GUMBO_TAG_DIR,        GUMBO_TAG_DIV,    GUMBO_TAG_DL,         GUMBO_TAG_FIELDSET,
       GUMBO_TAG_FIGURE,  GUMBO_TAG_FIGCAPTION, GUMBO_TAG_FOOTER, GUMBO_TAG_HEADER,     GUMBO_TAG_HGROUP,
       GUMBO_TAG_MENU,    GUMBO_TAG_NAV,        GUMBO_TAG_OL,     GUMBO_TAG_P,          GUMBO_TAG_SECTION,
       GUMBO_TAG_SUMMARY, GUMBO_TAG_UL,         GUMBO_TAG_PRE,    GUMBO_TAG_LISTING,    GUMBO_TAG_FORM,
       GUMBO_TAG_LI,      GUMBO_TAG_DD,         GUMBO_TAG_DT});
  add(kBlock | kSpecial | kHeading,
      {GUMBO_TAG_H1, GUMBO_TAG_H2, GUMBO_TAG_H3, GUMBO_TAG_H4, GUMBO_TAG_H5, GUMBO_TAG_H6});
  add(kBlock, {GUMBO_TAG_MAIN, GUMBO_TAG_HR, GUMBO_TAG_XMP, GUMBO_TAG_ISINDEX, GUMBO_TAG_PLAINTEXT});
  add(kSpecial, {GUMBO_TAG_BUTTON, GUMBO_TAG_NOSCRIPT, GUMBO_TAG_SELECT, GUMBO_TAG_PLAINTEXT});
  add(kSpecial | kScope, {GUMBO_TAG_APPLET, GUMBO_TAG_MARQUEE, GUMBO_TAG_OBJECT});
  add(kSpecial | kScope | kPlace | kRepeatsNothing, {GUMBO_TAG_TABLE, GUMBO_TAG_TEMPLATE});
  add(kSpecial | kScope | kPlace | kTablePart, {GUMBO_TAG_CAPTION, GUMBO_TAG_TD, GUMBO_TAG_TH});
  add(kSpecial | kPlace | kTablePart, {GUMBO_TAG_TBODY, GUMBO_TAG_TFOOT, GUMBO_TAG_THEAD, GUMBO_TAG_TR});
  add(kTablePart, {GUMBO_TAG_COL, GUMBO_TAG_COLGROUP});
  add(kPlace, {GUMBO_TAG_SELECT});
  add(kList, {GUMBO_TAG_OL, GUMBO_TAG_UL});
  add(kButton, {GUMBO_TAG_BUTTON});
  add(kImplied, {GUMBO_TAG_DD, GUMBO_TAG_DT, GUMBO_TAG_LI, GUMBO_TAG_OPTION, GUMBO_TAG_OPTGROUP, GUMBO_TAG_P});
  add(kImplied | kRepeatsNothing, {GUMBO_TAG_RB, GUMBO_TAG_RP, GUMBO_TAG_RT, GUMBO_TAG_RTC});
  return traits;
}();

// One of the given traits is enough. With 0 the answer is false for all kinds, so a Find with
// boundary 0 searches to the outermost element.
bool Has(int kind, int trait) {
  return (kTraits[kind] & trait) != 0;
}

template <int... tags>
constexpr bool Is(int tag) {
  return ((tag == tags) || ...);
}

bool IsCell(int kind) {
  return Is<GUMBO_TAG_TD, GUMBO_TAG_TH, GUMBO_TAG_CAPTION>(kind);
}

bool IsRowGroup(int kind) {
  return Is<GUMBO_TAG_TBODY, GUMBO_TAG_TFOOT, GUMBO_TAG_THEAD>(kind);
}

// Between the cells: text and blocks that stand here are moved before the table.
bool IsBetweenCells(int place) {
  return place == GUMBO_TAG_TABLE || IsRowGroup(place) || place == GUMBO_TAG_TR;
}

// RepeatFormatting stops at the marker these set, so formatting from outside is not repeated
// inside them.
bool HasMarker(int kind) {
  return IsCell(kind) || Is<GUMBO_TAG_APPLET, GUMBO_TAG_MARQUEE, GUMBO_TAG_OBJECT, GUMBO_TAG_TEMPLATE>(kind);
}

// Within a body. A frameset that stands in place of one opens nothing but others, which cost nothing.
bool IsIgnored(int kind) {
  return Is<GUMBO_TAG_HTML, GUMBO_TAG_HEAD, GUMBO_TAG_BODY, GUMBO_TAG_FRAMESET, GUMBO_TAG_FRAME>(kind);
}

}  // namespace

// False: the tag would nest too deep and is not opened. True also for tags that are ignored or
// leave nothing open.
bool OpenElements::Start(const Tag& tag, size_t deepest) {
  const int kind = tag.kind;
  const uint64_t closed = closed_;
  if (GetPlace() == GUMBO_TAG_SELECT && !LeaveSelect(kind, true)) return true;
  if (Has(kind, kTablePart)) return OpenTablePart(tag, deepest);
  if (IsIgnored(kind)) return true;
  if (kind == GUMBO_TAG_FORM) {
    // Set until CloseForm, even if the element itself has been closed with something around it;
    // further forms are ignored as long.
    if (form_) return true;
    if (IsBetweenCells(GetPlace())) {
      form_ = ++last_number_;  // closed at once, but there can be no other
      return true;
    }
  }
  CloseBefore(kind);
  const bool empty = Has(kind, kEmpty);
  // Asked after CloseBefore, because a tag that closed something passes even at the limit. So a
  // refused tag has closed nothing.
  if (!empty && open_.size() >= deepest && closed == closed_) return false;
  // XMP is the one block that repeats formatting first.
  if (!Has(kind, kBlock | kRepeatsNothing) || kind == GUMBO_TAG_XMP) RepeatFormatting();
  if (empty) return true;
  Open(kind);
  // `last_number_` is still that of the element just opened. OpenFormatting relies on this too, so
  // nothing may be opened in between.
  if (kind == GUMBO_TAG_FORM) form_ = last_number_;
  if (Has(kind, kFormatting)) OpenFormatting(tag);
  if (HasMarker(kind)) formatting_.push_back({{GUMBO_TAG_LAST}, 0});
  return true;
}

// Tells whether the end tag closed anything. P, LI, FORM and the headings are blocks too, so their
// branches must come before the general one for blocks, or they would lose their own boundaries.
bool OpenElements::End(int kind) {
  const uint64_t closed = closed_;
  if (GetPlace() == GUMBO_TAG_SELECT && !LeaveSelect(kind, false)) return closed != closed_;
  if (IsIgnored(kind)) return false;
  if (kind == GUMBO_TAG_TABLE || Has(kind, kTablePart)) {
    CloseTablePart(kind);
  } else if (Has(kind, kFormatting)) {
    CloseFormatting(kind);
  } else if (kind == GUMBO_TAG_FORM) {
    CloseForm();
  } else if (kind == GUMBO_TAG_BR) {
    // This end tag acts like a BR start tag: it leaves nothing open but brings formatting back.
    RepeatFormatting();
  } else if (kind == GUMBO_TAG_P) {
    Close(Find(kind, kScope | kButton));
  } else if (kind == GUMBO_TAG_LI) {
    Close(Find(kind, kScope | kList));
  } else if (Has(kind, kHeading)) {
    // The end tag of any heading closes the innermost one, so that of H2 ends an H1, but it does
    // not reach out of a scope element.
    for (size_t i = open_.size(); i-- > 0 && !Has(open_[i].kind, kScope);) {
      if (!Has(open_[i].kind, kHeading)) continue;
      Close(i);
      break;
    }
  } else if (HasMarker(kind)) {
    const Index index = Find(kind, 0);
    // A place element inside keeps it open: an end tag of OBJECT within a cell does not close an
    // object around the table.
    if (index &&
        std::none_of(open_.begin() + *index + 1, open_.end(), [](const Element& e) { return Has(e.kind, kPlace); })) {
      Close(index);
      ForgetFormatting();
    }
  } else if ((Has(kind, kBlock) && !Has(kind, kEmpty)) || kind == GUMBO_TAG_BUTTON) {
    Close(Find(kind, kScope));
  } else {
    CloseOther(kind);
  }
  return closed != closed_;
}

void OpenElements::Text(size_t size, bool is_blank) {
  const int place = GetPlace();
  if (place == GUMBO_TAG_SELECT || (is_blank && IsBetweenCells(place))) return;
  RepeatFormatting();
  // Past this test the last entry is surely open, because RepeatFormatting has just seen to it. So
  // the result of FindNumber can be used unchecked.
  if (formatting_.empty() || formatting_.back().tag.kind == GUMBO_TAG_LAST) return;
  // For each letter the parser looks whether the last one is open, quickly, but from the outermost element on.
  constexpr size_t kInOneStep = 16;
  // A size of 160 with the last formatting element at index 4 counts as 160 * 4 / 16 = 40 steps.
  searched_ += static_cast<int64_t>(size * *FindNumber(formatting_.back().number) / kInOneStep);
}

bool OpenElements::IsFormatting(int kind) {
  return Has(kind, kFormatting);
}

int64_t OpenElements::GetFormattingSize() const {
  int64_t size = 0;
  // Only back to the last marker: the most that one RepeatFormatting can copy.
  for (size_t i = formatting_.size(); i-- > 0 && formatting_[i].tag.kind != GUMBO_TAG_LAST;) {
    size += formatting_[i].tag.size;
  }
  return size;
}

int OpenElements::GetPlace() const {
  const size_t place = GetPlaceAround(open_.size());
  return place == kNoPlace ? GUMBO_TAG_BODY : open_[place].kind;
}

OpenElements::Index OpenElements::Find(int kind, int boundary) {
  for (size_t i = open_.size(); i-- > 0;) {
    ++searched_;
    if (open_[i].kind == kind) return i;
    if (Has(open_[i].kind, boundary)) break;
  }
  return std::nullopt;
}

OpenElements::Index OpenElements::FindNumber(uint32_t number) const {
  for (size_t i = open_.size(); i-- > 0;) {
    if (open_[i].number == number) return i;
  }
  return std::nullopt;
}

OpenElements::Index OpenElements::FindFormatting(int kind) const {
  for (size_t i = formatting_.size(); i-- > 0 && formatting_[i].tag.kind != GUMBO_TAG_LAST;) {
    if (formatting_[i].tag.kind == kind) return i;
  }
  return std::nullopt;
}

OpenElements::Index OpenElements::FindFormattingNumber(uint32_t number) const {
  // Goes on past markers, unlike FindFormatting, because a number belongs to a single element.
  for (size_t i = formatting_.size(); i-- > 0;) {
    if (formatting_[i].number == number) return i;
  }
  return std::nullopt;
}

void OpenElements::Close(Index index) {
  if (!index) return;
  // Everything inside is closed along with it. Entries in `formatting_` stay, which lets
  // RepeatFormatting open them again later.
  open_.resize(*index);
  ++closed_;
}

void OpenElements::Remove(size_t index) {
  open_.erase(open_.begin() + index);
  for (size_t i = index; i < open_.size(); ++i) {
    // Indexes above the gap move down: with element 2 gone, place 5 becomes 4. The removed element
    // must be no place itself, or those inside would go on pointing at its index.
    if (open_[i].place != kNoPlace && open_[i].place > index) --open_[i].place;
  }
  ++closed_;
}

void OpenElements::Open(int kind) {
  const size_t index = open_.size();
  // Each element stores the index of the nearest place element, itself included, so GetPlace needs
  // no search. Numbers only grow and are not reused, so an old entry cannot match a newer element.
  open_.push_back({kind, ++last_number_, Has(kind, kPlace) ? index : GetPlaceAround(index)});
}

// Stops at the first element that needs an end tag. No open element is of kind GUMBO_TAG_LAST, so
// as the exception it spares none.
void OpenElements::CloseImplied(int exception) {
  while (!open_.empty() && Has(open_.back().kind, kImplied) && open_.back().kind != exception) Close(open_.size() - 1);
}

// What a start tag closes.
void OpenElements::CloseBefore(int kind) {
  // A table may stand in a cell but not between cells; there its start tag ends the table around
  // it.
  if (kind == GUMBO_TAG_TABLE) {
    while (IsBetweenCells(GetPlace())) Close(Find(GUMBO_TAG_TABLE, 0));
  }
  if (Is<GUMBO_TAG_LI, GUMBO_TAG_DD, GUMBO_TAG_DT>(kind)) CloseListItem(kind);
  // In an old document a table does not end the paragraph before it.
  if (Has(kind, kBlock) || (kind == GUMBO_TAG_TABLE && !old_document_)) Close(Find(GUMBO_TAG_P, kScope | kButton));
  if (Has(kind, kHeading) && !open_.empty() && Has(open_.back().kind, kHeading)) Close(open_.size() - 1);
  if (Is<GUMBO_TAG_OPTION, GUMBO_TAG_OPTGROUP>(kind) && IsInnermost(GUMBO_TAG_OPTION)) Close(open_.size() - 1);
  if (kind == GUMBO_TAG_BUTTON) Close(Find(kind, kScope));
  // RP and RT may stand in an RTC and leave it open; RB and RTC close it as well.
  if (Is<GUMBO_TAG_RB, GUMBO_TAG_RP, GUMBO_TAG_RT, GUMBO_TAG_RTC>(kind) && Find(GUMBO_TAG_RUBY, kScope)) {
    CloseImplied(Is<GUMBO_TAG_RP, GUMBO_TAG_RT>(kind) ? GUMBO_TAG_RTC : GUMBO_TAG_LAST);
  }
  if (kind == GUMBO_TAG_NOBR) {
    // Done first, so that a NOBR which a block had closed is on the stack again for Find to see.
    RepeatFormatting();
    if (Find(kind, kScope)) CloseFormatting(kind);
  }
  if (kind == GUMBO_TAG_A && FindFormatting(kind)) {
    CloseFormatting(kind);
    // CloseFormatting can leave the entry, for instance when a table stands between. Links do not
    // nest, so the element and its entry go all the same.
    if (const Index rest = FindFormatting(kind)) {
      if (const Index element = FindNumber(formatting_[*rest].number)) Remove(*element);
      formatting_.erase(formatting_.begin() + *rest);
    }
  }
}

void OpenElements::CloseListItem(int kind) {
  constexpr int kSteps = 6;  // each element is compared with a long list
  for (size_t i = open_.size(); i-- > 0;) {
    searched_ += kSteps;
    const int other = open_[i].kind;
    if (other == kind || (kind != GUMBO_TAG_LI && Is<GUMBO_TAG_DD, GUMBO_TAG_DT>(other))) return Close(i);
    // With LI, DIV open, a new LI closes the first one; with LI, UL open, the UL ends the search
    // and the new item nests.
    if (Has(other, kSpecial) && !Is<GUMBO_TAG_ADDRESS, GUMBO_TAG_DIV, GUMBO_TAG_P>(other)) return;
  }
}

// With SPAN, DIV open, the end tag of SPAN closes nothing, because the DIV is special.
void OpenElements::CloseOther(int kind) {
  for (size_t i = open_.size(); i-- > 0;) {
    ++searched_;
    if (open_[i].kind == kind) return Close(i);
    if (Has(open_[i].kind, kSpecial)) return;
  }
}

void OpenElements::CloseForm() {
  const Index form = form_ ? FindNumber(form_) : std::nullopt;
  // Reset in any case, so that the next form can open even if the element is gone or out of reach.
  form_ = 0;
  if (!form || std::any_of(open_.begin() + *form, open_.end(), [](const Element& e) { return Has(e.kind, kScope); })) {
    return;
  }
  // A form needs its end tag, so this stops there at the latest and the index stays valid. Remove
  // then takes out the form alone: with FORM, DIV open, the DIV remains.
  CloseImplied(GUMBO_TAG_LAST);
  Remove(*form);
}

// In the innermost table.
size_t OpenElements::FindTablePart(int kind) const {
  // Jumps from place to place, past all that stands between. The innermost table or template ends
  // the search, but may itself be what is sought.
  for (size_t i = GetPlaceAround(open_.size()); i != kNoPlace; i = GetPlaceAround(i)) {
    if (open_[i].kind == kind) return i;
    if (Is<GUMBO_TAG_TABLE, GUMBO_TAG_TEMPLATE>(open_[i].kind)) break;
  }
  return kNoPlace;
}

void OpenElements::CloseTablePart(int kind) {
  const size_t part = FindTablePart(kind);
  if (part == kNoPlace) return;
  // Asked before closing, which changes the place. The part found is the cell or lies around it,
  // so the formatting of the cell must be forgotten with it.
  const bool was_in_cell = IsCell(GetPlace());
  Close(part);
  if (was_in_cell) ForgetFormatting();
}

bool OpenElements::OpenTablePart(const Tag& tag, size_t deepest) {
  const int kind = tag.kind, place = GetPlace();
  if (Is<GUMBO_TAG_BODY, GUMBO_TAG_TEMPLATE>(place)) return true;  // ignored
  const bool is_cell = Is<GUMBO_TAG_TD, GUMBO_TAG_TH>(kind);
  size_t parent = GetPlaceAround(open_.size());
  // A table holds any part, a row group rows and cells, a row only cells. The walk outward
  // therefore ends at the table at the latest.
  const auto holds = [&](int other) {
    return other == GUMBO_TAG_TABLE || (is_cell && other == GUMBO_TAG_TR) ||
           ((is_cell || kind == GUMBO_TAG_TR) && IsRowGroup(other));
  };
  while (!holds(open_[parent].kind)) parent = GetPlaceAround(parent);
  // For a TD after an open TD the parent is the row. The old cell lies inside it and is closed
  // first, so the new one passes even at the limit.
  const bool closes = parent + 1 < open_.size();
  if (!closes && open_.size() >= deepest) return false;
  if (closes) Close(parent + 1);
  if (IsCell(place)) ForgetFormatting();
  if (!Has(kind, kPlace)) return true;  // columns are closed by whatever comes
  // Levels left out are supplied: a TD directly in a table opens TBODY and TR before itself.
  if ((is_cell || kind == GUMBO_TAG_TR) && open_.back().kind == GUMBO_TAG_TABLE) Open(GUMBO_TAG_TBODY);
  if (is_cell && open_.back().kind != GUMBO_TAG_TR) Open(GUMBO_TAG_TR);
  Open(kind);
  if (IsCell(kind)) formatting_.push_back({{GUMBO_TAG_LAST}, 0});
  return true;
}

// False: the tag has been dealt with.
bool OpenElements::LeaveSelect(int kind, bool starts) {
  const size_t select = GetPlaceAround(open_.size());
  if (Is<GUMBO_TAG_OPTION, GUMBO_TAG_OPTGROUP>(kind)) {
    const bool is_group = kind == GUMBO_TAG_OPTGROUP;
    const bool in_group = open_.size() > 1 && open_[open_.size() - 2].kind == GUMBO_TAG_OPTGROUP;
    // An option closes for any of these start tags and for its own end tag. The end tag of
    // OPTGROUP takes it along only if the group is directly around it.
    if (IsInnermost(GUMBO_TAG_OPTION) && (starts || !is_group || in_group)) Close(open_.size() - 1);
    if (is_group && IsInnermost(GUMBO_TAG_OPTGROUP)) Close(open_.size() - 1);
    if (starts) Open(kind);
    return false;
  }
  // Goes on by the usual rules while the select stays open.
  if (kind == GUMBO_TAG_TEMPLATE) return true;
  const size_t around = GetPlaceAround(select);
  const bool in_table =
      around != kNoPlace && (open_[around].kind == GUMBO_TAG_TABLE || Has(open_[around].kind, kTablePart));
  // A second SELECT start tag acts as the end tag. The input fields close the select and are then
  // handled by the rest of Start.
  bool leaves = kind == GUMBO_TAG_SELECT || (starts && Is<GUMBO_TAG_INPUT, GUMBO_TAG_KEYGEN, GUMBO_TAG_TEXTAREA>(kind));
  if (in_table && (kind == GUMBO_TAG_TABLE || Has(kind, kTablePart)) && Has(kind, kPlace)) {
    // An end tag leaves the select only if the innermost table has such a part open.
    leaves = starts || FindTablePart(kind) != kNoPlace;
  }
  if (leaves) Close(select);
  return leaves && kind != GUMBO_TAG_SELECT;
}

void OpenElements::OpenFormatting(const Tag& tag) {
  int equal = 0;
  size_t first = 0;
  for (size_t i = formatting_.size(); i-- > 0 && formatting_[i].tag.kind != GUMBO_TAG_LAST;) {
    const Tag& other = formatting_[i].tag;
    // Each attribute is compared with each: 3 in the new tag and 4 in the old one count as 12.
    if (other.kind == tag.kind) copied_ += int64_t{tag.attributes} * other.attributes;
    if (other.text_hash != tag.text_hash) continue;
    ++equal;
    first = i;
  }
  // `first` is the oldest equal entry since the marker. Dropping it leaves three with the new one,
  // so the same tag repeated many times does not pile up.
  if (equal >= 3) formatting_.erase(formatting_.begin() + first);
  formatting_.push_back({tag, last_number_});
}

void OpenElements::RepeatFormatting() {
  size_t begin = formatting_.size();
  // Goes back to the last entry still open, or to a marker. All behind it are then opened in their
  // old order.
  while (begin > 0 && formatting_[begin - 1].tag.kind != GUMBO_TAG_LAST && !FindNumber(formatting_[begin - 1].number)) {
    --begin;
  }
  for (; begin < formatting_.size(); ++begin) {
    Open(formatting_[begin].tag.kind);
    // Ties the entry to the new element; with the old number it would be opened again at the next
    // text.
    formatting_[begin].number = last_number_;
    copied_ += formatting_[begin].tag.size;
  }
}

void OpenElements::ForgetFormatting() {
  while (!formatting_.empty()) {
    const bool is_marker = formatting_.back().tag.kind == GUMBO_TAG_LAST;
    formatting_.pop_back();
    if (is_marker) break;
  }
}

void OpenElements::CloseFormatting(int kind) {
  // An element whose entry has been dropped from the list has no formatting to carry on, so it is
  // simply closed.
  if (IsInnermost(kind) && !FindFormattingNumber(open_.back().number)) return Close(open_.size() - 1);
  for (int i = 0; i < 8 && MoveFormatting(kind); ++i) {
  }
}

// The standard's "adoption agency": formatting that ends outside a block goes on inside it. False: that was all.
bool OpenElements::MoveFormatting(int kind) {
  const Index found = FindFormatting(kind);
  if (!found) return false;
  size_t entry = *found;
  const Index element = FindNumber(formatting_[entry].number);
  if (!element) {
    // The element was closed before, so the end tag only stops the repeating.
    formatting_.erase(formatting_.begin() + entry);
    return false;
  }
  // With B, TABLE open, the end tag of B stops at the table: the element and its entry both
  // remain.
  if (!Find(kind, kScope)) return false;
  size_t block = *element;
  while (block < open_.size() && !Has(open_[block].kind, kSpecial)) ++block;
  if (block == open_.size()) {
    Close(element);
    formatting_.erase(formatting_.begin() + entry);
    return false;
  }
  // Where the copy goes in the list. It has to move down whenever an entry before it is erased.
  size_t bookmark = entry + 1;
  bool moved = false;
  int steps = 0;
  // From the block outward to the formatting element. What has no entry in the list leaves the
  // stack, and `block` moves down with it.
  for (size_t node = block; --node > *element;) {
    const Index other = FindFormattingNumber(open_[node].number);
    ++steps;
    if (!other) {
      Remove(node);
      --block;
    } else if (steps > 3) {
      formatting_.erase(formatting_.begin() + *other);
      if (*other < bookmark) --bookmark;
    } else {
      // The parser would put a copy in its place, so the element and its entry get a new number
      // together and stay tied.
      open_[node].number = formatting_[*other].number = ++last_number_;
      copied_ += formatting_[*other].tag.size;
      if (!moved) bookmark = *other + 1;
      moved = true;
    }
  }
  // Looked up again, since erasing entries may have shifted it.
  entry = *FindFormattingNumber(open_[*element].number);
  Formatting copy = formatting_[entry];
  copy.number = ++last_number_;
  copied_ += copy.tag.size;
  formatting_.erase(formatting_.begin() + entry);
  if (entry < bookmark) --bookmark;
  formatting_.insert(formatting_.begin() + bookmark, copy);
  Remove(*element);
  // Remove has moved the block to `block - 1`, so the copy lands right inside it. With B, P open,
  // the end tag of B turns the stack into P, B; the next round finds no block inside the B and
  // closes it, which leaves P.
  open_.insert(open_.begin() + block, {kind, copy.number, GetPlaceAround(block)});
  return true;
}

}  // namespace shared
