#include "ui/base/window_util.h"

#include "platform/base/task_runner.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"

namespace ui {
namespace {

constexpr int kFocusSettledMs = 100;

template <class Task>
void WhenFocusHasSettled(SupportWeakCallback* target, SupportWeakCallback* popup, Task task) {
  platform::TaskRunner::Current()->PostDelayed(kFocusSettledMs,
                                               target->ToWeakCallback(popup->ToWeakCallback(std::move(task))));
}

}  // namespace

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

void FocusDepend::DependOnControl(Control* control, SupportWeakCallback* popup, Callback callback) {
  WhenFocusHasSettled(control, popup, [control, callback = std::move(callback)] { callback(control->IsFocused()); });
}

void FocusDepend::DependOnWindow(Window* window, SupportWeakCallback* popup, Callback callback) {
  WhenFocusHasSettled(window, popup, [window, callback = std::move(callback)] {
    callback(window->GetHandle() && platform::GetActiveWindow() == window->GetHandle());
  });
}

OleColors GetOleColors() {
  return {GetColorByName("sk_ole_bkgnd"), GetColorByName("sk_ole_bk_normal"), GetColorByName("sk_ole_bk_select"),
          GetColorByName("sk_ole_text_normal"), GetColorByName("sk_ole_text_select")};
}

bool HandleBitmapPaste(platform::WindowId window) {
  if (!ClipboardPrefersBitmap()) return false;
  if (auto* editor = dynamic_cast<BitmapPasteTarget*>(WindowsManager::GetInstance()->GetWindow(window))) {
    editor->PasteBitmap();
  }
  return true;
}

}  // namespace ui
