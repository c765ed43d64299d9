#pragma once

#include <string>

namespace ui {

// Says what has failed, in a message box or in the corner of the screen. One that is open already comes to the front
// instead. UI thread.
void ShowErrorTips(bool in_corner, const std::string& text_id);

}  // namespace ui
