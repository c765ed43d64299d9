/*
 * Turns Return into a click on the main button, unless the focus is on another button that should
 * get the key.
 */
#include "ui/base/form_window.h"

#include "ui/framework/label.h"

namespace ui {

bool FormWindow::OnKey(const platform::KeyEvent& event) {
  const Control* const focus = GetFocusControl();
  // A CheckBox is excluded here, so Return on one still presses the main button.
  const bool on_button = (dynamic_cast<const Button*>(focus) && !dynamic_cast<const CheckBox*>(focus)) ||
                         dynamic_cast<const ButtonBox*>(focus);
  const Control* const main = FindControl(GetMainButton());
  if (!event.down || event.key != platform::kKeyReturn || on_button || !main->IsVisible()) {
    return DialogWindow::OnKey(event);
  }
  // A held key or a disabled button clicks nothing, yet the key counts as used.
  if (!event.repeated && main->IsActivatable()) OnClick(GetMainButton());
  return true;
}

}  // namespace ui
