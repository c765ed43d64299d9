/*
 * Lets the user place a picture under a fixed circle by dragging, wheel and keys, and draws a
 * round preview of a chosen part. CropArea keeps the picture point at the circle's centre in x_
 * and y_ and the magnification in zoom_; painting and GetPart both derive from these three.
 * SetZoom and Move keep the circle inside the picture, and changes end in Changed, which repaints
 * and runs the changed_ callback.
 */
#include "ui/portrait/crop_area.h"

#include <algorithm>
#include <cmath>

#include "platform/window/canvas.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kCircle = 272;  // across

// How much of the pixel lies in the disc that fills a square of this side.
double GetCover(int x, int y, double side, double radius) {
  // Half a pixel is added to measure from the pixel's centre. The result falls from 1 to 0 across
  // one pixel at the rim, which smooths it: for radius 50, a distance of 49.5 gives 1, 50 gives
  // 0.5 and 50.5 gives 0.
  const double distance = std::hypot(x + 0.5 - side / 2, y + 0.5 - side / 2);
  return std::clamp(radius - distance + 0.5, 0.0, 1.0);
}

// The colour bytes are scaled by alpha along with the alpha byte itself: white at 0.5 becomes
// 0x80808080.
uint32_t Premultiply(double alpha, uint32_t color) {
  uint32_t pixel = static_cast<uint32_t>(std::lround(alpha * 255)) << 24;
  for (const int shift : {0, 8, 16}) {
    pixel |= static_cast<uint32_t>(std::lround(alpha * (color >> shift & 0xFF))) << shift;
  }
  return pixel;
}

// All four bytes shrink alike, so a premultiplied pixel stays premultiplied.
uint32_t Fade(uint32_t pixel, double alpha) {
  uint32_t faded = 0;
  for (const int shift : {0, 8, 16, 24}) {
    faded |= static_cast<uint32_t>(std::lround(alpha * (pixel >> shift & 0xFF))) << shift;
  }
  return faded;
}

}  // namespace

void RoundPreview::SetPicture(const platform::ImagePtr& picture, const Rect& part) {
  const int side = GetFixedWidth();
  const platform::ImagePtr square = platform::ScaleImage(picture, part, {side, side});
  const auto round = platform::Image::Make(side, side);
  // On failure the earlier preview stays, since round_ is replaced only once the new one is
  // complete.
  if (!square || !round) return;
  for (int i = 0; i < side * side; ++i) {
    // The picture's own alpha is overwritten with full opacity, so the disc alone decides what is
    // see-through.
    round->pixels()[i] = Fade(square->pixels()[i] | 0xFF000000, GetCover(i % side, i / side, side, side / 2.0));
  }
  round_ = round;
  Invalidate();
}

void RoundPreview::PaintStatusImage(platform::Canvas* canvas) {
  if (round_) canvas->DrawImage(round_, {0, 0, round_->width(), round_->height()}, position_);
}

void CropArea::SetPicture(platform::ImagePtr picture) {
  picture_ = std::move(picture);
  zoom_ = 1;
  x_ = picture_ ? picture_->width() / 2.0 : 0;
  y_ = picture_ ? picture_->height() / 2.0 : 0;
  Changed();
}

double CropArea::GetScaleOfPicture() const {
  // Screen pixels for each picture pixel; at zoom 1 the shorter side just spans the circle. With
  // Scale leaving 272 as it is, a picture of 544 by 800 gets 0.5, and 1.0 at zoom 2. Callers must
  // have checked picture_.
  return zoom_ * Scale(kCircle) / std::min(picture_->width(), picture_->height());
}

Rect CropArea::GetPart() const {
  if (!picture_) return {};
  const int least = std::min(picture_->width(), picture_->height());
  // The square around the circle, in picture pixels. A picture of 544 by 800 at zoom 2, centred on
  // (272, 400), gives side 272 and the part {136, 264, 408, 536}. The clamps keep it at least one
  // pixel wide and inside the picture despite rounding.
  const int side = std::clamp(static_cast<int>(std::lround(least / zoom_)), 1, least);
  const int left = std::clamp(static_cast<int>(std::lround(x_ - side / 2.0)), 0, picture_->width() - side);
  const int top = std::clamp(static_cast<int>(std::lround(y_ - side / 2.0)), 0, picture_->height() - side);
  return {left, top, left + side, top + side};
}

void CropArea::SetZoom(double zoom) {
  zoom = std::clamp(zoom, 1.0, kMostZoom);
  if (!picture_ || zoom == zoom_) return;
  zoom_ = zoom;
  // Zooming out widens the circle's reach in the picture, so a centre near the edge has to be
  // pulled back in; Move does that and reports the change.
  Move(0, 0);
}

