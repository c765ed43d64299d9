#pragma once

#include "ui/tips/arrow_window.h"

namespace ui {

// Shows where the client is locked, once there is a code. It stays without the focus, and goes by itself.
class LockTipsWindow final : public ArrowWindow {
 public:
  LockTipsWindow() : ArrowWindow(kLeft, kCenter) {}
  void OnFocus(bool focused) override;

 private:
  void InitContent() override;
};

void ShowLockTipsWindow(WindowId owner, Point screen);  // its arrow ends there

}  // namespace ui
