/*
 * Shows content larger than its box by moving what is painted and hit, while the children keep
 * their layout places. PlaceContent lays the children out and gives the bars their ranges; the
 * bars hold the scroll position. Wheel, keys, drags and animations all end in SetScrollPos, which
 * updates the bars and then sends events. GetContentShift joins that position with the slide of a
 * jump to the end, and both Paint and FindControl use it. Layout and events can destroy the box,
 * so a weak flag is checked after them before members are used.
 */
#include "ui/framework/scrollable_box.h"

#include <algorithm>
#include <cstdlib>

#include "platform/window/canvas.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kDefaultUnit = 20, kSideUnit = 8;
constexpr int kMostBounceMs = 650;

bool IsUsable(const std::unique_ptr<ScrollBar>& bar) {
  return bar && bar->IsUsable();
}

// How far something from `begin` to `end` has to move until it shows between two edges; at least its beginning does.
int GetWayIntoView(int begin, int end, int least, int most) {
  // For a view from 0 to 100: -30 to 50 gives -30, and 120 to 150 gives 50. A piece of 120 to 260
  // is too long to fit and gives 120, which brings its beginning to the edge. One of -30 to 150
  // already fills the view and gives 0.
  if (begin < least) return end > most ? 0 : begin - least;
  return end > most ? std::min(end - most, begin - least) : 0;
}

}  // namespace

ScrollableBox::ScrollableBox(std::unique_ptr<Layout> layout) : Box(std::move(layout)) {
  // Children keep their layout places even beyond the box, so what sticks out must be cut off.
  SetClip(true);
}

ScrollableBox::~ScrollableBox() = default;

// Position.

Size ScrollableBox::GetScrollPos() const {
  // The bars are the only store of the position; an axis without a bar stays at 0.
  return {horizontal_bar_ ? horizontal_bar_->GetScrollPos() : 0, vertical_bar_ ? vertical_bar_->GetScrollPos() : 0};
}

Size ScrollableBox::GetScrollRange() const {
  return {horizontal_bar_ ? horizontal_bar_->GetScrollRange() : 0, vertical_bar_ ? vertical_bar_->GetScrollRange() : 0};
}

void ScrollableBox::SetScrollPos(Size position) {
  const Size old = GetScrollPos();
  // The animation writes `scroll_step_` before it calls here, so its own steps pass this test;
  // another height ends it.
  if (position.height != scroll_step_) StopScroll();  // somebody else scrolls
  if (vertical_bar_) vertical_bar_->SetScrollPos(position.height);
  if (horizontal_bar_) horizontal_bar_->SetScrollPos(position.width);
  // The bars clamp what they are given, so only a comparison afterwards tells whether anything
  // moved. At an end, further scrolling sends no events.
  if (GetScrollPos() == old) return;
  Invalidate();
  const WeakFlag alive = GetWeakFlag();
  DidScroll();
  // The content moved under a pointer that may have stood still, so another control can be under
  // it now.
  if (!alive.expired() && window_) window_->UpdateHover();
  if (alive.expired() || !window_) return;
  window_->SendEvent(this, kEventScrollChange);
  // Each event may destroy the box or take it out of its window, hence the test before each.
  // Sideways scrolling sends these two as well while the height is at an end.
  if (!alive.expired() && window_ && GetScrollPos().height == 0) window_->SendEvent(this, kEventScrollUpOver);
  if (!alive.expired() && window_ && GetScrollPos().height == GetScrollRange().height) {
    window_->SendEvent(this, kEventScrollDownOver);
  }
}

void ScrollableBox::EnsureVisible(const Rect& rect) {
  const Size scroll = GetScrollPos();
  Rect view = GetPaddingPos();
  // The bar covers the bottom of the view, and what lies beneath it does not count as visible.
  if (horizontal_bar_ && horizontal_bar_->IsVisible()) view.bottom -= horizontal_bar_->GetFixedHeight();
  // `rect` is a layout place; taking off the scroll position gives the place where it is seen.
  const Rect shown = platform::Offset(rect, -scroll.width, -scroll.height);
  const int dx = GetWayIntoView(shown.left, shown.right, view.left, view.right);
  const int dy = GetWayIntoView(shown.top, shown.bottom, view.top, view.bottom);
  if (dx != 0 || dy != 0) SetScrollPos({scroll.width + dx, scroll.height + dy});
}

