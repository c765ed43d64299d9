/*
 * Draws shapes and pictures with QPainter on a stack of layers, the lowest of which is the target.
 * Drawing goes to the painter of the top layer. Clips and transforms are saved states of that
 * painter, while PushLayer puts a transparent picture on the stack that PopLayer blends into the
 * layer below. Pushes and pops therefore have to be nested: what was pushed inside a layer is
 * popped before that layer, and the lowest layer stays.
 */
#include "platform/window/canvas.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <cmath>

#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

QRect ToQRect(const Rect& rect) {
  return {rect.left, rect.top, rect.width(), rect.height()};
}
QColor ToQColor(uint32_t color) {
  // The top byte is the alpha: 0x80FF0000 is a half transparent red, and 0x00FF0000 paints
  // nothing.
  return QColor::fromRgba(color);
}

QPen ToQPen(const Pen& pen) {
  // Flat caps end a line exactly at its end points, and mitred joins keep corners sharp.
  QPen result(ToQColor(pen.color), pen.width, pen.dashed ? Qt::DashLine : Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin);
  return result;
}

// Where the middle of a pen has to run for its outer edge to lie on the rectangle.
QRectF GetOutline(const Rect& rect, const Pen& pen) {
  // With a pen of 2 on a rectangle from 0 to 10 the path runs from 1 to 9 and the ink covers 0 to
  // 2 and 8 to 10.
  const double half = pen.width / 2;
  return QRectF(ToQRect(rect)).adjusted(half, half, -half, -half);
}

// Pixels lie between whole numbers: a pen of odd width runs through their middle, or it would blur over two of them.
double GetPixelMiddle(const Pen& pen) {
  return std::lround(pen.width) % 2 ? 0.5 : 0;
}

}  // namespace

struct Canvas::Layer {
  explicit Layer(QImage* target) {
    // Without a target the painter is never begun.
    if (!target) return;
    painter.begin(target);
    SetHints();
  }
  Layer(const QRect& place, const QTransform& transform)
      : origin(place.topLeft()), picture(place.size().expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied) {
    picture.fill(Qt::transparent);
    painter.begin(&picture);
    SetHints();
    // The picture has at least one pixel, as a painter cannot begin on an empty image. The empty
    // clip keeps that pixel transparent.
    if (place.isEmpty()) painter.setClipRect(QRect());
    // The layer below's transform comes first, then the shift: what would land on pixel (30, 40)
    // there lands on (10, 20) here when the origin is (20, 20).
    painter.setTransform(transform * QTransform::fromTranslate(-origin.x(), -origin.y()));
  }
  void SetHints() { painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform); }

  QPoint origin;
  QImage picture;  // null for the target
  // Declared after the picture and so destroyed before it: a painter must not outlive what it
  // paints on.
  QPainter painter;
};

Canvas::Canvas(std::shared_ptr<Image> target) : target_(std::move(target)) {
  layers_.push_back(std::make_unique<Layer>(target_->image_.get()));
}
Canvas::Canvas(QImage* target) {
  layers_.push_back(std::make_unique<Layer>(target));
}
Canvas::~Canvas() = default;
QPainter* Canvas::painter() {
  // Looked up for each call, since PushLayer and PopLayer change which painter is on top.
  return &layers_.back()->painter;
}

void Canvas::FillRect(const Rect& rect, uint32_t color) {
  painter()->fillRect(ToQRect(rect), ToQColor(color));
}

void Canvas::FillRoundRect(const Rect& rect, Size ellipse, uint32_t color) {
  painter()->setPen(Qt::NoPen);
  painter()->setBrush(ToQColor(color));
  // The ellipse is given by its full size, Qt wants radii: 8 by 8 becomes 4 and 4.
  painter()->drawRoundedRect(ToQRect(rect), ellipse.width / 2.0, ellipse.height / 2.0);
}

