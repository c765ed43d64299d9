/*
 * Places the children of a box and estimates the room they need: on top of each other, in a
 * column, in a row or in tiles. Rows and columns share one procedure, with Direction exchanging
 * the axes. Needs measures the children first, and what the definite ones leave over is divided
 * among those that stretch. Estimates only measure, while arranging calls SetPos, after which the
 * owner may be gone, so each arrangement checks a weak flag before it goes on. kStretch is a mark
 * and not a length, so it has to be replaced before a position is computed.
 */
#include "ui/framework/layout.h"

#include <algorithm>

#include "ui/framework/box.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

// Where something of this length begins between two edges.
int Align(PlaceHolder::Alignment alignment, int begin, int end, int length) {
  if (alignment == PlaceHolder::kAlignBegin) return begin;
  // Centred, a length of 40 between 10 and 110 begins at 40. Something longer than the space
  // sticks out on both sides: 40 between 0 and 20 begins at -10.
  return alignment == PlaceHolder::kAlignEnd ? end - length : begin + (end - begin - length) / 2;
}

// Hidden and floating children take neither room nor a gap in a row or column.
bool IsStacked(const Control* child) {
  return child->IsVisible() && !child->IsFloat();
}

// Rows and columns follow the same rules: `main` is the direction in which the children are stacked.
struct Direction {
  bool vertical;

  int Main(Size size) const { return vertical ? size.height : size.width; }
  int Cross(Size size) const { return vertical ? size.width : size.height; }
  // The inverse of Main and Cross: in a column, a main length of 30 and a cross length of 100 give
  // a size 100 wide and 30 high.
  Size ToSize(int main, int cross) const { return vertical ? Size{cross, main} : Size{main, cross}; }
  int MainBegin(const Rect& rect) const { return vertical ? rect.top : rect.left; }
  int MainEnd(const Rect& rect) const { return vertical ? rect.bottom : rect.right; }
  int CrossBegin(const Rect& rect) const { return vertical ? rect.left : rect.top; }
  int CrossEnd(const Rect& rect) const { return vertical ? rect.right : rect.bottom; }
  Rect ToRect(int main, int main_length, int cross, int cross_length) const {
    return vertical ? Rect{cross, main, cross + cross_length, main + main_length}
                    : Rect{main, cross, main + main_length, cross + cross_length};
  }
  int FixedMain(const Control* child) const {
    return vertical ? child->GetFixedHeight(true) : child->GetFixedWidth(true);
  }
  int ClampMain(const Control* child, int length) const {
    return vertical ? child->ClampHeight(length) : child->ClampWidth(length);
  }
  int ClampCross(const Control* child, int length) const {
    return vertical ? child->ClampWidth(length) : child->ClampHeight(length);
  }
  PlaceHolder::Alignment CrossAlignment(const Control* child) const {
    return vertical ? child->GetHorAlignment() : child->GetVerAlignment();
  }
};

// What the stacked children need. Those that stretch are asked last, when it is known how much is left for them.
struct Needs {
  // Has a place for each item, also for those that are skipped, so one index serves both lists.
  std::vector<Size> sizes;
  // In `fixed` are all margins and gaps and the lengths of the children that do not stretch;
  // `stretched` is the number of those that do.
  int fixed = 0, stretched = 0, count = 0;

  // With a space of 300, a gap of 10, lengths of 50 and 70, one child that stretches and no
  // margins, fixed is 140 and the share is 160.
  Needs(Direction direction, int gap, const std::vector<Control*>& items, Size space) : sizes(items.size()) {
    std::vector<size_t> last;
    for (size_t i = 0; i < items.size(); ++i) {
      if (!IsStacked(items[i])) continue;
      const Rect margin = items[i]->GetMargin();
      fixed += direction.MainBegin(margin) + direction.MainEnd(margin) + (count++ > 0 ? gap : 0);
      if (direction.FixedMain(items[i]) != PlaceHolder::kStretch) sizes[i] = items[i]->EstimateSize(space);
      // A child can turn out to stretch only when it is measured, such as a box in which all
      // children do.
      if (direction.FixedMain(items[i]) == PlaceHolder::kStretch || direction.Main(sizes[i]) == PlaceHolder::kStretch) {
        last.push_back(i);
      } else {
        // Clamped here as in ArrangeStack, or the shares would be computed from lengths that are
        // not used.
        fixed += direction.ClampMain(items[i], direction.Main(sizes[i]));
      }
    }
    stretched = static_cast<int>(last.size());
    for (const size_t i : last) {
      const Rect margin = items[i]->GetMargin();
      // The margins are already counted in fixed, so they are added again to what the child is
      // offered. In a row the child is thus measured for its real width, which decides the height
      // of a text that wraps.
      const int share = GetShare(direction.Main(space)) + direction.MainBegin(margin) + direction.MainEnd(margin);
      const Size size = items[i]->EstimateSize(direction.vertical ? space : Size{share, space.height});
      // The mark stays in the main direction, so that the callers still recognise the child as one
      // that stretches.
      sizes[i] = direction.ToSize(PlaceHolder::kStretch, direction.Cross(size));
    }
  }

