#pragma once

#include <string>

namespace platform {

// For programs that cannot show windows of their own: on standard error, and in a box of the desktop's for who did not
// start us in a terminal.
void ShowPlainBox(const std::string& text);

}  // namespace platform
