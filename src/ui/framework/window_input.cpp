#include <algorithm>

#include "shared/utf8.h"
#include "ui/framework/box.h"
#include "ui/framework/focus_order.h"
#include "ui/framework/timer_manager.h"
#include "ui/framework/tool_tip.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kToolTipMs = 500;
constexpr uint32_t kHeldButtons = kHeldLeft | kHeldRight;

uint32_t GetHeld(const platform::PointerEvent& event) {
  return GetKeyState(event.modifiers) | kHeldLeft * event.left_held | kHeldRight * event.right_held;
}

// A text, or a list by one of its rows. Who presses a button goes on typing where he was.
bool TakesKeys(const Control* pressed) {
  for (const Control* control = pressed; control; control = control->GetParent()) {
    if (control->TakesKeys()) return true;
    if (control->TakesTab()) return false;
  }
  return false;
}

}  // namespace

// Filters.

bool Window::AddMessageFilter(IUIMessageFilter* filter) {
  filters_.push_back(filter);
  return true;
}

bool Window::RemoveMessageFilter(IUIMessageFilter* filter) {
  const auto found = std::find(filters_.begin(), filters_.end(), filter);
  if (found == filters_.end()) return false;
  filters_.erase(found);
  return true;
}

// True: a filter took the event, or destroyed the window. Filters may go during the call.
template <class Event>
bool Window::IsFiltered(bool (IUIMessageFilter::*function)(const Event&), const Event& event) {
  const WeakFlag alive = GetWeakFlag();
  const std::vector<IUIMessageFilter*> filters = filters_;
  for (IUIMessageFilter* filter : filters) {
    if (std::find(filters_.begin(), filters_.end(), filter) == filters_.end()) continue;
    if ((filter->*function)(event) || alive.expired()) return true;
  }
  return false;
}

// Pointer.

Control* Window::FindControlAtPoint(Point point) const {
  const auto any = [](Control*) { return true; };
  return root_ ? root_->FindControl(any, point, kFindVisible | kFindHitTest | kFindTopFirst) : nullptr;
}

bool Window::OnPointer(const platform::PointerEvent& event) {
  using platform::PointerEvent;
  if (event.type == PointerEvent::kLeave) {
    Hover(nullptr);
    return true;
  }
  key_state_ = GetHeld(event);
  if (IsFiltered(&IUIMessageFilter::OnPointer, event)) return true;
  mouse_ = event.position;
  switch (event.type) {
    case PointerEvent::kMove:
      MovePointer(event.area);
      return true;
    case PointerEvent::kUp:
      ReleaseButton(event.button);
      return true;
    default:  // a press: on the frame it is for the desktop, which moves or sizes the window
      if (event.area == platform::HitArea::kClient) return PressButton(event);
      // The desktop would maximise the window, whose size is fixed without a frame to drag.
      return event.type == PointerEvent::kDoubleClick && size_box_ == Rect();
  }
}

// The control that is pressed hears the moves; entering and leaving follow the pointer.
void Window::MovePointer(platform::HitArea area) {
  const WeakFlag alive = GetWeakFlag();
  const bool is_client = area == platform::HitArea::kClient;
  Hover(is_client || capture_ ? FindControlAtPoint(mouse_) : nullptr);
  if (alive.expired()) return;
  if (Control* control = capture_ ? capture_ : hover_) control->SendEvent(kEventMouseMove);
  if (alive.expired() || capture_) return;
  if (hover_) {
    hover_->SendEvent(kEventSetCursor);
  } else if (is_client || area == platform::HitArea::kCaption) {
    platform::SetCursor(handle_, platform::Cursor::kArrow);
  }
}

void Window::Hover(Control* control) {
  hover_ = control;
  if (control == entered_) return;
  const WeakFlag alive = GetWeakFlag();
  const WeakReference<Control> entered(control);
  ScheduleToolTip(control);
  if (Control* left = std::exchange(entered_, nullptr)) left->SendEvent(kEventMouseLeave);
  if (alive.expired() || !entered || hover_ != control) return;
  entered_ = control;
  control->SendEvent(kEventMouseEnter);
}

void Window::UpdateHover() {
  if (hover_) Hover(FindControlAtPoint(mouse_));
}

