#pragma once

#include <string>

namespace platform {

// A picture of the whole screen that the desktop makes, in a file that is then the caller's to delete. Blocks, since
// the desktop may ask the user first. "": refused, or this desktop makes none.
std::string AskForScreenshot();

}  // namespace platform
