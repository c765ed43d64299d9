#pragma once

#include <cstdint>

namespace platform {

// Of the desktop's own dialogs for files, as a program gets them over the session bus; 0: it offers none. Asks
// until the desktop has answered once, and waits for a second at most.
uint32_t GetFileChooserVersion();

}  // namespace platform
