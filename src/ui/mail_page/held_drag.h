#pragma once

#include "platform/base/timer.h"
#include "ui/framework/window.h"

namespace ui {

// A drag within one window. It begins when the left button was held for a moment on something that can be dragged, so
// a click never is one, and it ends without a drop when the pointer is lost. The subclass is a message filter of its
// window while it lives there.
class HeldDrag : public IUIMessageFilter {
 public:
  bool OnPointer(const platform::PointerEvent& event) override;
  void OnCaptureLost() override;

 protected:
  // Points are in the window.
  virtual bool PressAt(Point point) = 0;  // false: nothing there can be dragged
  virtual void DragTo(Point point) = 0;   // the first one is the begin
  virtual void EndDrag(bool drop) = 0;    // after at least one DragTo

 private:
  void End(bool drop);

  enum { kIdle, kPressed, kArmed, kDragging } state_ = kIdle;
  Point pressed_;
  platform::Timer arming_;
};

}  // namespace ui
