#include "platform/base/time.h"
#include "ui/framework/box.h"
#include "ui/framework/control.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

platform::Cursor GetCursor(CursorType type, bool enabled) {
  if (type == kCursorText) return platform::Cursor::kText;
  if (type == kCursorSizeWE) return platform::Cursor::kSizeWE;
  return type == kCursorHand && enabled ? platform::Cursor::kHand : platform::Cursor::kArrow;
}

}  // namespace

void Control::SendEvent(EventType type, intptr_t wparam, intptr_t lparam, int key) {
  EventArgs args;
  args.type = type;
  args.sender = this;
  args.timestamp = static_cast<uint32_t>(platform::TicksMs());
  if (window_) args.mouse_point = window_->GetMousePos();
  args.key = key;
  if (window_) args.key_state = window_->GetKeyState();
  args.wparam = wparam;
  args.lparam = lparam;
  HandleMessageTemplate(args);
}

bool Control::RunOwnCallbacks(const EventArgs& args, const WeakFlag& alive) {
  for (EventCallbacks Control::*list : {&Control::attached_events_, &Control::xml_events_}) {
    bool go_on = (this->*list).Run(args.type, args, alive);
    if (alive.expired()) return false;
    if ((this->*list).Has(kEventAll)) go_on = (this->*list).Run(kEventAll, args, alive);  // whatever the others said
    if (!go_on || alive.expired()) return false;
  }
  return true;
}

void Control::HandleMessageTemplate(const EventArgs& args) {
  if (args.type >= kEventNone && args.sender == this && !RunOwnCallbacks(args, GetWeakFlag())) return;
  HandleMessage(args);
}

void Control::PassToParent(const EventArgs& args) {
  if (parent_) {
    parent_->HandleMessageTemplate(args);
  } else if (window_) {
    window_->HandleRest(args);
  }
}

bool Control::IsUnderPointer() const {
  const Control* control = window_ ? window_->GetHoverControl() : nullptr;
  while (control && control != this) control = control->GetParent();
  return control != nullptr;
}

void Control::HandleMessage(const EventArgs& args) {
  if (IsMouseEvent(args.type) && !IsMouseEnabled()) return PassToParent(args);
  switch (args.type) {
    case kEventSetCursor:
      if (window_) platform::SetCursor(window_->GetHandle(), GetCursor(GetCursorType(), IsEnabled()));
      return;
    case kEventFocusGained:
    case kEventFocusLost:
      focused_ = args.type == kEventFocusGained;
      Invalidate();
      break;
    case kEventContextMenu:
      if (!IsEnabled() || !menu_) break;
      if (window_) window_->SendEvent(this, kEventMenu, args.wparam, args.lparam);
      return;
    // A box is entered and left with all that is in it.
    case kEventMouseEnter:
      if (args.sender != this && window_ && !IsUnderPointer()) return;
      MouseEnter(args);
      break;
    case kEventMouseLeave:
      if (args.sender != this && window_ && IsUnderPointer()) return;
      MouseLeave(args);
      break;
    case kEventButtonDown:
    case kEventPressAgain:
      ButtonDown(args);
      return;
    case kEventButtonUp:
      ButtonUp(args);
      return;
    default:
      break;
  }
  PassToParent(args);
}

bool Control::MouseEnter(const EventArgs&) {
  if (!IsEnabled() || state_ != kStateNormal) return false;
  state_ = kStateHot;
  if (!animations_.FindPlayer(kAnimateHot)) hot_alpha_ = 255;
  animations_.HotFadeIn();
  Invalidate();
  return true;
}

bool Control::MouseLeave(const EventArgs&) {
  if (!IsEnabled() || state_ != kStateHot) return false;
  state_ = kStateNormal;
  if (!animations_.FindPlayer(kAnimateHot)) hot_alpha_ = 0;
  animations_.HotFadeOut();
  Invalidate();
  return true;
}

bool Control::ButtonDown(const EventArgs&) {
  if (!IsEnabled()) return false;
  state_ = kStatePushed;
  SetMouseFocused(true);
  Invalidate();
  return true;
}

bool Control::ButtonUp(const EventArgs& args) {
  if (!IsMouseFocused()) return false;
  SetMouseFocused(false);
  if (!IsEnabled()) return false;
  const bool over = IsPointInWithScrollOffset(args.mouse_point);
  SetState(over ? kStateHot : kStateNormal);
  if (over) Activate();
  return over;
}

void Control::TellReleasedOutside() {
  EventArgs args;
  args.type = kEventButtonUp;
  args.sender = this;
  args.timestamp = static_cast<uint32_t>(platform::TicksMs());
  args.mouse_point = {-1, -1};
  RunOwnCallbacks(args, GetWeakFlag());
}

void Control::CancelPress() {
  if (!IsMouseFocused()) return;
  SetMouseFocused(false);
  if (IsEnabled()) SetState(kStateNormal);
}

}  // namespace ui
