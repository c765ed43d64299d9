#pragma once

namespace ui {

class Box;
class Control;

// Where the Tab key leads from `focus` (null: none) among what takes it in `root`, in the order of the skin; null.
Control* FindNextTabStop(Control* root, const Control* focus, bool forward);
// Left and Right lead from a row of a list to the buttons in it, and back. True: the key is used up.
bool MoveFocusInRow(Box* row, int key);

}  // namespace ui
