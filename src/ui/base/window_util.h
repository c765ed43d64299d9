#pragma once

#include <cstdint>
#include <functional>

#include "platform/window/events.h"
#include "ui/framework/geometry.h"

// What many windows need. UI thread.
namespace ui {

class Control;
class SupportWeakCallback;
class Window;

// Where a window is created before it is sized and centred: the middle of `window`, or for 0 the pointer. Empty.
Rect CalcPopupAnchor(platform::WindowId window);
Rect GetMonitorWorkArea(platform::WindowId window);  // 0: of the monitor under the pointer
Size FitSizeToWorkArea(int width, int height);       // what does not fit under the pointer becomes 90 % of the room

int GetSystemDpi();
double GetDpiScale(int dpi);

// Tells a popup, once the focus has settled, whether what it belongs to still has it. Nothing when either is gone.
class FocusDepend {
 public:
  using Callback = std::function<void(bool focused)>;
  static void DependOnControl(Control* control, SupportWeakCallback* popup, Callback callback);
  static void DependOnWindow(Window* window, SupportWeakCallback* popup, Callback callback);
};

// Of the chips of recipients.
struct OleColors {
  uint32_t ground, normal_fill, selected_fill, normal_text, selected_text;
};
OleColors GetOleColors();

// A window with an editor that inserts the clipboard's picture itself.
class BitmapPasteTarget {
 public:
  virtual ~BitmapPasteTarget() = default;
  virtual void PasteBitmap() = 0;
};
// For a paste in a web view of this window. False: the clipboard has something better than a picture, which the page
// takes.
bool HandleBitmapPaste(platform::WindowId window);

}  // namespace ui
