#pragma once

namespace ui {

class Window;

// For the windows with the dark side: it goes where the screen is too narrow for it. Call it from InitWindow.
void FitPictureSide(Window* window);

}  // namespace ui
