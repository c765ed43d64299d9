/*
 * Creates the form field that an element name stands for, and makes a focused edit hand over its
 * text by taking the focus away for a moment.
 */
#include "ui/fields/form_fields.h"

#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/time_box.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window.h"

namespace ui {

Control* CreateFormField(const std::string& element) {
  if (element == "ComboBox") return new ComboBox;
  if (element == "DateBox") return new DateBox;
  return element == "TimeBox" ? new TimeBox : nullptr;
}

void FinishTyping(Window* window) {
  const WeakReference<Control> focus(dynamic_cast<RichEdit*>(window->GetFocusControl()));
  if (!focus) return;
  const WeakReference<Window> alive(window);
  window->KillFocus();
  // What runs upon KillFocus may destroy the window or the edit, or move the focus to another
  // window.
  if (alive && focus && platform::GetFocusedWindow() == window->GetHandle()) window->SetFocus(focus.get());
}

}  // namespace ui
