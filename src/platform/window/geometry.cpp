/*
 * Arithmetic on rectangles whose right and bottom edges lie outside, with every empty result of
 * Intersect and Unite given as the same Rect().
 */
#include "platform/window/geometry.h"
#include "platform/window/placement.h"

namespace platform {

Rect Intersect(const Rect& a, const Rect& b) {
  const Rect both = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                     std::min(a.bottom, b.bottom)};
  return both.empty() ? Rect() : both;
}

Rect Unite(const Rect& a, const Rect& b) {
  if (a.empty()) return b.empty() ? Rect() : b;
  if (b.empty()) return a;
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

Rect MoveInto(const Rect& area, const Rect& rect) {
  // Shrinks first, so that the upper bounds of the clamps don't fall below the lower ones. In an
  // area of {0, 0, 100, 100}, {90, -5, 130, 15} becomes {60, 0, 100, 20}.
  const int width = std::min(rect.width(), area.width()), height = std::min(rect.height(), area.height());
  return Offset({0, 0, width, height}, std::clamp(rect.left, area.left, area.right - width),
                std::clamp(rect.top, area.top, area.bottom - height));
}

Rect Offset(const Rect& rect, int dx, int dy) {
  return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

}  // namespace platform
