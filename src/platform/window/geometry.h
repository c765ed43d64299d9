#pragma once

namespace platform {
struct Point {
  int x = 0, y = 0;
};
struct Size {
  int width = 0, height = 0;
};
struct Rect {
  int left = 0, top = 0, right = 0, bottom = 0;  // right and bottom are outside
  int width() const;
  int height() const;
  bool empty() const;  // no width or no height
  bool Contains(Point point) const;
};
Rect Intersect(const Rect& a, const Rect& b);  // {} when they don't meet
Rect Unite(const Rect& a, const Rect& b);      // an empty one does not count
Rect Offset(const Rect& rect, int dx, int dy);
}  // namespace platform