void ScrollableBox::StopScroll() {
  scroll_.Reset();
}

// Turns of the wheel that follow each other move the end of the animation that runs.
void ScrollableBox::ScrollTo(int y) {
  // The clamped target is kept so that the next LineUp or LineDown can go on from it.
  scroll_target_ = std::clamp(y, 0, GetScrollRange().height);
  scroll_.Reset();
  scroll_.SetStartValue(GetScrollPos().height);
  scroll_.SetEndValue(scroll_target_);
  scroll_.SetSpeedDownRatio(0.5);
  scroll_.SetSpeedDownFactor(-0.012);
  // `scroll_step_` has to be set before the call, or SetScrollPos would take this step for
  // somebody else's and stop the animation.
  scroll_.SetCallback([this](int value) { SetScrollPosY(scroll_step_ = value); });
  scroll_.StartPlay();
}

int ScrollableBox::GetStep(int delta) const {
  // A step of 30 turns a delta of 120 into 30 and leaves a delta of 10 as it is. A unit of 0 means
  // the default one.
  const int step = Scale(vertical_unit_ == 0 ? kDefaultUnit : vertical_unit_);
  return delta == -1 ? step : std::min(delta, step);
}

void ScrollableBox::LineUp(int delta) {
  const int y = GetScrollPos().height;
  // A running animation is continued only if it goes the same way. If it heads down to 60 and has
  // reached 40, a step up of 30 starts at 40 and leads to 10.
  if (y > 0) ScrollTo((scroll_.IsPlaying() && scroll_target_ <= y ? scroll_target_ : y) - GetStep(delta));
}

void ScrollableBox::LineDown(int delta) {
  const int y = GetScrollPos().height;
  if (y >= GetScrollRange().height) return;
  // With a step of 30, a second turn at position 12 on the way to 30 leads to 60, not to 42.
  // ScrollTo cuts off what exceeds the range.
  ScrollTo((scroll_.IsPlaying() && scroll_target_ >= y ? scroll_target_ : y) + GetStep(delta));
}

int ScrollableBox::GetPageHeight() const {
  return GetPaddingPos().height() - (IsUsable(horizontal_bar_) ? horizontal_bar_->GetFixedHeight() : 0);
}

void ScrollableBox::PageUp() {
  // No clamping is needed here: the bar limits the position, so a page beyond the beginning ends
  // at 0.
  SetScrollPosY(GetScrollPos().height - GetPageHeight());
}

void ScrollableBox::PageDown() {
  SetScrollPosY(GetScrollPos().height + GetPageHeight());
}

void ScrollableBox::HomeUp() {
  SetScrollPosY(0);
}

// The content is at the end at once, and is seen to slide there.
void ScrollableBox::EndDown(bool arrange, bool animate) {
  const WeakFlag alive = GetWeakFlag();
  // Content added since the last layout is not in the range yet, so the end is known only after
  // placing it.
  if (arrange && !position_.empty()) PlaceContent();
  if (alive.expired()) return;
  // The way is counted from what is seen now, including a slide still under way. With range 300
  // and position 200 it is 100: the position becomes 300 while a slide of 100 keeps the shift at
  // 200, and at slide 0 the content is in place.
  const int range = GetScrollRange().height, way = range - GetContentShift().y;
  if (animate && way > 0) {
    bounce_.Reset();
    bounce_.SetStartValue(way);
    bounce_.SetSpeedUpRatio(0.3);
    bounce_.SetSpeedDownRatio(0.7);
    bounce_.SetSpeedUpFactor(0.003);
    bounce_.SetMaxTotalMillSeconds(kMostBounceMs);
    bounce_.SetCallback([this](int value) {
      slide_ = value;
      Invalidate();
    });
    bounce_.StartPlay();
  }
  SetScrollPosY(range);
}

void ScrollableBox::LineLeft() {
  SetScrollPos({GetScrollPos().width - Scale(kSideUnit), GetScrollPos().height});
}

