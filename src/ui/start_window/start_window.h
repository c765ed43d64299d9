#pragma once

namespace ui {

// The first window: which accounts are here, and which could not be loaded. Closing it ends the client.
void OpenStartWindow();
bool ActivateStartWindow();  // false: it is not open
void CloseStartWindow();

}  // namespace ui
