#pragma once

#include <cstdint>
#include <vector>

#include "platform/window/events.h"

namespace platform {

struct Monitor {
  Rect rect, work_area;
  int dpi = 96;
};
std::vector<Monitor> GetMonitors();      // the primary one first
Monitor GetMonitorAt(const Rect& rect);  // the nearest

Point GetCursorPosition();
bool IsHeld(Button button);
bool IsCapsLockOn();
int64_t GetIdleMs();  // since the last input of the user, to any program

bool HasTouchScreen();
bool HasCompositor();          // without one translucent windows have black edges
bool IsFullScreenAppActive();  // of another program

}  // namespace platform
