/*
 * Draws a value between two limits as a filled bar, as an arc, or as a slider with a thumb to
 * drag. GetPart turns the value into a fraction, GetProgressPos turns that into the filled
 * rectangle, and PaintBar fills it with colour and image. Slider overrides GetProgressPos so that
 * the same PaintBar ends at its thumb, and MoveThumb maps the pointer back to a value. The value
 * is stored as given and clamped when read, so limits and value can be set in any order.
 */
#include "ui/framework/progress.h"

#include <algorithm>

#include "platform/window/canvas.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kHeight = 12;
constexpr double kTop = 270;  // degrees

}  // namespace

Progress::Progress() {
  text_style_ = platform::kTextCenter;
  SetFixedWidth(kStretch);
  SetFixedHeight(kHeight);
}

void Progress::SetHorizontal(bool on) {
  if (std::exchange(horizontal_, on) != on) Invalidate();
}

void Progress::SetMinValue(int64_t value) {
  min_ = value;
  Invalidate();
}

void Progress::SetMaxValue(int64_t value) {
  max_ = value;
  Invalidate();
}

int64_t Progress::GetMaxValue() const {
  // Keeps GetPart from dividing by zero and std::clamp from getting reversed bounds: limits of 5
  // and 5 act as 5 and 6.
  return std::max(max_, min_ + 1);
}

void Progress::SetValue(double value) {
  value_ = value;
  Invalidate();
}

double Progress::GetValue() const {
  return std::clamp<double>(value_, min_, GetMaxValue());
}

double Progress::GetPart() const {
  // With limits of 20 and 120, a value of 45 gives 25 / 100 = 0.25. GetValue returns a double, so
  // this is no integer division.
  return (GetValue() - min_) / (GetMaxValue() - min_);
}

void Progress::SetStretchForeImage(bool on) {
  if (std::exchange(stretch_, on) != on) Invalidate();
}

void Progress::SetProgressColor(std::string_view name) {
  color_ = Trim(name);
  Invalidate();
}

void Progress::SetRoundProgressColor(std::string_view name) {
  round_color_ = Trim(name);
  Invalidate();
}

void Progress::SetProgressImage(std::string_view image) {
  image_.Set(image);
  Invalidate();
}

void Progress::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "hor") {
    SetHorizontal(ReadBool(value));
  } else if (name == "min") {
    SetMinValue(ReadInt(value));
  } else if (name == "max") {
    SetMaxValue(ReadInt(value));
  } else if (name == "value") {
    SetValue(ReadInt(value));
  } else if (name == "isstretchfore") {
    SetStretchForeImage(ReadBool(value));
  } else if (name == "roundprogress") {
    round_ = ReadBool(value);
  } else if (name == "roundprogresscolor") {
    SetRoundProgressColor(value);
  } else if (name == "progresscolor") {
    SetProgressColor(value);
  } else if (name == "progressimage") {
    SetProgressImage(value);
  } else {
    LabelTemplate<Control>::SetAttribute(name, value);
  }
}

Rect Progress::GetProgressPos() const {
  const int width = GetWidth(), height = GetHeight();
  if (horizontal_) return {0, 0, static_cast<int>(width * GetPart()), height};
  // A vertical bar grows from the bottom: with a height of 200 and a part of 0.25 it begins at
  // 150.
  return {0, static_cast<int>(height * (1 - GetPart())), width, height};
}

void Progress::PaintStatusColor(platform::Canvas* canvas) {
  LabelTemplate<Control>::PaintStatusColor(canvas);
  // The arc comes in addition to the bar; a part of 0.25 spans 90 degrees.
  if (round_) canvas->DrawArc(position_, kTop, 360 * GetPart(), {.color = GetColorByName(round_color_)});
}

void Progress::PaintStatusImage(platform::Canvas* canvas) {
  LabelTemplate<Control>::PaintStatusImage(canvas);
  PaintBar(canvas, position_);
}

void Progress::PaintBar(platform::Canvas* canvas, const Rect& bar) {
  // GetProgressPos counts from the control's corner, so its result is moved to the control's
  // position before it is cut to the bar.
  const Rect filled = platform::Intersect(platform::Offset(GetProgressPos(), position_.left, position_.top), bar);
  if (filled.empty()) return;
  if (!color_.empty()) DrawColor(canvas, filled, GetColorByName(color_));
  if (image_.empty()) return;
  const ClipRect clip(canvas, filled);
  // Stretched, the whole image is squeezed into the filled part. Otherwise it is laid out over the
  // full bar and the clip hides the rest.
  const Rect& area = stretch_ ? filled : bar;
  DrawImage(canvas, &image_, {.destination = platform::Offset(area, -position_.left, -position_.top)});
}

