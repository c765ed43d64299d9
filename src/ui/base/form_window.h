#pragma once

#include "ui/base/dialog_window.h"

namespace ui {

// A dialog whose main button, "btn_ok" unless it says otherwise, is also pressed by Return. The keys may have led to
// another button.
class FormWindow : public DialogWindow {
 public:
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  using DialogWindow::DialogWindow;
  virtual const char* GetMainButton() const { return "btn_ok"; }
};

}  // namespace ui
