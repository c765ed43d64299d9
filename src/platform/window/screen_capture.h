#pragma once

#include "platform/window/image.h"

namespace platform {

ImagePtr CaptureScreen(Rect* rect);     // all monitors, and where they lie; null where the desktop forbids it
Rect GetForeignWindowAt(Point screen);  // the topmost visible window but for our tools and tips; {} for none

}  // namespace platform
