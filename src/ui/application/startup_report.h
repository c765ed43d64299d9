#pragma once

namespace ui {

// Tells the user, in one message box, which accounts could not be loaded and which databases were put aside, and where
// their data are. Nothing when all went well.
void ShowStartupReport();

}  // namespace ui
