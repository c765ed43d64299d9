#pragma once

#include <cstdint>

namespace platform {

// Of the desktop's own dialogs for files, as a program gets them over the session bus; 0: it offers none. The first
// call asks, and waits for a second at most.
uint32_t GetFileChooserVersion();

}  // namespace platform
