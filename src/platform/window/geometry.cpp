#include "platform/window/geometry.h"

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

Rect Offset(const Rect& rect, int dx, int dy) {
  return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

}  // namespace platform
