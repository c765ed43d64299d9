#pragma once

#include "platform/window/window.h"
#include "ui/framework/geometry.h"

// The eight squares by which the selection and the text box are sized. They are numbered row by row; the middle has no
// square and stands for moving.
namespace ui::screenshot {

enum Handle : int {
  kNoHandle = -1,
  kTopLeft,
  kTop,
  kTopRight,
  kLeft,
  kMiddle,
  kRight,
  kBottomLeft,
  kBottom,
  kBottomRight
};

Handle HitTestHandle(const Rect& rect, int half_size, Point point);  // never kMiddle
platform::Cursor GetHandleCursor(Handle handle);
void PaintHandles(platform::Canvas* canvas, const Rect& rect, int half_size, uint32_t color);

// A rectangle that follows the pointer by one of its handles and stays within bounds. Dragged across its opposite edge
// it turns over.
class HandleDrag {
 public:
  HandleDrag(const Rect& rect, const Rect& bounds, Handle handle, Point press);
  Rect MoveTo(Point point) const;

 private:
  Rect start_, bounds_;
  Handle handle_;
  Point press_;
};

Point ClampPoint(Point point, const Rect& bounds);  // its edges count as inside
Rect SpanRect(Point a, Point b);
Rect MoveInside(const Rect& rect, const Rect& bounds);  // cut where it is too large

}  // namespace ui::screenshot
