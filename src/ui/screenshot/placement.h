#pragma once

#include "ui/framework/geometry.h"
#include "ui/screenshot/handles.h"

// Where the bars and tips of the screenshot window stand. All answer the top left corner; `screen` is the monitor that
// they must be seen on, in the window.
namespace ui::screenshot {

struct BarPlaces {
  Point toolbar, settings;
};
// Below the selection; without room there above it, and else inside it. `border`: the width of its frame.
BarPlaces PlaceBars(const Rect& screen, const Rect& selection, Size toolbar, Size settings, int border);

Point PlaceSizeLabel(const Rect& screen, const Rect& selection, Handle hovered, Point pointer, Size label);  // outwards
Point PlacePointerTip(const Rect& screen, Point pointer, Size tip);
Point PlaceCaptionTip(const Rect& screen, const Rect& selection, Size tip);
Point PlaceContextMenu(const Rect& screen, Point pointer, Size menu);

}  // namespace ui::screenshot
