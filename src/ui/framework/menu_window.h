#pragma once

#include <string>

#include "ui/framework/list_box.h"
#include "ui/framework/window_impl_base.h"

namespace ui {

// A popup window with a menu from the skins of "menu". Closes itself after a click, by Escape and without the focus.
class CMenuWnd : public WindowImplBase {
 public:
  enum Alignment { kDownward = 0, kUpward = 1 };

  explicit CMenuWnd(WindowId owner) : owner_(owner) {}
  // Makes the menu, hidden. 0: the object ends by itself.
  WindowId Init(const std::string& skin_file, Point screen, Alignment alignment);
  virtual void AdjustPosition();  // once the items are there: sizes, places and shows the menu

  std::string GetWindowClassName() const override { return "MenuWnd"; }
  std::string GetSkinFolder() const override { return "menu"; }
  std::string GetSkinFile() const override { return skin_file_; }
  Control* CreateControl(const std::string& element) override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;

 protected:
  WindowId owner_;
  Point anchor_;  // of the content, on the screen
  Alignment alignment_ = kDownward;
  bool translucent_ = true;
  std::string skin_file_;
};

// An item. Chosen by the pointer or by the keys it sends kEventClick and closes the menu.
class CMenuElementUI : public ListContainerElement {
 public:
  CMenuElementUI();
  bool Activate() override;
  bool MouseEnter(const EventArgs& args) override;
};

}  // namespace ui