  // Zero when nothing stretches or when the definite children already fill the space.
  int GetShare(int space) const { return stretched > 0 ? std::max((space - fixed) / stretched, 0) : 0; }
};

// Returns the length used in the main direction, with the outer margins of the children, and the
// full cross space. The result is empty when the owner was destroyed on the way.
Size ArrangeStack(Direction direction, Box* owner, int gap, const std::vector<Control*>& items, const Rect& rect) {
  const WeakFlag alive = owner->GetWeakFlag();
  const Size space{rect.width(), rect.height()};
  Needs needs(direction, gap, items, space);
  const int share = needs.GetShare(direction.Main(space));
  // Three children that stretch over 100 pixels get a share of 33 with 1 left over, so they become
  // 34, 33 and 33. When the space is too small, the rest is negative and no one gets an extra
  // pixel. What a clamped child gives up is not handed to the others.
  int rest = direction.Main(space) - needs.fixed - share * needs.stretched;  // the first ones take a pixel each
  const int start = direction.MainBegin(rect);
  int at = start, placed = 0;
  for (size_t i = 0; i < items.size(); ++i) {
    Control* child = items[i];
    if (!child->IsVisible()) continue;
    if (child->IsFloat()) {
      // A float gets the whole rectangle and does not move the position of the next child.
      Layout::PlaceFloat(child, rect);
      if (alive.expired()) return {};
      continue;
    }
    const Rect margin = child->GetMargin();
    const int begin = direction.CrossBegin(rect) + direction.CrossBegin(margin);
    const int end = direction.CrossEnd(rect) - direction.CrossEnd(margin);
    // The same count of gaps as in Needs: one before each child but the first.
    at += direction.MainBegin(margin) + (placed++ > 0 ? gap : 0);
    // What is left can be narrower than what the child was asked for.
    const int left = direction.MainEnd(rect) - at;
    // Needed only for rows, as in a column the children do not use up each other's width. A text
    // that wraps can become higher here.
    if (!direction.vertical && needs.sizes[i].width > left) {
      needs.sizes[i] = child->EstimateSize({left, space.height});
    }
    int length = direction.Main(needs.sizes[i]), cross = direction.Cross(needs.sizes[i]);
    if (length == PlaceHolder::kStretch) length = share + (rest-- > 0);
    length = direction.ClampMain(child, length);
    // Stretching across means the room between the margins, never less than 0; the child's own
    // limits still come afterwards.
    cross = direction.ClampCross(child, cross == PlaceHolder::kStretch ? std::max(end - begin, 0) : cross);
    child->SetPos(direction.ToRect(at, length, Align(direction.CrossAlignment(child), begin, end, cross), cross));
    if (alive.expired()) return {};
    at += length + direction.MainEnd(margin);
  }
  return direction.ToSize(at - start, direction.Cross(space));
}

// The largest of several children; when all of them stretch, their box does, too.
class Largest {
 public:
  void Add(int length, int margins) {
    any_ = true;
    definite_ |= length != PlaceHolder::kStretch;
    // The mark for stretching counts as length 0, so such a child contributes only its margins.
    largest_ = std::max(largest_, std::max(length, 0) + margins);
  }
  // With lengths of 40 and kStretch, margins of 5 and 10 and a padding of 8, the result is 45 + 8
  // = 53. Without children it is the padding alone.
  int Get(int padding) const { return any_ && !definite_ ? PlaceHolder::kStretch : largest_ + padding; }

