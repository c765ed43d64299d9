#pragma once

// The fields of forms: ComboBox, DateBox, TimeBox. A form's CreateControl gets them from CreateFormField. What drops
// from them is a DropDownWindow: it finds its place on the screen, is led by keys, and closes for good when it loses
// the focus or is hidden. ComboList is such a list for rows of one's own.

#include <string>

namespace ui {

class Control;
class Window;

// For the CreateControl of a form whose skin has the elements "ComboBox", "DateBox" or "TimeBox". Null: another one.
Control* CreateFormField(const std::string& element);

// The field with the focus takes what was typed into it, as when it is left: before a form is read upon a key.
void FinishTyping(Window* window);

}  // namespace ui
