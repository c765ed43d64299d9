#pragma once

namespace ui {

// The first window. Closing it ends the client.
void OpenStartWindow();
void ActivateStartWindow();
void CloseStartWindow();

}  // namespace ui
