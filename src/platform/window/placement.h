#pragma once

#include "platform/window/events.h"
#include "platform/window/geometry.h"

namespace platform {

// Where a window was put last, by the user or by its owner, when it is neither maximised nor minimised, and at which
// scale. What its client has made of that in OnScale does not count.
struct ChosenPlace {
  Rect rect;
  int dpi = 96;
};
ChosenPlace GetChosenPlace(WindowId id);

Rect MoveInto(const Rect& area, const Rect& rect);  // as large as the area at most

}  // namespace platform