 private:
  int largest_ = 0;
  bool any_ = false, definite_ = false;
};

Size EstimateStack(Direction direction, const Rect& padding, int gap, const std::vector<Control*>& items,
                   Size available) {
  const Needs needs(direction, gap, items, available);
  int length = needs.fixed + direction.MainBegin(padding) + direction.MainEnd(padding);
  Largest cross;
  for (size_t i = 0; i < items.size(); ++i) {
    if (!IsStacked(items[i])) continue;
    const Rect margin = items[i]->GetMargin();
    // A child that stretches counts with its least length, so in the main direction the box always
    // asks for a definite length.
    if (direction.Main(needs.sizes[i]) == PlaceHolder::kStretch)
      length += std::max(direction.ClampMain(items[i], 0), 0);
    cross.Add(direction.ClampCross(items[i], direction.Cross(needs.sizes[i])),
              direction.CrossBegin(margin) + direction.CrossEnd(margin));
  }
  return direction.ToSize(length, cross.Get(direction.CrossBegin(padding) + direction.CrossEnd(padding)));
}

}  // namespace

// False means the name is not known here, so that the caller can treat it otherwise.
bool Layout::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "padding") {
    const Rect padding = ReadRect(value);
    SetPadding(padding.left, padding.top, padding.right, padding.bottom);
    return true;
  }
  if (name == "childmargin") {
    SetChildMargin(ReadPixels(value));
    return true;
  }
  return false;
}

void Layout::PlaceFloat(Control* child, const Rect& rect) {
  if (!child->IsVisible()) return;
  const Rect inner = Deflate(rect, child->GetMargin());
  // The room can be negative when the margins exceed the rectangle; a child that stretches then
  // gets 0.
  const Size available{std::max(inner.width(), 0), std::max(inner.height(), 0)};
  Size size = child->EstimateSize({inner.width(), inner.height()});
  // "Auto" with the greatest width "stretch": as wide as the content, up to what there is.
  const bool limited =
      child->GetFixedWidth(true) == PlaceHolder::kAuto && child->GetMaxWidth() == PlaceHolder::kStretch;
  // A limited child with 500 of content in 300 gets 300, while an ordinary one with automatic
  // width may stick out.
  if (size.width == PlaceHolder::kStretch || (limited && size.width > available.width)) size.width = available.width;
  if (size.height == PlaceHolder::kStretch) size.height = available.height;
  // The child's own limits come last and so beat both stretching and the available room.
  size = {child->ClampWidth(size.width), child->ClampHeight(size.height)};
  const int x = Align(child->GetHorAlignment(), inner.left, inner.right, size.width);
  const int y = Align(child->GetVerAlignment(), inner.top, inner.bottom, size.height);
  child->SetPos({x, y, x + size.width, y + size.height});
}

// Without an order of its own, the layout treats all children as floats, one over the other in the
// same rectangle.
Size Layout::ArrangeChild(const std::vector<Control*>& items, const Rect& rect) {
  const WeakFlag alive = owner_->GetWeakFlag();
  for (Control* child : items) {
    PlaceFloat(child, rect);
    if (alive.expired()) break;
  }
  return {};
}

// Takes the largest child in each direction instead of a sum, since they share one place. Floats
// count here, unlike in rows, columns and tiles.
Size Layout::EstimateSizeByChild(const std::vector<Control*>& items, Size available) {
  const Rect padding = GetPadding();
  Largest width, height;
  for (Control* child : items) {
    if (!child->IsVisible()) continue;
    const Rect margin = child->GetMargin();
    const Size size = child->EstimateSize(available);
    width.Add(child->ClampWidth(size.width), margin.left + margin.right);
    height.Add(child->ClampHeight(size.height), margin.top + margin.bottom);
  }
  return {width.Get(padding.left + padding.right), height.Get(padding.top + padding.bottom)};
}

// Scaled on each call and stored as set, so a new scale of the window needs no update here.
// Without a window the plain value is returned.
Rect Layout::GetPadding() const {
  const Window* window = owner_->GetWindow();
  return window && !owner_->IsNoScale() ? window->ScaleRect(padding_) : padding_;
}

