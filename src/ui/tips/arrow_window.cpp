#include "ui/tips/arrow_window.h"

#include "platform/window/placement.h"
#include "platform/window/screen.h"
#include "ui/framework/box.h"

namespace ui {
namespace {

// Pixels, at every scale.
constexpr int kArrowLength = 41, kArrowDepth = 22;
constexpr int kArrowTip = 20;      // from its beginning
constexpr int kArrowFromEnd = 22;  // of its edge
constexpr int kFrame = 21;         // around the content: shadow and arrow

constexpr int64_t kHoverCheckMs = 2000;
constexpr const char* kArrowImages[] = {"angle_left.png", "angle_top.png", "angle_right.png", "angle_bottom.png"};

}  // namespace

ArrowWindow::ArrowWindow(Direction direction, Position position) : direction_(direction), position_(position) {
  SetShadowAttached(false);
}

WindowId ArrowWindow::Create(const WindowOptions& options) {
  WindowOptions own = options;
  own.kind = WindowOptions::kTool;
  own.translucent = true;
  return WindowEx::Create(own);
}

// Without a compositor the frame would be black. Then a line is all that is left of it, and the content stays in place.
void ArrowWindow::InitWindow() {
  content_box_ = FindControl<Box>("main_content");
  arrow_ = FindControl("arrow");
  if (!IsComposited()) {
    FindControl("box_content")->SetClass("bare");
    arrow_->SetVisible(false);
  }
  InitContent();
  InitData();
}

int ArrowWindow::GetMissingFrame() const {
  return IsComposited() ? 0 : kFrame - 1;
}

Size ArrowWindow::GetSizeWithFrame() const {
  const Size size = GetInitSize();
  return {size.width + 2 * GetMissingFrame(), size.height + 2 * GetMissingFrame()};
}

void ArrowWindow::UpdateArrow() {
  arrow_->SetMargin(0, 0, 0, 0);  // or it would count in the size
  const bool at_side = IsArrowAtSide();
  arrow_->SetFixedWidth(at_side ? kArrowDepth : kArrowLength);
  arrow_->SetFixedHeight(at_side ? kArrowLength : kArrowDepth);
  arrow_->SetHorAlignment(direction_ == kRight ? Control::kAlignEnd : Control::kAlignBegin);
  arrow_->SetVerAlignment(direction_ == kBottom ? Control::kAlignEnd : Control::kAlignBegin);
  arrow_->SetBkImage(kArrowImages[direction_]);

  const Size size = GetSizeWithFrame();
  const int room = (at_side ? size.height : size.width) - kArrowLength;
  int offset = 0;
  if (position_ == (at_side ? kNearTop : kNearLeft)) offset = kArrowFromEnd;
  if (position_ == (at_side ? kNearBottom : kNearRight)) offset = room - kArrowFromEnd;
  if (position_ == kCenter) offset = room / 2;
  arrow_->SetMargin(at_side ? 0 : offset, at_side ? offset : 0, 0, 0);
}

void ArrowWindow::PlaceAt(const Rect& target) {
  const Size size = GetSizeWithFrame();
  const Rect arrow = arrow_->GetMargin(true);
  Point at{target.left + target.width() / 2 - arrow.left - kArrowTip,
           target.top + target.height() / 2 - arrow.top - kArrowTip};
  if (direction_ == kLeft) at.x = target.right;
  if (direction_ == kRight) at.x = target.left - size.width;
  if (direction_ == kTop) at.y = target.bottom;
  if (direction_ == kBottom) at.y = target.top - size.height;
  // On a small screen the content stays whole, wherever the arrow points then.
  constexpr Rect kEdges{kFrame - 1, kFrame - 1, kFrame - 1, kFrame - 1};
  const Rect content = Deflate({at.x, at.y, at.x + size.width, at.y + size.height}, kEdges);
  const Rect shown = platform::MoveInto(platform::GetMonitorAt(target).work_area, content);
  SetPos(IsComposited() ? Inflate(shown, kEdges) : shown, true);
}

void ArrowWindow::ShowAt(const Rect& target, bool show, platform::Show how) {
  UpdateArrow();
  PlaceAt(target);
  ShowWindow(show, how);
}

void ArrowWindow::CloseWindowAfter(int64_t ms) {
  close_timer_.Start(ms, [this] {
    const bool hovered = platform::IsVisible(GetHandle()) && GetPos(true).Contains(platform::GetCursorPosition());
    hovered ? CloseWindowAfter(kHoverCheckMs) : Close(1);
  });
}

// The second click may have come before the focus did, and on a busy machine it is heard of late. When each of them has
// opened one, the first may never have had the focus that it could lose.
void ArrowWindow::HoldFocus() {
  constexpr int64_t kDoubleClickMs = 400, kLateMs = 100;
  hold_timer_.Start(kDoubleClickMs, [this] {
    hold_timer_.Start(kLateMs, [this] {
      const WindowId active = platform::GetActiveWindow();
      if (active && active != GetHandle() && active != platform::GetOwner(GetHandle())) OnFocus(false);
    });
    TakesFocusBack();
  });
}

bool ArrowWindow::TakesFocusBack() {
  if (!hold_timer_.IsRunning() || platform::GetActiveWindow() != platform::GetOwner(GetHandle())) return false;
  ActivateWindow();
  return true;
}

void ArrowWindow::OnFocus(bool focused) {
  if (!focused) Close(1);
  WindowEx::OnFocus(focused);
}

void ArrowWindow::Destroy() {
  hold_timer_.Stop();
  WindowEx::Destroy();
}

}  // namespace ui
