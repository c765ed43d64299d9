#pragma once

#include <cstdint>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"

namespace ui {

// A small window in the bottom right corner of the screen, above all others. It never takes the keys from whatever the
// user is typing into.
class CornerPopup : public WindowEx {
 public:
  ~CornerPopup() override;
  bool CreatePopup();  // false: the object ends by itself
  void ShowAtCorner(bool slide_in = false);

 protected:
  void MoveToCorner();  // after its content has changed
  // Stays until it is answered: the others take the corner meanwhile, and it stands above them.
  virtual bool IsLasting() const { return false; }
  bool IsMouseInWindow() const;

  // The window fades away when it could have closed for so long, and the pointer was elsewhere.
  void StartCheckMouse(int64_t stay_ms);
  void RestartStay();
  virtual bool CanAutoClose() const { return true; }
  void FadeAway();  // whatever the pointer does
  bool IsClosing() const { return closing_; }

 private:
  Rect GetCornerRect() const;
  void MoveLastingOnes() const;
  void OnCheckTimer(int64_t stay_ms);

  platform::Timer check_timer_, close_timer_, after_slide_;
  bool closing_ = false;
};

}  // namespace ui