void CropArea::Move(double dx, double dy) {
  if (!picture_) return;
  // Dragging right moves the picture right and so the centre left: at scale 0.5, ten screen pixels
  // take 20 off x_. At zoom 1 the shorter side has no play. There rounding could put the upper
  // limit just below radius, which std::clamp does not allow, hence the std::max.
  const double scale = GetScaleOfPicture(), radius = Scale(kCircle) / 2.0 / scale;
  x_ = std::clamp(x_ - dx / scale, radius, std::max(radius, picture_->width() - radius));
  y_ = std::clamp(y_ - dy / scale, radius, std::max(radius, picture_->height() - radius));
  Changed();
}

void CropArea::Changed() {
  Invalidate();
  if (changed_) changed_();
}

void CropArea::HandleMessage(const EventArgs& args) {
  constexpr double kWheelStep = 1.1, kKeyStep = 8;
  const double step = Scale(static_cast<int>(kKeyStep));
  switch (args.type) {
    case kEventButtonDown:
    case kEventPressAgain:
      dragged_ = args.mouse_point;
      SetFocus();
      ButtonDown(args);
      return;
    case kEventMouseMove:
      if (!IsMouseFocused()) return;
      Move(args.mouse_point.x - dragged_.x, args.mouse_point.y - dragged_.y);
      // The point advances even when Move was stopped at an edge, so the picture follows at once
      // when the pointer turns back.
      dragged_ = args.mouse_point;
      return;
    case kEventScrollWheel:
      return SetZoom(args.wparam > 0 ? zoom_ * kWheelStep : zoom_ / kWheelStep);
    case kEventKeyDown:
      switch (args.key) {
        case platform::kKeyLeft:
          // The arrow moves the circle over the picture, so the picture itself goes the opposite
          // way.
          return Move(step, 0);
        case platform::kKeyRight:
          return Move(-step, 0);
        case platform::kKeyUp:
          return Move(0, step);
        case platform::kKeyDown:
          return Move(0, -step);
      }
      break;
    case kEventChar:
      if (args.key == '+' || args.key == '=') return SetZoom(zoom_ * kWheelStep);
      if (args.key == '-') return SetZoom(zoom_ / kWheelStep);
      break;
    default:
      break;
  }
  Control::HandleMessage(args);
}

void CropArea::PaintStatusImage(platform::Canvas* canvas) {
  if (!picture_) return;
  const double scale = GetScaleOfPicture();
  // Puts the picture point (x_, y_) at the middle of the control: with the middle at 150, x_ at
  // 272 and scale 0.5, the left edge lands at 14.
  const int left = static_cast<int>(std::lround((position_.left + position_.right) / 2.0 - x_ * scale));
  const int top = static_cast<int>(std::lround((position_.top + position_.bottom) / 2.0 - y_ * scale));
  const Rect whole{0, 0, picture_->width(), picture_->height()};
  // A zoomed picture is larger than the control and would paint over its neighbours without the
  // clip.
  canvas->PushClip(position_);
  canvas->DrawImage(picture_, whole,
                    {left, top, left + static_cast<int>(std::lround(whole.right * scale)),
                     top + static_cast<int>(std::lround(whole.bottom * scale))});
  canvas->PopClip();
  if (const platform::ImagePtr& mask = GetMask()) {
    canvas->DrawImage(mask, {0, 0, mask->width(), mask->height()}, position_);
  }
}

// Dims what is cut off, around a white line.
const platform::ImagePtr& CropArea::GetMask() {
  const int side = GetWidth();
  // The mask depends on size and not on the picture, so it is computed once and reused for each
  // repaint until the width changes.
  if (mask_ && mask_->width() == side) return mask_;
  const auto mask = platform::Image::Make(side, side);
  if (!mask) return mask_;
  constexpr double kDim = 0.55;
  constexpr uint32_t kDark = 0x1B2626, kWhite = 0xFFFFFF;
  const double radius = Scale(kCircle) / 2.0;
  for (int i = 0; i < side * side; ++i) {
    const double in = GetCover(i % side, i / side, side, radius);
    const double line = in - GetCover(i % side, i / side, side, radius - Scale(2));
    // Outside the circle only the dark part counts, on the ring of Scale(2) the white one, and
    // further in both are zero. Since line is never more than in, the two alphas add up to at most
    // 1 and no byte of the sum carries into the next.
    mask->pixels()[i] = Premultiply((1 - in) * kDim, kDark) + Premultiply(line, kWhite);
  }
  mask_ = mask;
  return mask_;
}

}  // namespace ui
