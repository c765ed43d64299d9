#pragma once

#include "ui/framework/label.h"

namespace ui {

// A row of the lists of the contacts page. It tells clicks and asks for its menu; its list has the focus and keeps what
// is selected.
class ContactListRow : public OptionBox {
 public:
  bool Activate() override;
  void SetFocus() override { GetParent()->SetFocus(); }
  void HandleMessage(const EventArgs& args) override;

 protected:
  bool IsTabStop() const override { return false; }
  virtual Label* GetNameLabel() const = 0;  // a name that is cut has a tip
  template <class T = Control>
  T* Find(const char* name) const {
    return static_cast<T*>(FindSubControl(name));
  }
};

}  // namespace ui
