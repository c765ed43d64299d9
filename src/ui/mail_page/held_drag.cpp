/*
 * Turns pointer events into a drag through four states, where the timer leads from pressed to
 * armed, the first long enough move to dragging, and End from any state back to idle.
 */
#include "ui/mail_page/held_drag.h"

#include <algorithm>
#include <cstdlib>

namespace ui {

bool HeldDrag::OnPointer(const platform::PointerEvent& event) {
  constexpr int64_t kHoldMs = 200;
  constexpr int kLeastWay = 4;
  const bool left = event.button == platform::Button::kLeft;
  if (event.type == platform::PointerEvent::kDown && left) {
    End(false);
    if (!PressAt(event.position)) return false;
    state_ = kPressed;
    pressed_ = event.position;
    arming_.Start(kHoldMs, [this] { state_ = kArmed; });
  } else if (event.type == platform::PointerEvent::kMove && state_ >= kArmed) {
    // The longer axis counts: after a press at (10, 10), (13, 12) gives 3 and is still a click,
    // (14, 10) gives 4 and drags.
    const int way = std::max(std::abs(event.position.x - pressed_.x), std::abs(event.position.y - pressed_.y));
    if (state_ == kArmed && way < kLeastWay) return false;  // a slow click
    state_ = kDragging;
    DragTo(event.position);
    return true;
  } else if (event.type == platform::PointerEvent::kUp && left) {
    End(true);
  }
  return false;  // also the release: the control that was pressed waits for it
}

void HeldDrag::OnCaptureLost() {
  End(false);
}

void HeldDrag::End(bool drop) {
  arming_.Stop();
  const bool dragged = state_ == kDragging;
  // Set before EndDrag, so that a capture lost during it does not end the drag twice.
  state_ = kIdle;
  if (dragged) EndDrag(drop);
}

}  // namespace ui
