#pragma once

#include <string>

namespace ui {

class Control;

// For the CreateControl of a form whose skin has the elements "ComboBox", "DateBox" or "TimeBox". Null: another one.
Control* CreateFormField(const std::string& element);

}  // namespace ui
