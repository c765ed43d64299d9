/*
 * Turns a scroll range and position into a thumb along a bar, and presses of the pointer into
 * scrolling. GetTrack works out where buttons, track and thumb lie; painting, hit tests and
 * dragging all build on it. ButtonDown remembers the pressed part, then either the thumb follows
 * the pointer or a timer repeats steps until release. With an owner, the moves go to the owner,
 * which sets the position here in turn through SetScrollPos; without one, MoveTo sets it directly.
 */
#include "ui/framework/scroll_bar.h"

#include <algorithm>

#include "ui/framework/scrollable_box.h"
#include "ui/framework/string_util.h"
#include "ui/framework/timer_manager.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kThickness = 12;
// Five calls of Repeat pass without effect, so with the timer alone the first repeat comes at the
// sixth tick, about 300 ms after the press.
constexpr int kRepeatMs = 50, kTicksBeforeRepeat = 5;

}  // namespace

ScrollBar::ScrollBar() {
  SetFloat(true);
  SetFixedWidth(kThickness);
  SetFixedHeight(0);
}

// Values.

void ScrollBar::SetScrollRange(int range) {
  // Content smaller than its view gives a negative range, which counts as 0. A shrinking range
  // pulls the position along: 70 becomes 40 when the range drops to 40.
  range = std::max(range, 0);
  if (std::exchange(range_, range) == range) return;
  position_in_range_ = std::min(position_in_range_, range);
  if (range == 0) {
    SetVisible(false);
  } else if (!auto_hide_ && !IsVisible()) {
    SetFadeVisible(true);
  }
  Invalidate();
}

// Stores and repaints without telling the owner, so the owner can call it from its own
// SetScrollPos without a loop.
void ScrollBar::SetScrollPos(int position) {
  position = std::clamp(position, 0, range_);
  if (std::exchange(position_in_range_, position) != position) Invalidate();
}

void ScrollBar::SetHorizontal(bool on) {
  if (std::exchange(horizontal_, on) == on) return;
  // A thickness already set for the new direction is kept; only 0 brings in the default one.
  if ((on ? GetFixedHeight(true) : GetFixedWidth(true)) == 0) {
    SetFixedWidth(on ? 0 : kThickness);
    SetFixedHeight(on ? kThickness : 0);
  }
  if (owner_) {
    owner_->Arrange();
  } else {
    ArrangeAncestor();
  }
}

void ScrollBar::SetShowButton1(bool on) {
  show_button1_ = on;
  Invalidate();
}

void ScrollBar::SetShowButton2(bool on) {
  show_button2_ = on;
  Invalidate();
}

int ScrollBar::GetLineSize() const {
  return Scale(line_size_);
}

int ScrollBar::GetThumbMinLength() const {
  return Scale(thumb_min_length_);
}

void ScrollBar::SetThumbStateImage(ControlState state, std::string_view image) {
  if (state == kStateHot) animations().SetFadeHot(true);
  thumb_images_.SetStateImage(kImageBack, state, image);
  Invalidate();
}

// The order of attributes counts: `value` is clamped to the range of that moment, so 150 given
// before a `range` of 200 ends as 100 under the initial range.
void ScrollBar::SetAttribute(std::string_view name, std::string_view value) {
  if (const auto state = FindState(name, "thumb", "image")) {
    SetThumbStateImage(*state, value);
  } else if (name == "hor") {
    SetHorizontal(ReadBool(value));
  } else if (name == "linesize") {
    line_size_ = ReadInt(value);
  } else if (name == "thumbminlength") {
    thumb_min_length_ = ReadInt(value);
    Invalidate();
  } else if (name == "range") {
    SetScrollRange(ReadInt(value));
  } else if (name == "value") {
    SetScrollPos(ReadInt(value));
  } else if (name == "showbutton1") {
    SetShowButton1(ReadBool(value));
  } else if (name == "showbutton2") {
    SetShowButton2(ReadBool(value));
  } else if (name == "autohidescroll") {
    SetAutoHide(ReadBool(value));
  } else {
    Control::SetAttribute(name, value);
  }
}

