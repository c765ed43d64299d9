/*
 * Shapes the drawings while the pointer moves and paints them. A Stroke holds only the anchor and
 * the pen direction; the shape itself lives in the record that the caller passes in, which must be
 * the same one from press to release. PaintDrawings goes through the records from the oldest to
 * the newest, so later ones cover earlier ones.
 */
#include "ui/screenshot/drawing.h"

#include <algorithm>
#include <cmath>

#include "ui/framework/global_resources.h"
#include "ui/screenshot/handles.h"

namespace ui {
namespace {

// The longer side counts: from (10, 10) to (40, 20) the side is 30 and the far corner (40, 40).
// The signs keep the square on the pointer's side of the anchor.
Rect MakeSquare(Point anchor, Point point) {
  const int side = std::max(std::abs(point.x - anchor.x), std::abs(point.y - anchor.y));
  return screenshot::SpanRect(
      anchor, {anchor.x + (point.x > anchor.x ? side : -side), anchor.y + (point.y > anchor.y ? side : -side)});
}

// Also the lines that were scrolled out of their box.
void PaintLines(platform::Canvas* canvas, const DrawInfo& record, uint32_t color) {
  const platform::FontPtr font = platform::GetFont(GetDrawingFont(record.font_size));
  const int height = platform::GetLineHeight(font);
  Rect row = {record.box.left, record.box.top, record.box.right, record.box.top + height};
  for (const std::string& line : record.lines) {
    // Sets the alpha bits, so the text is opaque whatever the colour holds there.
    canvas->DrawText(row, line, font, color | 0xFF000000, platform::kTextSingleLine | platform::kTextNoClip);
    row = platform::Offset(row, 0, height);
  }
}

}  // namespace

void ScreenshotOperationManager::Undo() {
  if (!records_.empty()) records_.pop_back();
}

Stroke::Stroke(DrawInfo* record, Point press) : anchor_(press) {
  record->box = screenshot::SpanRect(press, press);
  record->points = {press};
}

void Stroke::MoveTo(DrawInfo* record, Point point, bool shift) {
  if (record->type == DrawInfo::kArrow) {
    record->points = {anchor_, point};
  } else if (record->type != DrawInfo::kFreePen) {
    record->box = shift ? MakeSquare(anchor_, point) : screenshot::SpanRect(anchor_, point);
  } else if (!shift) {
    // A move without Shift forgets the direction and makes this point the anchor, so the next
    // straight part starts here and chooses anew.
    direction_ = {};
    anchor_ = point;
    // The pen collects points, while arrows and boxes are replaced at each move.
    record->points.push_back(point);
  } else if (point != anchor_) {
    record->points.push_back(Straighten(point));
  }
}

// Level or upright within 20 degrees of it, else diagonal.
Point Stroke::Straighten(Point point) {
  const int dx = point.x - anchor_.x, dy = point.y - anchor_.y;
  if (direction_ == Point()) {
    // The squared cosine of the angle to the horizontal; that of 20 degrees is about 0.883 and
    // that of 70 about 0.117. A move by (10, 3) gives 100 / 109, about 0.92, and is level. One by
    // (10, -8) gives about 0.61, so the line is diagonal, here rising to the right.
    const double level = std::pow(dx, 2) / (std::pow(dx, 2) + std::pow(dy, 2));
    direction_ = level > 0.883 ? Point{1, 0} : level < 0.117 ? Point{0, 1} : Point{1, (dx < 0) != (dy < 0) ? -1 : 1};
  }
  // The chosen direction holds until Shift is released. Except on an upright line x follows the
  // pointer and y is derived from it: the move by (10, -8) ends at (10, -10).
  return direction_.x == 0 ? Point{anchor_.x, point.y} : Point{point.x, anchor_.y + dx * direction_.y};
}

// kEditedText matches no case, because the edit control shows that text.
void PaintDrawings(platform::Canvas* canvas, const std::vector<DrawInfo>& records) {
  for (const DrawInfo& record : records) {
    const platform::Pen pen = {.color = GetColorByName(record.color_name), .width = double(record.pen_width)};
    const bool is_line = record.points.size() > 1;
    if (record.type == DrawInfo::kRectangle) canvas->DrawRect(record.box, pen);
    if (record.type == DrawInfo::kEllipse) canvas->DrawEllipse(record.box, pen);
    if (record.type == DrawInfo::kArrow && is_line) DrawArrow(canvas, pen, record.points[0], record.points[1]);
    if (record.type == DrawInfo::kFreePen && is_line) canvas->DrawCurve(record.points, pen);
    if (record.type == DrawInfo::kText) PaintLines(canvas, record, pen.color);
  }
}

// The head grows by the pen that goes around it.
void DrawArrow(platform::Canvas* canvas, const platform::Pen& pen, Point from, Point tip) {
  constexpr double kHeadWidth = 16, kHeadAngle = 0.7;
  const double length = std::hypot(tip.x - from.x, tip.y - from.y);
  // Avoids the division by 0 when start and tip are the same.
  if (length == 0) return;
  const double ux = (tip.x - from.x) / length, uy = (tip.y - from.y) / length;
  // A point `back` pixels behind the tip and `aside` pixels off the line.
  const auto place = [&](double back, double aside) {
    return Point{int(std::lround(tip.x - back * ux - aside * uy)), int(std::lround(tip.y - back * uy + aside * ux))};
  };
  // A pen of 3 gives a head about 22 long and 9.5 to each side. The shaft stops inside the head
  // with an overlap of one pixel, so no gap shows; an arrow no longer than its head has no shaft.
  const double head = kHeadWidth / std::tan(kHeadAngle) + pen.width, half = kHeadWidth / 2 + pen.width / 2;
  if (length > head) canvas->DrawCurve({from, place(head - 1, 0)}, pen);
  canvas->FillPolygon({tip, place(head, half), place(head, -half)}, pen.color);
}

platform::FontSpec GetDrawingFont(int pixels) {
  return {.face = GetDefaultFontName(), .pixels = pixels};
}

}  // namespace ui
