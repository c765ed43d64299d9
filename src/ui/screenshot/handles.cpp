/*
 * Finds, paints and drags the handles of a rectangle. Everything rests on the numbering of Handle:
 * the remainder by 3 is the column and the quotient the row, from which come both the place of a
 * square and the edges that it moves. HandleDrag keeps the rectangle and the press from the start
 * and works out each result from them, so no errors add up while dragging.
 */
#include "ui/screenshot/handles.h"

#include <algorithm>

namespace ui::screenshot {
namespace {

int GetColumn(Handle handle) {
  return handle % 3;
}

int GetRow(Handle handle) {
  return handle / 3;
}

Rect GetSquare(const Rect& rect, Handle handle, int half_size) {
  // Column 0, 1 or 2 means no, half or full width: on a rectangle from 10 to 110 the squares are
  // centred at 10, 60 and 110.
  const int x = rect.left + rect.width() * GetColumn(handle) / 2, y = rect.top + rect.height() * GetRow(handle) / 2;
  return {x - half_size, y - half_size, x + half_size, y + half_size};
}

}  // namespace

Handle HitTestHandle(const Rect& rect, int half_size, Point point) {
  // Runs backwards, against the painting order, so the square painted on top wins. On a tiny
  // rectangle whose squares overlap that is the bottom right one.
  for (int index = kBottomRight; index >= kTopLeft; --index) {
    const auto handle = static_cast<Handle>(index);
    if (handle != kMiddle && GetSquare(rect, handle, half_size).Contains(point)) return handle;
  }
  return kNoHandle;
}

platform::Cursor GetHandleCursor(Handle handle) {
  using enum platform::Cursor;
  // In the order of Handle, with the middle as the fifth. kNoHandle is -1 and must not be used as
  // an index.
  constexpr platform::Cursor kCursors[] = {kSizeNWSE, kSizeNS,   kSizeNESW, kSizeWE,  kSizeAll,
                                           kSizeWE,   kSizeNESW, kSizeNS,   kSizeNWSE};
  return handle == kNoHandle ? kArrow : kCursors[handle];
}

void PaintHandles(platform::Canvas* canvas, const Rect& rect, int half_size, uint32_t color) {
  for (int index = kTopLeft; index <= kBottomRight; ++index) {
    if (index != kMiddle) canvas->FillRect(GetSquare(rect, static_cast<Handle>(index), half_size), color);
  }
}

HandleDrag::HandleDrag(const Rect& rect, const Rect& bounds, Handle handle, Point press)
    : start_(rect), bounds_(bounds), handle_(handle), press_(press) {}

Rect HandleDrag::MoveTo(Point point) const {
  if (handle_ == kMiddle || handle_ == kNoHandle) {
    return MoveInside(platform::Offset(start_, point.x - press_.x, point.y - press_.y), bounds_);
  }
  point = ClampPoint(point, bounds_);
  // The two corners move separately: a corner handle changes x and y, one in the middle of an edge
  // just one of them. If the right edge of a span from 10 to 50 is dragged to 5, the ends are 10
  // and 5, and SpanRect orders them to 5 and 10.
  Point from = {start_.left, start_.top}, to = {start_.right, start_.bottom};
  if (GetColumn(handle_) != 1) (GetColumn(handle_) == 0 ? from : to).x = point.x;
  if (GetRow(handle_) != 1) (GetRow(handle_) == 0 ? from : to).y = point.y;
  return SpanRect(from, to);
}

Point ClampPoint(Point point, const Rect& bounds) {
  return {std::clamp(point.x, bounds.left, bounds.right), std::clamp(point.y, bounds.top, bounds.bottom)};
}

Rect SpanRect(Point a, Point b) {
  return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

Rect MoveInside(const Rect& rect, const Rect& bounds) {
  // The size is cut first, since clamp needs a lower limit that is not above the upper one. Within
  // 0 to 100, a span from 80 to 120 keeps its width of 40 and moves to 60.
  const int width = std::min(rect.width(), bounds.width()), height = std::min(rect.height(), bounds.height());
  const int left = std::clamp(rect.left, bounds.left, bounds.right - width);
  const int top = std::clamp(rect.top, bounds.top, bounds.bottom - height);
  return {left, top, left + width, top + height};
}

}  // namespace ui::screenshot
