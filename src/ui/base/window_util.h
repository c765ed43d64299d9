#pragma once

#include <cstdint>

#include "platform/window/events.h"
#include "ui/framework/geometry.h"

// What many windows need. UI thread.
namespace ui {

// Where a window is created before it is sized and centred: the middle of `window`, or for 0 the pointer. Empty.
Rect CalcPopupAnchor(platform::WindowId window);
Rect GetMonitorWorkArea(platform::WindowId window);  // 0: of the monitor under the pointer

}  // namespace ui