void ScrollableBox::LineRight() {
  SetScrollPos({GetScrollPos().width + Scale(kSideUnit), GetScrollPos().height});
}

void ScrollableBox::PageLeft() {
  SetScrollPos({GetScrollPos().width - GetPaddingPos().width(), GetScrollPos().height});
}

void ScrollableBox::PageRight() {
  SetScrollPos({GetScrollPos().width + GetPaddingPos().width(), GetScrollPos().height});
}

void ScrollableBox::HomeLeft() {
  SetScrollPos({0, GetScrollPos().height});
}

void ScrollableBox::EndRight() {
  SetScrollPos({GetScrollRange().width, GetScrollPos().height});
}

// Bars.

void ScrollableBox::EnableBar(std::unique_ptr<ScrollBar>* bar, bool on, bool horizontal) {
  // An existing bar is kept with its style and position when it is asked for again.
  if (on == (*bar != nullptr)) return;
  bar->reset();
  // A new bar starts hidden and with range 0 instead of its usual 100, so it is not usable until
  // the layout has measured the content.
  if (!on) return;
  *bar = std::make_unique<ScrollBar>();
  (*bar)->SetOwner(this);
  (*bar)->SetWindow(window_, this, false);
  (*bar)->SetVisible(false);
  (*bar)->SetScrollRange(0);
  (*bar)->SetHorizontal(horizontal);
  (*bar)->SetClass(horizontal ? "hscrollbar" : "vscrollbar");
  (*bar)->SetAutoHide(!always_shows_bar_);
  (*bar)->SetMouseEnabled(IsMouseEnabled());
}

void ScrollableBox::EnableScrollBar(bool vertical, bool horizontal) {
  EnableBar(&vertical_bar_, vertical, false);
  EnableBar(&horizontal_bar_, horizontal, true);
  Arrange();
}

void ScrollableBox::SetDefaultDisplayScrollbar(bool on) {
  always_shows_bar_ = on;
  // Bars created later read `always_shows_bar_` in EnableBar. A bar without a range stays hidden
  // in either mode.
  for (ScrollBar* bar : {vertical_bar_.get(), horizontal_bar_.get()}) {
    if (!bar) continue;
    bar->SetAutoHide(!on);
    bar->SetVisible(on && bar->IsUsable());
  }
}

void ScrollableBox::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "vscrollbar") {
    // Each attribute changes one bar and passes the present state of the other, which would
    // otherwise be removed.
    EnableScrollBar(ReadBool(value), horizontal_bar_ != nullptr);
  } else if (name == "hscrollbar") {
    EnableScrollBar(vertical_bar_ != nullptr, ReadBool(value));
  } else if (name == "vscrollbarstyle") {
    // The bar is created first if there is none, since the style needs one to apply to.
    EnableScrollBar(true, horizontal_bar_ != nullptr);
    vertical_bar_->ApplyAttributeList(value);
  } else if (name == "hscrollbarstyle") {
    EnableScrollBar(vertical_bar_ != nullptr, true);
    horizontal_bar_->ApplyAttributeList(value);
  } else if (name == "scrollbarpadding") {
    bar_padding_ = ReadRect(value);
    Arrange();
  } else if (name == "vscrollunit") {
    SetVerScrollUnitPixels(ReadInt(value));
  } else if (name == "scrollbarfloat") {
    bar_floats_ = ReadBool(value);
    Arrange();
  } else if (name == "defaultdisplayscrollbar") {
    SetDefaultDisplayScrollbar(ReadBool(value));
  } else if (name == "holdend") {
    SetHoldEnd(ReadBool(value));
  } else {
    Box::SetAttribute(name, value);
  }
}

// Layout.

