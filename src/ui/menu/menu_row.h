#pragma once

#include "ui/framework/menu_window.h"
#include "ui/menu/menu_item.h"

namespace ui {

// An item of a MenuEx. It only tells that it was chosen: whether something closes is the menu's decision.
class MenuRow final : public CMenuElementUI {
 public:
  // In a window. Makes the content; answers the width that it needs, at most `most_width`. Pixels.
  int Build(const MenuItemAttribute& item, bool unfolds, int most_width);
  void SetUnfolded(bool unfolded) { unfolded_ = unfolded; }  // stays lit while its sub-menu is open

  const MenuItems& sub_menu() const { return sub_menu_; }
  const std::function<void()>& chosen() const { return chosen_; }
  bool clicks_when_unfolding() const { return clicks_when_unfolding_; }

  bool Activate() override;
  bool MouseLeave(const EventArgs& args) override;

 private:
  void BuildSeparator();

  MenuItems sub_menu_;
  std::function<void()> chosen_;
  bool clicks_when_unfolding_ = false;
  bool unfolded_ = false;
};

}  // namespace ui
