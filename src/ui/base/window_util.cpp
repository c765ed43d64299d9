/*
 * Finds where a popup starts, as an empty rectangle at the middle of a window or at the pointer,
 * and the work area around it, for which the pointer's rectangle is widened to one pixel.
 */
#include "ui/base/window_util.h"

#include "platform/window/screen.h"
#include "platform/window/window.h"

namespace ui {
Rect CalcPopupAnchor(platform::WindowId window) {
  Point point = platform::GetCursorPosition();
  if (platform::IsWindow(window)) {
    const Rect rect = platform::GetRect(window);
    point = {rect.left + rect.width() / 2, rect.top + rect.height() / 2};
  }
  return {point.x, point.y, point.x, point.y};
}

Rect GetMonitorWorkArea(platform::WindowId window) {
  const Rect near = platform::IsWindow(window) ? platform::GetRect(window) : Inflate(CalcPopupAnchor(0), {0, 0, 1, 1});
  return platform::GetMonitorAt(near).work_area;
}

}  // namespace ui
