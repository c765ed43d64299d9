#pragma once

#include "platform/window/image.h"

namespace platform {

ImagePtr CaptureScreen(Rect* rect);  // all monitors, and where they lie; null where the desktop forbids it
// The topmost visible window but for our tools and tips, with its frame unless it is maximised; {} for none.
Rect GetForeignWindowAt(Point screen);

}  // namespace platform