bool Window::PressButton(const platform::PointerEvent& event) {
  const WeakFlag alive = GetWeakFlag();
  ScheduleToolTip(nullptr);
  SetKeysUsed(false);
  if (event.button == platform::Button::kMiddle) return true;
  const bool stays_in_view = platform::IsViewFocused(handle_) && !TakesKeys(FindControlAtPoint(mouse_));
  if (stays_in_view) {
    if (platform::GetActiveWindow() != handle_) platform::ActivateWindow(handle_);
  } else if (platform::GetFocusedWindow() != handle_) {
    platform::FocusWindow(handle_);
  }
  if (!alive.expired()) CancelPress();  // that of the other button
  if (alive.expired()) return true;
  const bool again = event.type == platform::PointerEvent::kDoubleClick;
  pressed_ = event.button;
  capture_ = FindControlAtPoint(mouse_);
  if (capture_ && !again && !stays_in_view && capture_->TakesFocusByClick()) capture_->SetFocus();
  if (alive.expired() || !capture_) return true;
  const bool right = event.button == platform::Button::kRight;
  capture_->SendEvent(right ? kEventRButtonDown : again ? kEventPressAgain : kEventButtonDown);
  return true;
}

void Window::ReleaseButton(platform::Button button) {
  if (button != pressed_) return;
  // A press may come without a move: from a finger, after a drop, or after a window manager has taken it first and made
  // the pointer leave. The control lights up, so it has to hear the next leaving.
  const WeakFlag alive = GetWeakFlag();
  if (capture_) Hover(FindControlAtPoint(mouse_));
  Control* const control = alive.expired() ? nullptr : std::exchange(capture_, nullptr);
  if (!control) return;
  if (button == platform::Button::kRight) {
    control->SendEvent(kEventContextMenu, 0, reinterpret_cast<intptr_t>(control));
  } else {
    control->SendEvent(kEventButtonUp);
  }
}

// Nothing is activated: the button went up somewhere else, or the window is about to go.
void Window::CancelPress() {
  const WeakReference<Control> pressed(std::exchange(capture_, nullptr));
  const bool is_left = pressed_ == platform::Button::kLeft;
  if (pressed) pressed->CancelPress();
  if (pressed && is_left) pressed->TellReleasedOutside();
}

void Window::OnCaptureLost() {
  const std::vector<IUIMessageFilter*> filters = filters_;
  for (IUIMessageFilter* filter : filters) {
    if (std::find(filters_.begin(), filters_.end(), filter) != filters_.end()) filter->OnCaptureLost();
  }
  CancelPress();
}

bool Window::OnWheel(const platform::WheelEvent& event) {
  key_state_ = (key_state_ & kHeldButtons) | ui::GetKeyState(event.modifiers);
  if (IsFiltered(&IUIMessageFilter::OnWheel, event)) return true;
  mouse_ = event.position;
  if (Control* control = FindControlAtPoint(mouse_)) control->SendEvent(kEventScrollWheel, event.delta);
  return true;
}

// Without a sender: nobody's own callbacks are meant. What a finger drags by the frame is the window.
bool Window::OnPan(const platform::PanEvent& event) {
  if (event.movement == Point() && HitTest(event.position) != platform::HitArea::kClient) return false;
  Control* const control = FindControlAtPoint(event.position);
  if (!control || event.movement == Point()) return control;
  EventArgs args;
  args.type = kEventPan;
  args.mouse_point = event.movement;
  control->HandleMessageTemplate(args);
  return true;
}

// Keys.

bool Window::OnKey(const platform::KeyEvent& event) {
  key_state_ = (key_state_ & kHeldButtons) | ui::GetKeyState(event.modifiers);
  if (IsFiltered(&IUIMessageFilter::OnKey, event)) return true;
  if (!event.down) {
    if (Control* target = std::exchange(key_target_, nullptr)) target->SendEvent(kEventKeyUp, event.key, 0, event.key);
    return false;
  }
  if (event.key != platform::kKeyShift && event.key != platform::kKeyCtrl && event.key != platform::kKeyAlt) {
    SetKeysUsed(true);
  }
  if (!focus_) {
    if (event.key == platform::kKeyTab) MoveFocus(!event.modifiers.shift);
    return false;
  }
  constexpr int kKeyF10 = platform::kKeyF1 + 9;
  if (event.key == platform::kKeyMenu || (event.key == kKeyF10 && event.modifiers.shift)) {
    const Rect place = focus_->GetPosWithScrollOffset();
    mouse_ = {(place.left + place.right) / 2, (place.top + place.bottom) / 2};
    focus_->SendEvent(kEventContextMenu, 0, reinterpret_cast<intptr_t>(focus_));
    return true;
  }
  const WeakFlag alive = GetWeakFlag();
  Control* const target = key_target_ = focus_;
  target->SendEvent(event.modifiers.alt ? kEventSysKey : kEventKeyDown, event.key, event.repeated, event.key);
  return alive.expired() || focus_ != target;  // the text of this key is not for another control
}

bool Window::OnText(const platform::TextEvent& event) {
  if (IsFiltered(&IUIMessageFilter::OnText, event) || event.text.empty()) return true;
  const WeakFlag alive = GetWeakFlag();
  const std::string text = event.text;
  for (size_t position = 0; position < text.size() && !alive.expired() && focus_;) {
    const int character = static_cast<int>(shared::NextCharacter(text, &position));
    focus_->SendEvent(kEventChar, character, 0, character);
  }
  return true;
}

