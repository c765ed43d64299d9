/*
 * Turns a mouse drag into signed pixel steps. A press stores the grip, each move reports how far
 * the bar is from it, and release or cancel ends the drag. The code here does not move the bar:
 * the callback has to, or the same distance is reported again.
 */
#include "ui/framework/splitter.h"

#include "ui/framework/window.h"

namespace ui {

Splitter::Splitter() {
  SetCursorType(kCursorSizeWE);
}

void Splitter::TellDrag(bool dragged) {
  // Called through a copy, since the callback may destroy this object and dragged_ with it.
  const auto callback = dragged_;
  if (callback) callback(dragged);
}

void Splitter::HandleMessage(const EventArgs& args) {
  if (args.type != kEventMouseMove || !IsMouseFocused() || !window_) return Control::HandleMessage(args);
  const WeakFlag alive = GetWeakFlag();
  // Without this the position below could be older than the widths set for the last move.
  window_->PlaceNow();  // several moves can come before the next paint
  if (alive.expired()) return;
  // Pressed 3 pixels inside a bar at 200, with the pointer now at 210: 210 - 3 - 200 = 7 to the
  // right.
  const int way = args.mouse_point.x - grip_ - GetPosWithScrollOffset().left;
  const auto callback = moved_;
  if (way != 0 && callback) callback(way);
}

bool Splitter::ButtonDown(const EventArgs& args) {
  if (!Control::ButtonDown(args)) return false;
  grip_ = args.mouse_point.x - GetPosWithScrollOffset().left;
  TellDrag(true);
  return true;
}

bool Splitter::ButtonUp(const EventArgs& args) {
  const bool was_dragged = IsMouseFocused();
  const bool over = Control::ButtonUp(args);
  if (was_dragged) TellDrag(false);
  return over;
}

void Splitter::CancelPress() {
  const bool was_dragged = IsMouseFocused();
  Control::CancelPress();
  if (was_dragged) TellDrag(false);
}

}  // namespace ui
