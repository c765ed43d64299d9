#pragma once

#include <string>

#include "platform/window/canvas.h"
#include "platform/window/events.h"
#include "platform/window/geometry.h"
#include "platform/window/image.h"

namespace platform {

// What a window tells its owner. A function that answers bool: true = taken. Any of them may destroy the window.
class WindowClient {
 public:
  virtual ~WindowClient() = default;
  virtual void OnPaint(Canvas* canvas, const Rect& dirty) = 0;  // what is there stays but in `dirty`
  virtual HitArea HitTest(Point position) { return HitArea::kClient; }
  virtual bool OnPointer(const PointerEvent& event) { return false; }
  virtual bool OnWheel(const WheelEvent& event) { return false; }
  virtual bool OnPan(const PanEvent& event) { return false; }
  virtual bool OnKey(const KeyEvent& event) { return false; }  // taken: no text follows from it
  virtual bool OnText(const TextEvent& event) { return false; }
  virtual bool OnComposition(const CompositionEvent& event) { return false; }
  virtual TextAround GetTextAround() { return {}; }  // the caret, in what has the focus
  virtual void OnCaptureLost() {}                    // the release of a held button will not come
  virtual void OnActivate(bool active) {}            // the window or something in it has the input
  virtual void OnFocus(bool focused) {}              // the window itself: a web view in it takes the focus away
  virtual void OnShow(bool shown) {}
  virtual void OnMove(Point screen) {}
  virtual void OnSize(Size size, WindowState state) {}
  virtual void OnScale(int dpi, const Rect& proposed) {}
  virtual void OnClose() {}    // somebody asks; nothing closes by itself
  virtual void OnDestroy() {}  // the last call; the number is invalid already
  virtual DropEffect OnDragOver(const DragEvent& event) { return DropEffect::kNone; }  // the first one is the entering
  virtual void OnDragLeave() {}
  virtual DropEffect OnDrop(const DragEvent& event) { return DropEffect::kNone; }
};

struct WindowOptions {
  enum Kind {
    kMain,  // stands in the task bar; with an owner: a dialog above it
    kTool,  // menus, lists, popups: not in the task bar
    kTip    // takes neither focus nor pointer
  } kind = kMain;
  WindowId owner = 0;
  bool topmost = false;
  bool takes_focus = true;    // false: showing it leaves the focus where it is
  bool takes_pointer = true;  // false: clicks go through
  bool translucent = false;   // the alpha of what is painted counts
  Rect rect;
  std::string title;
};
WindowId CreateWindow(WindowClient* client, const WindowOptions& options);  // hidden; 0: failed
void DestroyWindow(WindowId id);                                            // at once, owned ones first
bool IsWindow(WindowId id);
WindowId GetOwner(WindowId id);

enum class Show {
  kHide,
  kNormal,      // as it was before it was hidden or minimised, and active
  kNoActivate,  // the same, but the focus stays where it is
  kMaximized,
  kMinimized,
  kRestore  // from minimised to what it was before, from maximised to normal
};
void ShowWindow(WindowId id, Show how);
bool IsVisible(WindowId id);
WindowState GetState(WindowId id);
void ActivateWindow(WindowId id);  // brings it to the front, restored
WindowId GetActiveWindow();        // 0: another program's
void FocusWindow(WindowId id);     // keys go to the window, not to a web view in it
WindowId GetFocusedWindow();
bool IsViewFocused(WindowId id);  // a web view in it has the keys, or gets them with the window's next activation
void SetEnabled(WindowId id, bool enabled);  // false: no input, also for a web view in it
bool IsEnabled(WindowId id);

Rect GetRect(WindowId id);        // screen
Rect GetNormalRect(WindowId id);  // when neither maximised nor minimised
void SetRect(WindowId id, const Rect& rect);
void SetSizeLimits(WindowId id, Size least, Size most);  // 0 in a member: none
Point ToScreen(WindowId id, Point position);
Point ToWindow(WindowId id, Point screen);
void SetTitle(WindowId id, const std::string& title);
void SetIcon(WindowId id, const ImagePtr& icon);
void SetRoundCorners(WindowId id, Size ellipse);  // of a window that is not translucent; {} none

void Invalidate(WindowId id, const Rect& rect);  // many of them, one OnPaint
void SetAlpha(WindowId id, int alpha);           // 0 to 255, of the whole window

enum class Cursor { kArrow, kHand, kText, kCross, kNo, kSizeAll, kSizeWE, kSizeNS, kSizeNWSE, kSizeNESW };
void SetCursor(WindowId id, Cursor cursor);
void SetInputMethod(WindowId id, bool on);         // only while a text is written; it begins off
void SetCaretRect(WindowId id, const Rect& rect);  // where the input method shows its list
void SetAcceptsDrops(WindowId id, bool on);
void FlashWindow(WindowId id);                   // asks for attention
void SetTaskProgress(WindowId id, int percent);  // in the task bar, where it can; -1: none

}  // namespace platform
