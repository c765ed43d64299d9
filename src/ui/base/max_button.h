#pragma once

#include <string>

#include "ui/base/window_ex.h"

// "max_restore_btn" in the frame of a large window.
namespace ui {

void ToggleMaximized(WindowEx* window);
// As it looks in this state, by the classes "<look>_max" and "<look>_restore". Minimised: it stays as it was.
void ShowMaxButton(Window* window, const std::string& look, platform::WindowState state);

}  // namespace ui