// Slider.

Slider::Slider() = default;

Size Slider::GetThumbSize() const {
  return {Scale(thumb_size_.width), Scale(thumb_size_.height)};
}

Rect Slider::GetThumbRect() const {
  const auto [width, height] = GetThumbSize();
  // The thumb travels over the length less its own, which keeps it inside at both ends. A width of
  // 110 and a thumb of 10 leave 100, so a part of 0.25 puts it at 25.
  const int free_x = GetWidth() - width, free_y = GetHeight() - height;
  const int x = IsHorizontal() ? static_cast<int>(free_x * GetPart()) : free_x / 2;
  const int y = IsHorizontal() ? free_y / 2 : static_cast<int>(free_y * (1 - GetPart()));
  return {x, y, x + width, y + height};
}

Rect Slider::GetProgressPos() const {
  const Rect thumb = GetThumbRect();
  if (IsHorizontal()) return {0, 0, (thumb.left + thumb.right) / 2, GetHeight()};
  return {0, (thumb.top + thumb.bottom) / 2, GetWidth(), GetHeight()};
}

void Slider::PaintStatusImage(platform::Canvas* canvas) {
  // The base version is not called, since it would paint the bar without the padding. The thumb
  // comes second so that it lies on top.
  PaintBar(canvas, Deflate(position_, ScaleSides(bar_padding_)));
  thumb_images_.PaintStatusImage(canvas, this, kImageBack, {.destination = GetThumbRect()});
}

// The middle of the thumb goes to the point.
void Slider::MoveThumb(Point point) {
  const Rect shown = GetPosWithScrollOffset();
  const auto [width, height] = GetThumbSize();
  const int room = IsHorizontal() ? GetWidth() - width : GetHeight() - height;
  // The reverse of GetThumbRect: a pointer 30 from the left, with a thumb 10 wide, gives 25, which
  // is a part of 0.25 if the room is 100. Vertically it counts from the bottom, where the minimum
  // is.
  const int place = IsHorizontal() ? point.x - shown.left - width / 2 : shown.bottom - height / 2 - point.y;
  // There is no room if the thumb fills the control; the part is then 0 instead of a division by
  // zero.
  const double part = room > 0 ? std::clamp(double(place) / room, 0.0, 1.0) : 0;
  SetValue(GetMinValue() + part * (GetMaxValue() - GetMinValue()));
}

void Slider::TellValue() {
  if (window_) window_->SendEvent(this, kEventValueChange);
}

void Slider::HandleMessage(const EventArgs& args) {
  if (IsMouseEvent(args.type) && !IsMouseEnabled()) return Progress::HandleMessage(args);
  const Rect shown = GetPosWithScrollOffset();
  switch (args.type) {
    case kEventButtonDown:
    case kEventPressAgain:
      // A press beside the thumb ends here and does not reach ButtonDown or the base class.
      if (platform::Offset(GetThumbRect(), shown.left, shown.top).Contains(args.mouse_point)) ButtonDown(args);
      return;
    case kEventMouseMove:
      // Dragging changes the value without an event; kEventValueChange follows at the release.
      if (IsMouseFocused()) MoveThumb(args.mouse_point);
      return;
    case kEventButtonUp:
      ButtonUp(args);
      if (!IsEnabled()) return;
      MoveThumb(args.mouse_point);
      return TellValue();
    case kEventScrollWheel:
      if (!IsEnabled()) return;
      SetValue(GetValue() + (args.wparam > 0 ? step_ : -step_));
      // With a step of 5, the line above can store 105 at a maximum of 100. Left like that, the
      // thumb would jump to 105 once the maximum was raised to 200.
      SetValue(GetValue());  // within the limits, also when they change
      return TellValue();
    case kEventContextMenu:
      return;
    default:
      Progress::HandleMessage(args);
  }
}

void Slider::SetAttribute(std::string_view name, std::string_view value) {
  if (const auto state = FindState(name, "thumb", "image")) {
    thumb_images_.SetStateImage(kImageBack, *state, value);
    Invalidate();
  } else if (name == "thumbsize") {
    thumb_size_ = ReadSize(value);
    Invalidate();
  } else if (name == "step") {
    step_ = ReadInt(value);
  } else if (name == "progressbarpadding") {
    bar_padding_ = ReadRect(value);
    Invalidate();
  } else {
    Progress::SetAttribute(name, value);
  }
}

}  // namespace ui