// State. What an owned bar does never moves what lies around its owner.

bool ScrollBar::IsVisible() const {
  return Control::IsVisible() && (!owner_ || owner_->IsVisible());
}

void ScrollBar::ArrangeAncestor() {
  if (owner_) {
    Invalidate();
  } else {
    Control::ArrangeAncestor();
  }
}

// An owned bar hands the focus on, so that keys reach the box that scrolls.
void ScrollBar::SetFocus() {
  if (owner_) {
    owner_->SetFocus();
  } else {
    Control::SetFocus();
  }
}

// Places.

ScrollBar::Track ScrollBar::GetTrack() const {
  // With length 200, thickness 12, both buttons, range 100 and position 50, the track is 12 to
  // 188, so room is 176. The thumb takes 200 * 176 / 300 = 117, and its offset is (176 - 117) * 50
  // / 100 = 29, which puts it at 41 to 158. The products are 64-bit so that a long range does not
  // overflow.
  const int length = GetLength(), buttons = show_button1_ + show_button2_;
  const int thickness = horizontal_ ? GetFixedHeight() : GetFixedWidth();
  const bool has_room = thickness < length - buttons * thickness;
  // A short bar has no thumb, and its buttons shrink to half the length at most: at length 20 each
  // gets 10 and the track is empty.
  const int button = has_room ? thickness : std::min(thickness, length / 2);
  Track track{show_button1_ ? button : 0, length - (show_button2_ ? button : 0), 0, 0};
  if (!has_room) return track;
  const int64_t room = track.end - track.begin;
  int64_t thumb = room, offset = 0;
  if (range_ > 0) {
    thumb = std::min(std::max<int64_t>(length * room / (int64_t{length} + range_), GetThumbMinLength()), room);
    offset = (room - thumb) * position_in_range_ / range_;
  }
  track.thumb_begin = static_cast<int>(track.begin + offset);
  track.thumb_end = static_cast<int>(track.thumb_begin + thumb);
  return track;
}

Rect ScrollBar::GetThumbRect() const {
  const Track track = GetTrack();
  const Rect& bar = position_;
  if (track.thumb_begin == track.thumb_end) return {};
  return horizontal_ ? Rect{bar.left + track.thumb_begin, bar.top, bar.left + track.thumb_end, bar.bottom}
                     : Rect{bar.left, bar.top + track.thumb_begin, bar.right, bar.top + track.thumb_end};
}

int ScrollBar::ToPlace(Point point) const {
  // Pointer positions refer to what is seen, so the scrolling of enclosing boxes has to be counted
  // in.
  const Rect shown = GetPosWithScrollOffset();
  return horizontal_ ? point.x - shown.left : point.y - shown.top;
}

ScrollBar::Part ScrollBar::GetPartAt(int place) const {
  const Track track = GetTrack();
  // The order of the tests matters: without a thumb both its ends are 0, and a place in the track
  // counts as behind it.
  if (place < track.begin) return kButton1;
  if (place >= track.end) return kButton2;
  if (place < track.thumb_begin) return kBeforeThumb;
  return place < track.thumb_end ? kThumb : kBehindThumb;
}

// Pointer.

void ScrollBar::HandleMessage(const EventArgs& args) {
  if (args.type == kEventMouseMove && IsMouseFocused()) {
    if (pressed_ == kThumb) {
      DragThumb(ToPlace(args.mouse_point));
    } else {
      Repeat();
    }
  } else {
    Control::HandleMessage(args);
  }
}