void ScrollableBox::PlaceContent() {
  const WeakFlag alive = GetWeakFlag();
  // This has to be asked before the layout, because a new range would make the old end look like
  // somewhere in the middle.
  const bool stays_at_end = hold_end_ && IsUsable(vertical_bar_) && GetScrollPos().height == GetScrollRange().height;
  // A bar that comes or goes changes the room for the content, once.
  for (int pass = 0; pass < 2; ++pass) {
    // The first pass assumes that the bar stays as it was. If a bar that takes width then appears
    // or goes, the second pass lays out with the other width. The limit of two keeps content that
    // fits only without the bar from switching it on and off forever.
    const bool had_bar = IsUsable(vertical_bar_);
    Rect content = GetPaddingPos();
    if (had_bar && !bar_floats_) content.right -= vertical_bar_->GetFixedWidth();
    const std::vector<Control*> items = items_;
    // Without children the required size is empty, which brings the ranges down to 0.
    const Size required = items.empty() ? Size() : GetLayout()->ArrangeChild(items, content);
    if (alive.expired()) return;
    ProcessVScrollBar(position_, required);
    if (alive.expired()) return;
    if (bar_floats_ || IsUsable(vertical_bar_) == had_bar) break;
  }
  // EndDown must not arrange here, as that would call PlaceContent again.
  if (stays_at_end && IsUsable(vertical_bar_)) EndDown(false, false);
}

void ScrollableBox::ProcessVScrollBar(const Rect& rect, Size required) {
  const WeakFlag alive = GetWeakFlag();
  const Rect place = Deflate(rect, ScaleSides(bar_padding_)), content = GetPaddingPos();
  if (horizontal_bar_) {
    // The range is what does not fit: a width of 450 in a room of 300 gives 150. A negative result
    // becomes 0 in SetScrollRange.
    horizontal_bar_->SetScrollRange(required.width - content.width());
    const int height = horizontal_bar_->GetFixedHeight();
    horizontal_bar_->SetPos({place.left, place.bottom - height, place.right, place.bottom});
  }
  if (!vertical_bar_) return;
  const int old = vertical_bar_->GetScrollRange(), range = std::max(required.height - content.height(), 0);
  vertical_bar_->SetScrollRange(range);
  vertical_bar_->SetPos({place.right - vertical_bar_->GetFixedWidth(), place.top, place.right, place.bottom});
  if (range == old || !window_) return;
  // With the pointer already inside, no MouseEnter would come to show a bar that has just become
  // usable.
  if (IsUnderPointer()) ShowHiddenBars(true);
  // This goes out on any change of the range, also from one above 0 to another.
  window_->SendEvent(this, range > 0 ? kEventScrollAppear : kEventScrollDisappear);
}

void ScrollableBox::SetWindow(Window* window, Box* parent, bool init) {
  // The bars are not among `items_`, so the box has to pass the window on to them itself.
  for (ScrollBar* bar : {vertical_bar_.get(), horizontal_bar_.get()}) {
    if (bar) bar->SetWindow(window, this, init);
  }
  Box::SetWindow(window, parent, init);
}

void ScrollableBox::SetMouseEnabled(bool enabled) {
  if (vertical_bar_) vertical_bar_->SetMouseEnabled(enabled);
  if (horizontal_bar_) horizontal_bar_->SetMouseEnabled(enabled);
  Box::SetMouseEnabled(enabled);
}

// What is seen where.

Point ScrollableBox::GetContentShift() const {
  const Size position = GetScrollPos();
  // A slide is how far the content still lies below its place, so it lowers the shift.
  return {position.width, position.height - slide_};
}

Point ScrollableBox::GetChildScroll(const Control* child) const {
  return child->IsFloat() ? Point() : GetContentShift();  // as the bars do
}

Control* ScrollableBox::FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point) {
  const bool left_out = ((flags & kFindVisible) && !IsVisible()) || ((flags & kFindEnabled) && !IsEnabled()) ||
                        ((flags & kFindHitTest) && !position_.Contains(point));
  if (left_out) return nullptr;
  // Bars lie over the content and do not scroll, so they are asked first and with the plain point.
  // The vertical one is painted last and therefore comes first here.
  for (ScrollBar* bar : {vertical_bar_.get(), horizontal_bar_.get()}) {
    Control* const found = bar ? bar->FindControl(callback, point, flags) : nullptr;
    if (found) return found;
  }
  return Box::FindControl(callback, point, flags, GetContentShift());
}

