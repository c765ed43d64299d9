#pragma once

namespace ui {

// At the start, before the settings of the windows are read: what other windows ask of writing (base/window_hooks.h).
void InstallComposeHooks();

}  // namespace ui