bool ScrollBar::ButtonDown(const EventArgs& args) {
  if (!Control::ButtonDown(args)) return false;
  const int place = ToPlace(args.mouse_point);
  pressed_ = GetPartAt(place);
  pressed_place_ = place;
  pressed_position_ = position_in_range_;
  if (pressed_ == kThumb) return true;
  // Press comes last in this branch because scrolling can destroy the bar; after it no member is
  // touched.
  SetState(kStateHot);  // the thumb is not what is pressed
  ticks_ = 0;
  TimerManager::GetInstance()->AddTimer(
      repeat_timer_.CancelAndGetWeakFlag(), [this] { Repeat(); }, kRepeatMs, -1);
  Press(pressed_);
  return true;
}

bool ScrollBar::ButtonUp(const EventArgs& args) {
  pressed_ = kNone;
  repeat_timer_.Cancel();
  const bool over = Control::ButtonUp(args);
  // The owner leaves a pressed bar visible when the pointer goes away, so the hiding is made up
  // for here.
  if (owner_ && auto_hide_ && !owner_->IsPointInWithScrollOffset(args.mouse_point)) SetFadeVisible(false);
  return over;
}

void ScrollBar::CancelPress() {
  pressed_ = kNone;
  repeat_timer_.Cancel();
  Control::CancelPress();
}

void ScrollBar::DragThumb(int place) {
  // The way is measured from the press, not from the last move, so rounding does not add up. With
  // 59 pixels of free room and range 100, a drag of 10 pixels moves the position by 10 * 100 / 59
  // = 16.
  const Track track = GetTrack();
  const int room = track.end - track.begin - (track.thumb_end - track.thumb_begin);
  if (room > 0) MoveTo(pressed_position_ + int64_t{place - pressed_place_} * range_ / room);
}

// A held button goes on after a moment; a held track until the thumb has come to the pointer.
void ScrollBar::Repeat() {
  if (++ticks_ <= kTicksBeforeRepeat) return;
  if (pressed_ == kButton1 || pressed_ == kButton2 || !GetWindow()) return Press(pressed_);
  const Track track = GetTrack();
  // The pointer is read afresh, so a held track stops once the thumb lies under it and turns round
  // if the pointer passes the thumb.
  const int place = ToPlace(GetWindow()->GetMousePos());
  Press(place < track.thumb_begin ? kBeforeThumb : place >= track.thumb_end ? kBehindThumb : kNone);
}

void ScrollBar::MoveTo(int64_t position) {
  const int place = static_cast<int>(std::clamp<int64_t>(position, 0, range_));
  if (!owner_) {
    SetScrollPos(place);
  } else {
    // The owner takes both axes at once; the other one is passed back unchanged.
    const Size other = owner_->GetScrollPos();
    owner_->SetScrollPos(horizontal_ ? Size{place, other.height} : Size{other.width, place});
  }
}

void ScrollBar::Press(Part part) {
  if (part == kNone || part == kThumb) return;
  // `line` chooses between a line and a page, `back` the direction. An owner uses its own step
  // sizes, so the bar's line size counts only when it stands alone.
  const bool line = part == kButton1 || part == kButton2, back = part == kButton1 || part == kBeforeThumb;
  if (!owner_) {
    const int way = line ? GetLineSize() : GetLength();
    MoveTo(int64_t{position_in_range_} + (back ? -way : way));
  } else if (horizontal_) {
    line ? back ? owner_->LineLeft() : owner_->LineRight() : back ? owner_->PageLeft() : owner_->PageRight();
  } else {
    line ? back ? owner_->LineUp() : owner_->LineDown() : back ? owner_->PageUp() : owner_->PageDown();
  }
}

void ScrollBar::PaintStatusImage(platform::Canvas* canvas) {
  // The thumb is painted relative to the bar's own corner, so the bar's place in the window is
  // taken off again.
  const Rect thumb = platform::Offset(GetThumbRect(), -position_.left, -position_.top);
  if (!thumb.empty()) thumb_images_.PaintStatusImage(canvas, this, kImageBack, {.destination = thumb});
}

}  // namespace ui
