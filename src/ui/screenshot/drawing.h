#pragma once

#include <string>
#include <vector>

#include "platform/window/canvas.h"
#include "ui/framework/geometry.h"

// What the user draws on a screenshot. Places count from the top left corner of the selection, so the same records
// paint on the screen and into the finished picture.
namespace ui {

struct DrawInfo {
  enum Type { kNone, kRectangle, kEllipse, kArrow, kFreePen, kEditedText, kText };  // up to kEditedText also the tools

  Type type = kNone;
  int pen_width = 3;
  std::string color_name;
  int font_size = 0;          // pixels
  Rect box;                   // of a rectangle, an ellipse, a text
  std::vector<Point> points;  // of the pen; start and end of an arrow
  std::vector<std::string> lines;
};

// The drawings, the oldest first.
class ScreenshotOperationManager {
 public:
  void Add(DrawInfo record) { records_.push_back(std::move(record)); }
  void Undo();
  void Clear() { records_.clear(); }
  bool IsEmpty() const { return records_.empty(); }
  const std::vector<DrawInfo>& GetRecords() const { return records_; }
  DrawInfo* GetLast() { return records_.empty() ? nullptr : &records_.back(); }

 private:
  std::vector<DrawInfo> records_;
};

// Shapes a record from the press until the release. With Shift boxes are square and the pen goes straight.
class Stroke {
 public:
  Stroke(DrawInfo* record, Point press);
  void MoveTo(DrawInfo* record, Point point, bool shift);

 private:
  Point Straighten(Point point);

  Point anchor_;     // the press; of the pen its last point without Shift
  Point direction_;  // that the pen is held to; 0, 0: none yet
};

void PaintDrawings(platform::Canvas* canvas, const std::vector<DrawInfo>& records);
void DrawArrow(platform::Canvas* canvas, const platform::Pen& pen, Point from, Point tip);
platform::FontSpec GetDrawingFont(int pixels);

}  // namespace ui