bool Window::OnComposition(const platform::CompositionEvent& event) {
  return IsFiltered(&IUIMessageFilter::OnComposition, event);
}

platform::TextAround Window::GetTextAround() {
  return focus_ ? focus_->GetTextAround() : platform::TextAround();
}

void Window::OnFocus(bool focused) {
  if (focused) return;
  key_state_ &= kHeldButtons;
  if (capture_ && !capture_->HoldsPress()) CancelPress();
}

void Window::OnShow(bool shown) {
  if (!shown) Hover(nullptr);
}

// The focus moves between our windows only, and is not taken from another program.
bool Window::LacksKeysFor(const Control& control) const {
  const platform::WindowId active = platform::GetActiveWindow();
  if (!active || platform::GetFocusedWindow() == handle_) return false;
  return active == handle_ ? !control.HandsKeysOn() : &control != focus_;
}

void Window::SetFocus(Control* control) {
  const WeakFlag alive = GetWeakFlag();
  const WeakReference<Control> next(control);
  if (control && LacksKeysFor(*control)) platform::FocusWindow(handle_);
  if (alive.expired()) return;
  if (next.get() == focus_) {
    if (next && next->HandsKeysOn()) SendEvent(focus_, kEventSetFocus);  // they may be in the window itself
    return;
  }
  KillFocus();
  if (alive.expired() || !next || next->GetWindow() != this || !next->IsVisible() || !next->IsEnabled()) return;
  focus_ = next.get();
  focus_->SendEvent(kEventFocusGained);
  if (!alive.expired() && focus_) SendEvent(focus_, kEventSetFocus);
}

void Window::KillFocus() {
  const WeakReference<Control> old(std::exchange(focus_, nullptr));
  if (old) old->SendEvent(kEventFocusLost);
  if (old) SendEvent(old.get(), kEventKillFocus);
}

// A callback that moved the focus has its way, also into a web view.
void Window::HandleRest(const EventArgs& args) {
  // An edit tells only of those that are not for its text. Otherwise Ctrl+Tab is for the window.
  const bool is_key = args.type == kEventKeyDown && args.key == platform::kKeyTab && !(args.key_state & kHeldCtrl);
  const bool is_tab = args.type == kEventTab || is_key;
  if (!is_tab || args.sender != focus_ || platform::GetFocusedWindow() != handle_) return;
  MoveFocus(!(args.key_state & kHeldShift));
}

void Window::MoveFocus(bool forward, const Control* from) {
  const WeakReference<Control> next(root_ ? FindNextTabStop(root_, from ? from : focus_, forward) : nullptr);
  if (!next) return;
  SetKeysUsed(true);  // an edit has taken the key itself
  next->SetFocusByKey();
}

// Tips.

void Window::ScheduleToolTip(Control* control) {
  if (tool_tip_) tool_tip_->Hide();
  tool_tip_timer_.Cancel();
  if (!control) return;
  const auto rest = [this] {
    const WeakFlag alive = GetWeakFlag();
    if (entered_) entered_->SendEvent(kEventMouseHover);
    if (!alive.expired() && entered_) UpdateToolTip(entered_);
  };
  TimerManager::GetInstance()->AddTimer(tool_tip_timer_.GetWeakFlag(), rest, kToolTipMs, 1);
}

void Window::UpdateToolTip(Control* control) {
  if (control != entered_ || !control->IsVisible() || !platform::IsVisible(handle_)) return;
  if (!tool_tip_) tool_tip_ = std::make_unique<ToolTip>(this);
  tool_tip_->Show(control->GetToolTipText(), control->GetToolTipWidth());
}

// Drags.

platform::DropEffect Window::OnDragOver(const platform::DragEvent& event) {
  mouse_ = event.position;
  const WeakFlag alive = GetWeakFlag();
  Control* const control = FindControlAtPoint(mouse_);
  if (control != drop_) {
    if (Control* left = std::exchange(drop_, control)) left->OnDragLeave();
    if (!alive.expired() && drop_) drop_->OnDragEnter(event);
  }
  return !alive.expired() && drop_ ? drop_->OnDragOver(event) : platform::DropEffect::kNone;
}

void Window::OnDragLeave() {
  if (Control* left = std::exchange(drop_, nullptr)) left->OnDragLeave();
}

platform::DropEffect Window::OnDrop(const platform::DragEvent& event) {
  mouse_ = event.position;
  Control* const control = std::exchange(drop_, nullptr);
  return control ? control->OnDrop(event) : platform::DropEffect::kNone;
}

}  // namespace ui
