#include "ui/fields/drop_down_field.h"

#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "ui/fields/drop_down_window.h"
#include "ui/framework/window_builder.h"

namespace ui {

// Here and not in their skins, which are read last: a form may say otherwise.
FormField::FormField() {
  SetClass("form_field");
}

void FormField::SetEnabled(bool enabled) {
  ButtonBox::SetEnabled(enabled);
  SetMouseEnabled(enabled);
}

// With the focus it has the border that it has while it is open.
void FormField::PaintStatusImage(platform::Canvas* canvas) {
  const ControlState state = state_;
  if (IsFocused() && IsEnabled()) state_ = kStatePushed;
  ButtonBox::PaintStatusImage(canvas);
  state_ = state;
}

void FormField::BuildFrom(const std::string& skin) {
  BuildBoxFromXmlCached(this, skin);
  for (Control* child : items_) child->SetEnabled(IsEnabled());
}

Rect FormField::GetScreenPos(Point offset) const {
  const Point origin = platform::ToScreen(window_->GetHandle(), offset);
  return platform::Offset(GetPosWithScrollOffset(), origin.x, origin.y);
}

bool FormField::NotifyDropDown(bool open) {
  const WeakFlag alive = GetWeakFlag();
  window_->SendEvent(this, kEventNotify, kNotifyDropDown, open);
  return !alive.expired();
}

void DropDownField::DoInit() {
  arrow_ = FindSubControl("ctl_arrow");
}

void DropDownField::HandleMessage(const EventArgs& args) {
  const bool is_key = args.type == kEventKeyDown || args.type == kEventSysKey;
  if (args.type == kEventButtonDown || args.type == kEventPressAgain) {
    pressed_while_open_ = open_;
    if (platform::TicksMs() >= std::exchange(closing_press_, 0)) Activate();
  } else if (is_key && args.key == platform::kKeyDown) {
    Activate();
  } else {
    FormField::HandleMessage(args);
  }
}

// In a task, so that the press has ended here before another window takes the focus.
bool DropDownField::Activate() {
  if (open_ || !arrow_ || !IsActivatable()) return false;
  open_ = true;
  pressed_while_open_ = false;
  SetState(kStatePushed);
  arrow_->SetState(kStatePushed);
  open_task_.Start(1, [this] { DoOpen(); });
  return true;
}

void DropDownField::DoOpen() {
  if (!NotifyDropDown(true)) return;
  DropDownWindow* const drop_down = ShowDropDown();
  if (!drop_down) return DidClose();
  drop_down->AttachWindowClose([closed = ToWeakCallback([this] { DidClose(); })](const EventArgs&) {
    shared::PostTaskToMain(closed);
    return true;
  });
}

// A window manager moves the focus first and hands the press over a moment later. That press only closes.
void DropDownField::DidClose() {
  constexpr int64_t kHandOverMs = 100;
  const bool under_pointer = GetScreenPos().Contains(platform::GetCursorPosition());
  if (under_pointer && !pressed_while_open_) closing_press_ = platform::TicksMs() + kHandOverMs;
  open_ = false;
  if (IsEnabled()) {
    SetState(kStateNormal);
    arrow_->SetState(kStateNormal);
  }
  NotifyDropDown(false);
}

}  // namespace ui
