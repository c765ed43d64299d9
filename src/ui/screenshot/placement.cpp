/*
 * Works out where the bars, labels, tips and the menu stand, from rectangles and measured sizes
 * alone; no state is kept. PlaceBars decides by the free height around the selection, while the
 * size label, the pointer tip and the menu settle each axis on its own through PlaceBeside. All
 * rectangles and points passed to one call must share one origin, and sizes must be in the same
 * pixels.
 */
#include "ui/screenshot/placement.h"

#include <algorithm>

namespace ui::screenshot {
namespace {

constexpr int kBarGap = 5, kTipGap = 10;

// On one axis: behind the pointer or before it, and on the other side when there is no room.
int PlaceBeside(int pointer, int length, int gap, bool behind, int begin, int end) {
  // With pointer 100, length 50 and gap 10 the candidates are 110 and 40. If end is 150, 110 + 50
  // overruns it and 40 is taken.
  const int after = pointer + gap, before = pointer - gap - length;
  if (behind) return after + length > end ? before : after;
  return before < begin ? after : before;
}

}  // namespace

BarPlaces PlaceBars(const Rect& screen, const Rect& selection, Size toolbar, Size settings, int border) {
  BarPlaces places;
  // The height of both bars with their gaps: border 1, toolbar 30 and settings 40 need 1 + 5 + 30
  // + 5 + 40 = 81.
  const int needed = border + kBarGap + toolbar.height + kBarGap + settings.height;
  // The bars follow the part of the selection on this monitor; if there is none, the whole
  // selection serves.
  const Rect seen = platform::Intersect(screen, selection).empty() ? selection : platform::Intersect(screen, selection);
  if (seen.bottom + needed <= screen.bottom) {
    places.toolbar.y = seen.bottom + border + kBarGap;
    places.settings.y = places.toolbar.y + toolbar.height + kBarGap;
  } else if (seen.top - needed >= screen.top) {
    // Above the selection the order turns round, so that the toolbar stays next to it.
    places.toolbar.y = seen.top - kBarGap - toolbar.height;
    places.settings.y = places.toolbar.y - kBarGap - settings.height;
  } else {
    places.settings.y = seen.bottom - kBarGap - settings.height;
    places.toolbar.y = places.settings.y - kBarGap - toolbar.height;
  }
  places.toolbar.x = std::max(seen.right - toolbar.width, screen.left);
  // The settings start at the toolbar's left edge, unless they would run past the screen; then
  // their right edge meets the selection's.
  const bool fits = places.toolbar.x + settings.width <= screen.right;
  places.settings.x = fits ? places.toolbar.x : seen.right - settings.width;
  return places;
}

Point PlaceSizeLabel(const Rect& screen, const Rect& selection, Handle hovered, Point pointer, Size label) {
  const bool holds_right = hovered == kTopRight || hovered == kMiddle || hovered == kRight || hovered == kBottomRight;
  // Depends on the order of Handle: values from kBottomLeft on count as holding the bottom edge.
  const bool holds_bottom = hovered == kMiddle || hovered >= kBottomLeft;
  // A held right edge keeps the label on the right until the pointer is dragged to the left edge
  // or beyond it.
  const bool right = holds_right ? pointer.x > selection.left : pointer.x >= selection.right;
  const bool below = holds_bottom ? pointer.y > selection.top : pointer.y >= selection.bottom;
  return {PlaceBeside(pointer.x, label.width, kTipGap, right, screen.left, screen.right),
          PlaceBeside(pointer.y, label.height, kTipGap, below, screen.top, screen.bottom)};
}

Point PlacePointerTip(const Rect& screen, Point pointer, Size tip) {
  return {PlaceBeside(pointer.x, tip.width, kTipGap, true, screen.left, screen.right),
          PlaceBeside(pointer.y, tip.height, kTipGap, true, screen.top, screen.bottom)};
}

Point PlaceCaptionTip(const Rect& screen, const Rect& selection, Size tip) {
  const Point above = {selection.left, selection.top - kTipGap - tip.height};
  if (above.y >= screen.top) return above;
  const Point beside = {selection.left - kTipGap - tip.width, selection.top};
  return beside.x > screen.left ? beside : Point{selection.left, selection.top + kTipGap};
}

Point PlaceContextMenu(const Rect& screen, Point pointer, Size menu) {
  return {PlaceBeside(pointer.x, menu.width, 0, true, screen.left, screen.right),
          PlaceBeside(pointer.y, menu.height, 0, true, screen.top, screen.bottom)};
}

}  // namespace ui::screenshot
