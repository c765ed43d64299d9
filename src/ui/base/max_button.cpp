/*
 * Switches a window between maximised and restored, and makes its button show what the next click
 * does.
 */
#include "ui/base/max_button.h"

namespace ui {

void ToggleMaximized(WindowEx* window) {
  // Asked of the platform each time, so no flag here can go stale.
  const bool maximized = platform::GetState(window->GetHandle()) == platform::WindowState::kMaximized;
  window->ShowWindow(true, maximized ? platform::Show::kRestore : platform::Show::kMaximized);
}

void ShowMaxButton(Window* window, const std::string& look, platform::WindowState state) {
  Control* const button = window->FindControl("max_restore_btn");
  if (!button || state == platform::WindowState::kMinimized) return;
  const bool maximized = state == platform::WindowState::kMaximized;
  // With the look "main", a maximised window gets "main_restore", any other "main_max".
  button->SetClass(look + (maximized ? "_restore" : "_max"));
  button->SetToolTipTextId(maximized ? "TOOLTIP_MAIN_RESTORE" : "TOOLTIP_MAIN_MAXIMIZE");
}

}  // namespace ui
