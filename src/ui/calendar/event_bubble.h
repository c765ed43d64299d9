#pragma once

#include <cstdint>
#include <functional>

#include "entity/ical.h"
#include "ui/tips/arrow_window.h"

namespace ui {

// Runs `loaded` with a stored event, unless that is gone. UI thread.
void LoadEvent(int64_t id, std::function<void(const ical::Event& event)> loaded);

// On which side of the anchor a bubble of this size has its place, and at which end of that side its arrow.
struct BubblePlace {
  ArrowWindow::Direction side;
  ArrowWindow::Position position;
};
BubblePlace PlaceBubble(const Rect& anchor, const Rect& bounds);
void OpenBubble(ArrowWindow* bubble, const Rect& anchor);

template <class Bubble, class... Arguments>
void ShowEventBubble(const Rect& anchor, const Rect& bounds, const Arguments&... arguments) {
  const BubblePlace place = PlaceBubble(anchor, bounds);
  OpenBubble(new Bubble(arguments..., place.side, place.position), anchor);
}

}  // namespace ui
