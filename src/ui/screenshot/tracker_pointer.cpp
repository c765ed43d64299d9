// What the pointer does in the screenshot window, and the bars and tips that follow it.
#include <cstdlib>

#include "platform/window/screen_capture.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/screenshot/canvas_container.h"
#include "ui/screenshot/placement.h"
#include "ui/screenshot/tool_settings.h"
#include "ui/screenshot/tracker_window.h"

namespace ui {
namespace {

constexpr int kClickSlack = 3;  // a hand that moves no more than this has clicked

// The huge limits let the control report the size it wants rather than one cut to the space at
// hand.
Size Measure(Control* control) {
  return control->EstimateSize({99999, 99999});
}

// One pixel wide and high, so that a point can be given where a monitor is looked up by rectangle.
Rect Around(Point point) {
  return {point.x, point.y, point.x + 1, point.y + 1};
}

// Margins place the control from the window's corner; a negative coordinate becomes 0.
void MoveTo(Control* control, Point corner) {
  control->SetMarginInPixels({std::max(corner.x, 0), std::max(corner.y, 0), 0, 0});
}

}  // namespace

bool TrackerWindow::OnPointer(const platform::PointerEvent& event) {
  using platform::PointerEvent;
  const Point point = event.position;
  // Over the controls the picture's own tip and size label go away, and the event is left to the
  // framework.
  if (event.type == PointerEvent::kLeave || IsForControls(point)) {
    ShowPointerTip(nullptr, point);
    FindControl("size_info")->SetVisible(false);
    // Right clicks are kept from the controls, but still count as handled.
    if (event.button != platform::Button::kRight) WindowEx::OnPointer(event);
    return true;
  }
  // The pointer has come from a control onto the picture. The framework hears nothing more of it,
  // so it is told of a leave to end the hover.
  if (GetHoverControl()) WindowEx::OnPointer({.type = PointerEvent::kLeave});
  if (event.type == PointerEvent::kMove) {
    // A drag is either the making of the selection or a press that the canvas has accepted; any
    // other move is a hover.
    state_ == kDragging || canvas_->IsPressed() ? OnDrag(event) : OnHover(point);
  } else if (event.button == platform::Button::kRight) {
    // The right button acts when it is let go, and not while the left one is held, so it cannot
    // break into a drag.
    if (event.type == PointerEvent::kUp && !event.left_held) OnRightRelease(point);
  } else if (event.button == platform::Button::kLeft) {
    if (event.type == PointerEvent::kUp) {
      OnRelease(point);
    } else if (event.type == PointerEvent::kDoubleClick && state_ == kSelected) {
      OnDoubleClick();
    } else {
      // A double click before there is a selection also lands here and counts as a plain press.
      OnPress(point);
    }
  }
  return true;
}

// Bars, menus and the text box. A press belongs to where it began.
bool TrackerWindow::IsForControls(Point point) const {
  // While a selection is being made, the canvas is pressed or the finish is pending, the pointer
  // stays with the picture even above a bar.
  if (state_ != kSelected || canvas_->IsPressed() || finish_on_release_) return false;
  const Control* const control = FindControlAtPoint(point);
  // A control with the capture keeps the pointer outside its own area too. The root and the canvas
  // count as picture.
  return GetCaptureControl() || (control && control != GetRoot() && control != canvas_);
}

void TrackerWindow::OnCaptureLost() {
  WindowEx::OnCaptureLost();
  // Must be cleared before OnRelease, which would otherwise finish the screenshot instead of just
  // ending the drag.
  finish_on_release_ = false;
  if (state_ == kDragging || canvas_->IsPressed()) OnRelease(press_);
}

// Where no window lies, the monitor is offered.
void TrackerWindow::DetectWindow(Point point) {
  // place_ turns window coordinates into screen ones and back: with place_.left at -1920, x 100 is
  // asked for as -1820.
  const Rect found = platform::GetForeignWindowAt({place_.left + point.x, place_.top + point.y});
  SetSelectionRect(found.empty() ? GetMonitorRect(Around(point)) : platform::Offset(found, -place_.left, -place_.top));
  FindControl("desktopmaskborder")->SetVisible(true);
}

void TrackerWindow::OnHover(Point point) {
  if (state_ == kDetecting) {
    platform::SetCursor(GetHandle(), platform::Cursor::kCross);
    DetectWindow(point);
    return ShowPointerTip("STRID_SCREENSHOT_SELECT_OR_QUIT_TIP", point);
  }
  const bool inside = selection_.Contains(point), draws = GetTool() != DrawInfo::kNone;
  // With a tool chosen no handle is hit, so the selection stays put while the user draws.
  hovered_ = draws ? screenshot::kNoHandle : canvas_->HitTestHandle(point);
  platform::SetCursor(GetHandle(), draws && inside ? platform::Cursor::kCross : screenshot::GetHandleCursor(hovered_));
  // kMiddle moves the selection without changing its size, so hovering there shows no size label.
  const bool on_handle = hovered_ != screenshot::kNoHandle && hovered_ != screenshot::kMiddle;
  on_handle ? UpdateSizeInfo(point) : FindControl("size_info")->SetVisible(false);
  ShowPointerTip(on_handle || inside ? nullptr : "STRID_SCREENSHOT_RESELECT_TIP", point);
}

void TrackerWindow::OnPress(Point point) {
  FindControl("ssmenu")->SetVisible(false);
  settings_->CloseFontList();
  // Brings hovered_, and while detecting also the selection, up to date for this very point, as
  // the steps below rely on them. The tip it may show is hidden again at once.
  OnHover(point);
  ShowPointerTip(nullptr, point);
  press_ = point;
  if (state_ == kDetecting) {
    // selection_ still holds the window found by OnHover, so a click without a drag selects that
    // window.
    state_ = kDragging;
    dragged_ = false;
    // Shows the size of the window found, before any drag.
    UpdateSizeInfo(point);
  } else if (canvas_->Press(point) && GetTool() == DrawInfo::kNone) {
    ShowBars(false);
    UpdateSizeInfo(point);
  }
}

void TrackerWindow::OnDoubleClick() {
  canvas_->CommitText();
  // The text is committed on the second press, but the picture is taken in OnRelease; a lost
  // capture in between calls it off.
  finish_on_release_ = true;
}

void TrackerWindow::OnDrag(const platform::PointerEvent& event) {
  const Point point = event.position;
  if (state_ == kSelected) {
    canvas_->Drag(point, event.modifiers.shift);
  } else {
    // From (100, 100) a move to (103, 102) is still a click, one to (104, 100) is a drag. The flag
    // stays set, so coming back to the start does not undo it.
    dragged_ |= std::max(std::abs(point.x - press_.x), std::abs(point.y - press_.y)) > kClickSlack;
    // Until then the detected window stays selected.
    if (!dragged_) return;
    SetSelectionRect(screenshot::SpanRect(press_, point));
    FindControl("desktopmaskborder")->SetVisible(false);
    canvas_->SetVisible(true);
  }
  if (GetTool() == DrawInfo::kNone) UpdateSizeInfo(point);
}

void TrackerWindow::OnRelease(Point point) {
  // The flag is cleared as it is read, before Finish runs.
  if (std::exchange(finish_on_release_, false)) return Finish("");
  // A release without a press of this round, as after a reselect, must not fix the selection.
  if (state_ == kDetecting) return;
  // Set before OnHover below, which would otherwise look for a window again and replace the
  // selection.
  state_ = kSelected;
  canvas_->Release();
  FindControl("desktopmaskborder")->SetVisible(false);
  canvas_->SetVisible(true);
  ShowBars(true);
  UpdateUndo();
  OnHover(point);
}

void TrackerWindow::OnRightRelease(Point point) {
  // The right button steps back by stages: it cancels before there is a selection, chooses anew
  // outside it, and opens the menu inside it.
  if (state_ != kSelected) return Cancel();
  if (!selection_.Contains(point)) return Reselect(point);
  if (canvas_->IsEditingText()) return;
  Control* const menu = FindControl("ssmenu");
  menu->SetVisible(true);
  MoveTo(menu, screenshot::PlaceContextMenu(GetMonitorRect(Around(point)), point, Measure(menu)));
}

// Bars and tips.

void TrackerWindow::ShowBars(bool shown) {
  Control *const toolbar = FindControl("toolbar"), *const settings = FindControl("boldcolor");
  Control* const caption = FindControl("captured_tip");
  toolbar->SetVisible(shown);
  caption->SetVisible(shown);
  if (!shown) return;
  const Rect screen = GetMonitorRect(selection_);
  const auto places = screenshot::PlaceBars(screen, selection_, Measure(toolbar), Measure(settings), ScaleInt(1));
  MoveTo(toolbar, places.toolbar);
  // The settings are moved but not shown here, because their visibility follows the tool and
  // belongs to ToolSettings.
  MoveTo(settings, places.settings);
  MoveTo(caption, screenshot::PlaceCaptionTip(screen, selection_, Measure(caption)));
}

void TrackerWindow::UpdateSizeInfo(Point point) {
  auto* const label = FindControl<Label>("size_info");
  // The text goes in before Measure, as the label's size depends on it.
  label->SetText(FormatString(GetStringById("STRID_SCREENSHOT_SIZE_INFO"), selection_.width(), selection_.height()));
  label->SetVisible(true);
  const Rect screen = GetMonitorRect(Around(point));
  MoveTo(label, screenshot::PlaceSizeLabel(screen, selection_, hovered_, point, Measure(label)));
}

void TrackerWindow::ShowPointerTip(const char* text_id, Point point) {
  auto* const tip = FindControl<Label>("mouse_tip");
  tip->SetVisible(text_id != nullptr);
  if (!text_id) return;
  tip->SetTextId(text_id);
  const Rect screen = GetMonitorRect(Around(point));
  MoveTo(tip, screenshot::PlacePointerTip(screen, point, Measure(tip)));
}

void TrackerWindow::UpdateUndo() {
  // The toolbar button and the menu row must agree. Nothing here watches the canvas, so this is
  // called after steps that may change its operations.
  for (const char* name : {"btn_undo", "undo"}) {
    FindControl(name)->SetEnabled(!canvas_->GetOperationManager().IsEmpty());
  }
}

// Monitors of different sizes leave parts of the window that nobody sees.
Rect TrackerWindow::GetMonitorRect(const Rect& near) const {
  const Rect monitor = platform::GetMonitorAt(platform::Offset(near, place_.left, place_.top)).rect;
  // The monitor is moved into window coordinates and cut to the window, so that nothing is placed
  // outside it.
  return platform::Intersect(platform::Offset(monitor, -place_.left, -place_.top), GetScreenRect());
}

}  // namespace ui