void Layout::SetPadding(int left, int top, int right, int bottom) {
  padding_ = {left, top, right, bottom};
  owner_->Arrange();
}

int Layout::GetChildMargin() const {
  const Window* window = owner_->GetWindow();
  return window && !owner_->IsNoScale() ? window->ScaleInt(child_margin_) : child_margin_;
}

void Layout::SetChildMargin(int margin) {
  child_margin_ = margin;
  owner_->Arrange();
}

Size VLayout::ArrangeChild(const std::vector<Control*>& items, const Rect& rect) {
  return ArrangeStack({true}, owner_, GetChildMargin(), items, rect);
}

Size VLayout::EstimateSizeByChild(const std::vector<Control*>& items, Size available) {
  return EstimateStack({true}, GetPadding(), GetChildMargin(), items, available);
}

Size HLayout::ArrangeChild(const std::vector<Control*>& items, const Rect& rect) {
  return ArrangeStack({false}, owner_, GetChildMargin(), items, rect);
}

Size HLayout::EstimateSizeByChild(const std::vector<Control*>& items, Size available) {
  return EstimateStack({false}, GetPadding(), GetChildMargin(), items, available);
}

bool TileLayout::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "itemsize") {
    SetItemSize(ReadSize(value));
  } else if (name == "columns") {
    SetColumns(ReadInt(value));
  } else {
    return Layout::SetAttribute(name, value);
  }
  return true;
}

void TileLayout::SetItemSize(Size size) {
  if (std::exchange(item_size_, size) != size) owner_->Arrange();
}

void TileLayout::SetColumns(int columns) {
  // GetRowsHeight and ArrangeChild divide by the number of columns, so it must stay above 0.
  if (columns <= 0) return;
  columns_ = columns;
  owner_->Arrange();
}

Size TileLayout::GetItemSize() const {
  const Window* window = owner_->GetWindow();
  return window && !owner_->IsNoScale() ? window->ScaleSize(item_size_) : item_size_;
}

// A width of item tells how many fit; only without one does the set number of columns count. One
// gap is added because n items have n - 1 gaps: for 320 with items of 100 and a gap of 10, 330 /
// 110 gives 3.
int TileLayout::GetColumns(int width) const {
  const int item = GetItemSize().width, gap = GetChildMargin();
  return item > 0 ? std::max((width + gap) / (item + gap), 1) : columns_;
}

int TileLayout::GetRowsHeight(int items, int columns) const {
  // Rounds up: 7 items in 3 columns make 9 / 3 = 3 rows, and no items make none.
  const int rows = (items + columns - 1) / columns;
  return rows * GetItemSize().height + std::max(rows - 1, 0) * GetChildMargin();
}

Size TileLayout::ArrangeChild(const std::vector<Control*>& items, const Rect& rect) {
  const WeakFlag alive = owner_->GetWeakFlag();
  const Size item = GetItemSize();
  const int columns = GetColumns(rect.width()), gap = GetChildMargin();
  int count = 0;
  for (Control* child : items) {
    if (!child->IsVisible()) continue;
    if (child->IsFloat()) {
      PlaceFloat(child, rect);
    } else {
      // With 3 columns, the child with count 4 goes to column 1 of row 1, both counted from 0.
      // Floats do not advance the count and so leave no empty tile.
      const int x = rect.left + count % columns * (item.width + gap);
      const int y = rect.top + count / columns * (item.height + gap);
      child->SetPos({x, y, x + item.width, y + item.height});
      ++count;
    }
    if (alive.expired()) return {};
  }
  // The height can exceed the rectangle, as the rows follow from the number of children.
  return {rect.width(), GetRowsHeight(count, columns)};
}

Size TileLayout::EstimateSizeByChild(const std::vector<Control*>& items, Size available) {
  const Rect padding = GetPadding();
  const int count = std::ranges::count_if(items, IsStacked);
  // Only columns that are filled count for the width: 2 items of 100 with a gap of 10 need 210,
  // even where 3 would fit.
  const int columns = GetColumns(available.width), used = std::min(count, columns);
  const int width = used * GetItemSize().width + std::max(used - 1, 0) * GetChildMargin();
  return {width + padding.left + padding.right, GetRowsHeight(count, columns) + padding.top + padding.bottom};
}

}  // namespace ui