void ScrollableBox::Paint(platform::Canvas* canvas, const Rect& paint) {
  const Rect shown = platform::Intersect(paint, position_);
  if (shown.empty()) return;
  Control::Paint(canvas, shown);
  const Point shift = GetContentShift();
  bool is_moved = false;
  // The transform changes only between scrolling and floating neighbours, so the children are
  // painted in their own order with few pushes.
  const auto move = [&](bool on) {
    if (std::exchange(is_moved, on) == on) return;
    on ? canvas->PushTransform(-shift.x, -shift.y) : canvas->PopTransform();
  };
  for (Control* child : items_) {
    if (!child->IsVisible()) continue;
    move(!child->IsFloat());
    // The area to paint moves against the canvas: with a shift of 40, an area of 0 to 100 shows
    // the children at 40 to 140.
    child->AlphaPaint(canvas, is_moved ? platform::Offset(shown, shift.x, shift.y) : shown);
  }
  // The bars do not scroll, so the transform has to be off before they are painted.
  move(false);
  for (ScrollBar* bar : {horizontal_bar_.get(), vertical_bar_.get()}) {
    if (bar && bar->IsVisible()) bar->AlphaPaint(canvas, shown);
  }
}

// Input.

void ScrollableBox::HandleMessage(const EventArgs& args) {
  const Size range = GetScrollRange(), position = GetScrollPos();
  const bool scrolls = range != Size();
  if (!scrolls || (IsMouseEvent(args.type) && !IsMouseEnabled())) {
    Box::HandleMessage(args);
  } else if (args.type == kEventPan) {
    // For a pan, `mouse_point` is used as a distance. The content follows it: 10 to the right
    // lowers the position by 10.
    SetScrollPos({position.width - args.mouse_point.x, position.height - args.mouse_point.y});
  } else if (args.type == kEventScrollWheel) {
    ScrollByWheel(static_cast<int>(args.wparam));
  } else if (args.type != kEventKeyDown || !ScrollByKey(args.key)) {
    // A key that scrolls is used up even at the end of the range; other keys go on to Box.
    Box::HandleMessage(args);
  }
}

void ScrollableBox::ScrollByWheel(int delta) {
  if (IsUsable(vertical_bar_)) {
    // LineUp and LineDown take a positive distance, so the sign chooses the direction and is then
    // dropped. Sideways, each turn is one fixed step.
    delta > 0 ? LineUp(delta) : LineDown(-delta);
  } else {
    delta > 0 ? LineLeft() : LineRight();
  }
}

bool ScrollableBox::ScrollByKey(int key) {
  // The same keys scroll sideways when there is nothing to scroll vertically.
  const bool vertical = IsUsable(vertical_bar_);
  switch (key) {
    case platform::kKeyPageUp:
      vertical ? PageUp() : PageLeft();
      return true;
    case platform::kKeyPageDown:
      vertical ? PageDown() : PageRight();
      return true;
    case platform::kKeyHome:
      vertical ? HomeUp() : HomeLeft();
      return true;
    case platform::kKeyEnd:
      vertical ? EndDown() : EndRight();
      return true;
    case platform::kKeyUp:
      vertical ? LineUp() : LineLeft();
      return true;
    case platform::kKeyDown:
      vertical ? LineDown() : LineRight();
      return true;
    default:
      return false;
  }
}

// Those that show while the pointer is over the box. One that is pressed stays until it is released.
void ScrollableBox::ShowHiddenBars(bool show) {
  for (ScrollBar* bar : {vertical_bar_.get(), horizontal_bar_.get()}) {
    // A pressed bar is passed over in both directions; its ButtonUp hides it if the pointer is
    // outside by then.
    if (!bar || !bar->IsUsable() || !bar->IsAutoHide() || !bar->IsEnabled() || bar->IsMouseFocused()) continue;
    if (bar->IsVisible() != show) bar->SetFadeVisible(show);
  }
}

bool ScrollableBox::MouseEnter(const EventArgs& args) {
  if (!Box::MouseEnter(args)) return false;
  ShowHiddenBars(true);
  return true;
}

bool ScrollableBox::MouseLeave(const EventArgs& args) {
  // Where Box refuses the change, the bars stay as they are.
  if (!Box::MouseLeave(args)) return false;
  ShowHiddenBars(false);
  return true;
}

}  // namespace ui
