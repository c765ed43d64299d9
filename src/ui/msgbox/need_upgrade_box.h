#pragma once

#include "platform/window/events.h"

namespace ui {

// A service of the maker no longer works with this version.
void ShowNeedUpgradeMsgBox(platform::WindowId parent);

}  // namespace ui
