#pragma once

#include <string>

#include "ui/framework/combo.h"
#include "ui/framework/window.h"

namespace ui {

// The list of a combo. Made with `new`; once it is open it deletes itself.
class CComboWnd : public Window {
 public:
  explicit CComboWnd(Combo* combo) : combo_(combo) {}
  bool Open();  // false: there is no window

  std::string GetWindowClassName() const override { return "ComboWnd"; }
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnWheel(const platform::WheelEvent&) override { return true; }  // the list stays where it is
  void OnFocus(bool focused) override;

 protected:
  void OnFinalMessage() override;

 private:
  ScrollableBox* MakeList();
  void ShowSelection();

  Combo* const combo_;  // closes this window before it goes
  ScrollableBox* list_ = nullptr;
  const int old_selection_ = combo_->GetCurSel();
};

}  // namespace ui