void Canvas::FillPolygon(const std::vector<Point>& points, uint32_t color) {
  QPolygonF polygon;
  for (const Point& point : points) polygon << QPointF(point.x, point.y);
  painter()->setPen(Qt::NoPen);
  painter()->setBrush(ToQColor(color));
  painter()->drawPolygon(polygon);
}

void Canvas::DrawLine(Point from, Point to, const Pen& pen) {
  const double middle = GetPixelMiddle(pen);
  // Along its own direction a straight line starts and ends on the edge of a pixel.
  const double dx = from.y == to.y ? 0 : middle, dy = from.x == to.x ? 0 : middle;
  painter()->setPen(ToQPen(pen));
  // A pen of 1 from (2, 5) to (8, 5) runs at y 5.5 from x 2 to 8 and fills row 5, columns 2 to 7,
  // sharply.
  painter()->drawLine(QPointF(from.x + dx, from.y + dy), QPointF(to.x + dx, to.y + dy));
}

void Canvas::DrawRect(const Rect& rect, const Pen& pen) {
  // The two sides would meet or overlap: a rectangle 4 wide with a pen of 2 is simply filled.
  if (rect.width() <= 2 * pen.width || rect.height() <= 2 * pen.width) return FillRect(rect, pen.color);
  const int width = static_cast<int>(pen.width);
  // The bars suit only solid pens of whole width under at most a shift; the rest is left to the
  // painter.
  if (!pen.dashed && width == pen.width && painter()->transform().type() <= QTransform::TxTranslate) {
    // Four bars: Qt would look at every line of a window for its outline.
    FillRect({rect.left, rect.top, rect.right, rect.top + width}, pen.color);
    FillRect({rect.left, rect.bottom - width, rect.right, rect.bottom}, pen.color);
    // The side bars leave out the corners, which a translucent colour would otherwise cover twice.
    // For 0 to 10 and a pen of 1 they run from 1 to 9.
    FillRect({rect.left, rect.top + width, rect.left + width, rect.bottom - width}, pen.color);
    FillRect({rect.right - width, rect.top + width, rect.right, rect.bottom - width}, pen.color);
    return;
  }
  painter()->setPen(ToQPen(pen));
  painter()->setBrush(Qt::NoBrush);
  painter()->drawRect(GetOutline(rect, pen));
}

void Canvas::DrawRoundRect(const Rect& rect, Size ellipse, const Pen& pen) {
  painter()->setPen(ToQPen(pen));
  painter()->setBrush(Qt::NoBrush);
  // The path lies half a pen inside, so its radius shrinks by as much: ellipse 8 and pen 2 give 3,
  // and the outer edge has 4 again.
  painter()->drawRoundedRect(GetOutline(rect, pen), (ellipse.width - pen.width) / 2, (ellipse.height - pen.width) / 2);
}

void Canvas::DrawEllipse(const Rect& rect, const Pen& pen) {
  painter()->setPen(ToQPen(pen));
  painter()->setBrush(Qt::NoBrush);
  painter()->drawEllipse(GetOutline(rect, pen));
}

void Canvas::DrawArc(const Rect& rect, double start, double sweep, const Pen& pen) {
  // Angles come in degrees with the clock, hence the minus signs: a start of 90 becomes -1440,
  // which is the bottom.
  painter()->setPen(ToQPen(pen));
  // Sixteenths of a degree, against the clock.
  painter()->drawArc(GetOutline(rect, pen), std::lround(-start * 16), std::lround(-sweep * 16));
}

void Canvas::DrawCurve(const std::vector<Point>& points, const Pen& pen) {
  if (points.size() < 2) return;
  const double middle = GetPixelMiddle(pen);
  const auto at = [&](size_t index) { return QPointF(points[index].x + middle, points[index].y + middle); };
  // The direction in a point is that from its neighbour before to the one behind; a third of tension 0.5 is a sixth.
  const auto direction = [&](size_t index) {
    // An end point stands in for the neighbour it lacks. For x of 0, 6 and 12 the directions are
    // 1, 2 and 1, so the first piece has its control points at 1 and 4.
    return (at(std::min(index + 1, points.size() - 1)) - at(index ? index - 1 : 0)) / 6;
  };
  QPainterPath path(at(0));
  for (size_t i = 1; i < points.size(); ++i) {
    // Each point ends one piece and starts the next with the same direction, so the curve passes
    // through all of them without a kink.
    path.cubicTo(at(i - 1) + direction(i - 1), at(i) - direction(i), at(i));
  }
  painter()->strokePath(path, ToQPen(pen));
}

