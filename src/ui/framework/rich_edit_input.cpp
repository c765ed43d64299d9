/*
 * Brings focus, keys and the pointer to the text engine. Gaining the focus adds the edit as a
 * message filter of its window, so keys, typed text and compositions arrive in OnKey, OnText and
 * OnComposition; losing it removes the filter. Pointer events come through HandleMessage and are
 * passed on in the coordinates of the text. Handlers that run on the way may destroy the edit, so
 * members are not touched afterwards without asking a weak flag.
 */
#include "platform/window/screen.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/timer_manager.h"

namespace ui {
namespace {

constexpr int kDragScrollMs = 50;

}  // namespace

// Focus.

void RichEdit::TakeFocus() {
  // Set first, because the calls below ask whether the edit has the focus.
  focused_ = true;
  window_->AddMessageFilter(this);
  UpdateInputMethod();
  ApplyColors();
  if (window_->GetCaptureControl() == this) {
    ShowCaret();  // what is being clicked stays where it is
  } else {
    ScrollToCaret();
  }
}

bool RichEdit::GiveUpFocus() {
  const WeakFlag alive = GetWeakFlag();
  // What the input method shows so far becomes text.
  platform::SetInputMethod(window_->GetHandle(), false);
  if (alive.expired()) return false;
  // An empty composition ends one that is still open. It has to come while the edit has the focus,
  // or HasKeys would refuse it; for the same reason the filter is removed only afterwards.
  if (composing_) OnComposition({});
  window_->RemoveMessageFilter(this);
  focused_ = false;
  blink_.Cancel();
  ApplyColors();
  // Comes last, as the selection callback may destroy the edit; the return value tells the caller.
  if (deselects_ && IsEnabled()) SetSelNone();
  return !alive.expired();
}

void RichEdit::UpdateInputMethod() {
  // Does nothing without the focus, since the setting belongs to the whole window; TakeFocus calls
  // this again.
  if (window_ && IsFocused()) platform::SetInputMethod(window_->GetHandle(), !password_ && !read_only_ && !no_space_);
}

void RichEdit::SetFocusByKey() {
  const WeakFlag alive = GetWeakFlag();
  ScrollableBox::SetFocusByKey();
  if (!alive.expired() && IsFocused() && !multi_line_) SetSelAll();
}

// Keys.

bool RichEdit::OnKey(const platform::KeyEvent& event) {
  if (!event.down || !HasKeys()) return false;
  const platform::Modifiers& held = event.modifiers;
  // Without `return_with_ctrl_` plain Enter raises the event and Ctrl+Enter goes on to the engine;
  // with it the two change places. Shift+Enter goes to the engine in both cases. A held key is
  // swallowed after its first event, so one press does not send twice.
  if (event.key == platform::kKeyReturn && want_return_ && !held.shift && held.ctrl == return_with_ctrl_) {
    if (!event.repeated) window_->SendEvent(this, kEventReturn);
    return true;
  }
  // Out of a text that takes tabs lead Ctrl+Tab and Shift+Tab.
  const bool takes_tab = want_tab_ && !read_only_;
  if (event.key == platform::kKeyTab && !held.alt && (takes_tab || !held.ctrl)) {
    // If the edit takes no tabs, Tab and Shift+Tab both raise the event, while Ctrl+Tab goes to
    // the engine.
    if (takes_tab && !held.ctrl && !held.shift) return ShowWhenTyped([this] { return engine_.OnText({"\t"}); });
    window_->SendEvent(this, kEventTab);
    return true;
  }
  return ShowWhenTyped([&] { return engine_.OnKey(event); });
}

// Nobody types where nothing is seen.
bool RichEdit::ShowWhenTyped(const std::function<bool()>& type) {
  // Typing may run a handler that destroys the edit; then just the local result is used.
  const WeakFlag alive = GetWeakFlag();
  const bool typed = type();
  if (typed && !alive.expired()) ScrollIntoView();
  return typed;
}

bool RichEdit::OnText(const platform::TextEvent& event) {
  if (!HasKeys()) return false;
  std::string text = event.text;
  // Works on bytes. With `number_only_` "12 a3" becomes "123", and characters beyond ASCII vanish
  // whole, as none of their UTF-8 bytes is a digit.
  std::erase_if(text, [this](char c) { return (number_only_ && (c < '0' || c > '9')) || (no_space_ && c == ' '); });
  // Text of which nothing is left counts as handled, so the window does not use it otherwise. If
  // it was to replace something, the engine still has to be told.
  if (text.empty() && event.replaced == 0) return true;
  ShowWhenTyped([&] { return engine_.OnText({text, event.replaced_from, event.replaced}); });
  return true;
}

bool RichEdit::OnComposition(const platform::CompositionEvent& event) {
  if (!HasKeys()) return false;
  // PaintText hides the prompt by this, and GiveUpFocus learns from it that a composition is open.
  composing_ = !event.text.empty();
  return engine_.OnComposition(event);
}

// Not of a password, which no input method may learn.
platform::TextAround RichEdit::GetTextAround() const {
  constexpr int kEnough = 200;
  if (password_ || read_only_) return {};
  int from = 0, to = 0;
  GetSel(&from, &to);
  return {engine_.GetRange(from - kEnough, from), engine_.GetRange(from, to), engine_.GetRange(to, to + kEnough)};
}

// Pointer.

void RichEdit::HandleMessage(const EventArgs& args) {
  // Events of other controls, and those of the mouse while it is disabled, are left to the base
  // class.
  if (args.sender != this || (IsMouseEvent(args.type) && !IsMouseEnabled())) return ScrollableBox::HandleMessage(args);
  const bool pressed = window_ && window_->GetCaptureControl() == this;
  switch (args.type) {
    case kEventFocusGained:
      TakeFocus();
      return ScrollableBox::HandleMessage(args);
    case kEventFocusLost:
      // When the edit is gone the base class must not run on it.
      if (GiveUpFocus()) ScrollableBox::HandleMessage(args);
      return;
    case kEventButtonDown:
    case kEventPressAgain:
    case kEventRButtonDown:
      if (IsEnabled()) Press(args);
      return;
    case kEventMouseMove:
      if (pressed) SelectTo(args.mouse_point);
      return;
    case kEventButtonUp:
      CancelPress();
      return;
    case kEventContextMenu:
      if (IsMenuUsed()) ScrollableBox::HandleMessage(args);
      return;
    case kEventScrollWheel:
      if (!(args.key_state & kHeldCtrl)) ScrollableBox::HandleMessage(args);
      return;
    case kEventKeyDown:  // the filter has seen them; they are not for a list around the edit
    case kEventKeyUp:
    case kEventChar:
    case kEventSysKey:
      return;
    default:
      ScrollableBox::HandleMessage(args);
  }
}

void RichEdit::Press(const EventArgs& args) {
  using platform::PointerEvent;
  const bool again = args.type == kEventPressAgain;
  std::string data;
  // A press on a link neither moves the caret nor starts a selection. The handler may destroy the
  // edit, so nothing follows the event.
  if (args.type == kEventButtonDown && GetLinkAtPoint(args.mouse_point, &data)) {
    window_->SendEvent(this, kEventLinkClick);
    return;
  }
  // In a text that is only read, a second press selects everything; elsewhere the engine treats it
  // as a double click.
  if (again && read_only_) return SetSelAll();
  if (args.type == kEventButtonDown) {
    // The text scrolls on while the pointer rests beside it.
    const auto scroll_on = [this] {
      if (!ToWindow({scroll_.x, scroll_.y, scroll_.x + view_.width(), scroll_.y + view_.height()})
               .Contains(window_->GetMousePos())) {
        SelectTo(window_->GetMousePos());
      }
    };
    // Runs until CancelPress. Taking the new flag cancels the old one, so two timers never scroll
    // at once.
    TimerManager::GetInstance()->AddTimer(drag_scroll_.CancelAndGetWeakFlag(), scroll_on, kDragScrollMs, -1);
  }
  const auto button = args.type == kEventRButtonDown ? platform::Button::kRight : platform::Button::kLeft;
  engine_.OnPointer({.type = again ? PointerEvent::kDoubleClick : PointerEvent::kDown,
                     .button = button,
                     .position = ToText(args.mouse_point),
                     .modifiers = {.shift = (args.key_state & kHeldShift) != 0}});
}

void RichEdit::SelectTo(Point point) {
  // Used by mouse moves and by the timer of Press alike: a pointer resting outside extends the
  // selection as if it had moved.
  engine_.OnPointer({.type = platform::PointerEvent::kMove, .left_held = true, .position = ToText(point)});
}

void RichEdit::CancelPress() {
  // Serves the release of a button as well as a press that is broken off, so the timer stops in
  // both cases.
  drag_scroll_.Cancel();
  engine_.OnPointer({.type = platform::PointerEvent::kUp, .button = platform::Button::kLeft});
}

CursorType RichEdit::GetCursorType() const {
  if (!IsEnabled() || !window_) return ScrollableBox::GetCursorType();
  std::string data;
  return GetLinkAtPoint(window_->GetMousePos(), &data) ? kCursorHand : kCursorText;
}

}  // namespace ui
