/*
 * Takes the running timer as the mark of a first knock; its expiry does nothing.
 */
#include "ui/main_window/mouse_wheel_helper.h"

namespace ui {

void MouseWheelHelper::Knock() {
  constexpr int64_t kKnockMs = 50;
  if (!timer_.IsRunning()) return timer_.Start(kKnockMs, [] {});
  Reset();
  if (callback_) callback_();
}

}  // namespace ui
