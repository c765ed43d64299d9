#pragma once

#include "platform/window/geometry.h"

namespace ui {

using platform::Point;
using platform::Rect;
using platform::Size;

// Margins, paddings and corners are rectangles whose members are the widths of the four sides.
constexpr Rect Deflate(const Rect& rect, const Rect& sides) {
  return {rect.left + sides.left, rect.top + sides.top, rect.right - sides.right, rect.bottom - sides.bottom};
}
constexpr Rect Inflate(const Rect& rect, const Rect& sides) {
  return {rect.left - sides.left, rect.top - sides.top, rect.right + sides.right, rect.bottom + sides.bottom};
}

}  // namespace ui
