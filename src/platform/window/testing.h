#pragma once

#include <string>

#include "platform/window/events.h"
#include "platform/window/geometry.h"
#include "platform/window/image.h"

namespace platform::testing {
// Events that travel the way of real ones, and a picture of the result. Each returns when tasks and windows rest.
void Move(WindowId id, Point position);
void Click(WindowId id, Point position, Button button = Button::kLeft, Modifiers modifiers = {});
void Drag(WindowId id, Point from, Point to);
void Wheel(WindowId id, Point position, int delta);
void Press(int key, Modifiers modifiers = {});  // to what has the focus
void Type(const std::string& text);
void Compose(const std::string& steps, const std::string& result);
ImagePtr Grab(WindowId id);
void SetDpi(int dpi);  // open windows hear OnScale
}  // namespace platform::testing
