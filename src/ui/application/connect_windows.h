#pragma once

namespace ui {

// Hands to windows, before the first one opens, what they ask of those above them (base/window_hooks.h), and to pages
// what they ask of windows. UI thread.
void ConnectWindows();

}  // namespace ui