void Canvas::DrawImage(const ImagePtr& image, const Rect& source, const Rect& target, int alpha) {
  if (!image || source.empty() || target.empty() || alpha <= 0) return;
  const QImage picture = ToQImage(*image);
  QPainter* const painter = this->painter();
  if (alpha < 255) painter->setOpacity(alpha / 255.0);
  // One side is enough: 100 pixels shrunk to 40 are scaled beforehand, to 50 the painter does it.
  if (target.width() * 2 < source.width() || target.height() * 2 < source.height()) {
    // The painter looks at four pixels for each one that it paints, and would skip the others.
    painter->drawImage(ToQRect(target).topLeft(),
                       picture.copy(ToQRect(source))
                           .scaled(target.width(), target.height(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
  } else {
    painter->drawImage(ToQRect(target), picture, ToQRect(source));
  }
  // The opacity stays with the painter and would fade whatever is drawn next.
  if (alpha < 255) painter->setOpacity(1);
}

void Canvas::PushClip(const Rect& rect, Size round) {
  // Saved before the cases part, so PopClip has a state to restore for either kind of clip.
  painter()->save();
  if (round.width <= 0 || round.height <= 0) {
    // Intersecting means that an inner clip can only narrow the outer one.
    painter()->setClipRect(ToQRect(rect), Qt::IntersectClip);
    return;
  }
  QPainterPath path;
  path.addRoundedRect(ToQRect(rect), round.width / 2.0, round.height / 2.0);
  painter()->setClipPath(path, Qt::IntersectClip);
}

void Canvas::PopClip() {
  painter()->restore();
}

void Canvas::PushTransform(double dx, double dy, double degrees, double scale) {
  painter()->save();
  // A point is scaled first, then turned, then moved: with (100, 0, 90, 2) the point (1, 0) goes
  // to (2, 0), (0, 2) and at last (100, 2).
  painter()->translate(dx, dy);
  if (degrees != 0) painter()->rotate(degrees);
  if (scale != 1) painter()->scale(scale, scale);
}

void Canvas::PopTransform() {
  painter()->restore();
}

void Canvas::PushLayer(const Rect& rect) {
  QPainter* const below = painter();
  const QTransform& transform = below->transform();
  // Rounded outwards to whole pixels of the layer below, so a turned or scaled rectangle still
  // fits.
  QRect place = transform.mapRect(QRectF(ToQRect(rect))).toAlignedRect();
  place &= QRect(0, 0, below->device()->width(), below->device()->height());
  // The clip's bounds come in the painter's own coordinates and have to be mapped like the
  // rectangle. Cutting to device and clip keeps the picture no larger than what can show.
  if (below->hasClipping()) place &= transform.mapRect(below->clipBoundingRect()).toAlignedRect();
  layers_.push_back(std::make_unique<Layer>(place, transform));
}

void Canvas::PopLayer(int alpha) {
  // Taken off the stack first, so that painter() below means the layer underneath.
  const std::unique_ptr<Layer> layer = std::move(layers_.back());
  layers_.pop_back();
  layer->painter.end();
  painter()->save();
  // The origin is in pixels of the device, so the transform must not apply again; the clip still
  // does.
  painter()->resetTransform();
  // Applied to the finished picture as a whole: shapes that overlap inside the layer do not show
  // through each other at 128.
  painter()->setOpacity(alpha / 255.0);
  painter()->drawImage(layer->origin, layer->picture);
  painter()->restore();
}

}  // namespace platform
