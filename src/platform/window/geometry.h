#pragma once

namespace platform {

struct Point {
  int x = 0, y = 0;
  friend bool operator==(const Point&, const Point&) = default;
};

struct Size {
  int width = 0, height = 0;
  friend bool operator==(const Size&, const Size&) = default;
};

struct Rect {
  int left = 0, top = 0, right = 0, bottom = 0;  // right and bottom are outside
  int width() const { return right - left; }
  int height() const { return bottom - top; }
  bool empty() const { return right <= left || bottom <= top; }
  bool Contains(Point point) const { return point.x >= left && point.x < right && point.y >= top && point.y < bottom; }
  friend bool operator==(const Rect&, const Rect&) = default;
};

Rect Intersect(const Rect& a, const Rect& b);  // {} when they don't meet
Rect Unite(const Rect& a, const Rect& b);      // an empty one does not count
Rect Offset(const Rect& rect, int dx, int dy);

}  // namespace platform
