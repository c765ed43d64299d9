#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window/font.h"
#include "platform/window/geometry.h"
#include "platform/window/image.h"

class QPainter;

namespace platform {

enum TextFlags : uint32_t {
  kTextCenter = 0x1,
  kTextRight = 0x2,
  kTextVCenter = 0x4,
  kTextBottom = 0x8,
  kTextSingleLine = 0x20,    // line ends become blanks
  kTextNoClip = 0x100,       // may leave the rectangle
  kTextWholeLines = 0x2000,  // no line that is cut at the bottom
  kTextEllipsis = 0x8000     // "…" ends what does not fit
};
struct Pen {
  uint32_t color = 0xFF000000;
  double width = 1;
  bool dashed = false;
};

// Paints a window during OnPaint, or a picture. Each Push… has its Pop…, and they nest.
class Canvas {
 public:
  explicit Canvas(std::shared_ptr<Image> target);  // any thread
  explicit Canvas(QImage* target);                 // the buffer of a window, which outlives the canvas
  ~Canvas();
  Canvas(const Canvas&) = delete;

  void FillRect(const Rect& rect, uint32_t color);
  void FillRoundRect(const Rect& rect, Size ellipse, uint32_t color);  // ellipse: whole axes, twice the radius
  void FillPolygon(const std::vector<Point>& points, uint32_t color);

  // A line stops before `to`. Outlines lie inside their rectangle.
  void DrawLine(Point from, Point to, const Pen& pen);
  void DrawRect(const Rect& rect, const Pen& pen);
  void DrawRoundRect(const Rect& rect, Size ellipse, const Pen& pen);
  void DrawEllipse(const Rect& rect, const Pen& pen);
  void DrawArc(const Rect& rect, double start, double sweep, const Pen& pen);  // degrees, clockwise, 0 = right
  void DrawCurve(const std::vector<Point>& points, const Pen& pen);            // through all points, tension 0.5

  // The text is taken as it is: no marks for keys, a tab is four blanks.
  void DrawText(const Rect& rect, std::string_view text, const FontPtr& font, uint32_t color, uint32_t flags);
  void DrawImage(const ImagePtr& image, const Rect& source, const Rect& target, int alpha = 255);

  void PushClip(const Rect& rect, Size round = {});
  void PopClip();
  void PushTransform(double dx, double dy, double degrees = 0, double scale = 1);  // scaled, turned, then moved
  void PopTransform();
  void PushLayer(const Rect& rect);  // what follows is painted apart …
  void PopLayer(int alpha);          // … and laid over the rest as one

  QPainter* painter();  // for the other files of this folder

 private:
  struct Layer;
  const std::shared_ptr<Image> target_;
  std::vector<std::unique_ptr<Layer>> layers_;  // the first is the target itself
};

// Without kTextSingleLine lines break at `width`; 0: only at line ends.
Size MeasureText(std::string_view text, const FontPtr& font, uint32_t flags, int width = 0);

}  // namespace platform
