#include "ui/utils/window_util.h"

#include "platform/window/screen.h"
#include "platform/window/window.h"
#include "ui/framework/dpi_awareness.h"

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

Size FitSizeToWorkArea(int width, int height) {
  const Rect area = GetMonitorWorkArea(0);
  const auto fit = [](int length, int room) { return length < room ? length : room * 9 / 10; };
  return {fit(width, area.width()), fit(height, area.height())};
}

int GetSystemDpi() {
  return GetPrimaryMonitorDpi();
}

double GetDpiScale(int dpi) {
  return dpi / 96.0;
}

}  // namespace ui
