#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ui/framework/box.h"

namespace ui {

// Shows one of its children at a time: its pages.
class TabBox : public Box {
 public:
  TabBox();
  int GetCurSel() const { return GetItemIndex(page_); }  // -1: none
  virtual bool SelectItem(int index);
  void SetFadeSwitch(bool on) { fade_switch_ = on; }  // pages slide

  bool Add(Control* control) override;
  bool AddAt(Control* control, int index) override;
  bool AddRange(const std::vector<Control*>& controls) override;
  bool Remove(Control* control) override;
  bool RemoveAt(int index) override;
  void RemoveAll() override;
  void SetAttribute(std::string_view name, std::string_view value) override;

 private:
  void ShowPage(Control* page);
  void HidePage(Control* page);
  void Slide(Control* page, int from, int to);  // painted so far to the left

  Control* page_ = nullptr;
  bool fade_switch_ = false;
};

}  // namespace ui
