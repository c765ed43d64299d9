#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "ui/framework/list_box.h"

namespace ui {

class CComboWnd;

// Shows its selected item; a click opens all of them in a window below. The items stay the combo's children, and have
// it as their owner, while the window lists them.
class Combo : public Box, public IListOwner {
 public:
  Combo();
  ~Combo() override;
  int GetCurSel() const override { return selected_ ? selected_->GetIndex() : -1; }
  bool SelectItem(int index, bool take_focus = false, bool send_event = true) override;  // closes the window
  void DispatchEvent(const EventArgs& args) override { HandleMessageTemplate(args); }
  void EnsureVisible(const Rect& rect) override {}
  void StopScroll() override {}
  std::string GetText() const;
  Size GetDropBoxSize() const;  // the height is the greatest one of the list
  void SetDropBoxAttributeList(std::string_view attributes) { drop_box_attributes_ = attributes; }
  const std::string& GetDropBoxAttributeList() const { return drop_box_attributes_; }

  bool SetItemIndex(Control* control, int index) override;
  bool Add(Control* control) override;
  bool AddAt(Control* control, int index) override;
  bool AddRange(const std::vector<Control*>& controls) override;
  bool Remove(Control* control) override;
  bool RemoveAt(int index) override;
  void RemoveAll() override;
  bool DragsWindow() const override { return false; }
  FocusRing GetFocusRing() const override { return FocusRing::kButton; }
  bool Activate() override;
  void HandleMessage(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void Paint(platform::Canvas* canvas, const Rect& paint) override;

 protected:
  bool IsTabStop() const override { return true; }
  void PlaceContent() override {}  // the items have a place in the window only
  void PaintStatusImage(platform::Canvas* canvas) override;
  void PaintText(platform::Canvas* canvas) override;

 private:
  friend class CComboWnd;
  bool Select(int index, bool send_event);  // the window stays
  bool SelectByKey(int key);
  void CloseWindow();  // at once
  void DidCloseWindow();

  CComboWnd* list_window_ = nullptr;  // deletes itself, and says so
  bool closes_ = false;               // the press came while the window was open
  ListContainerElement* selected_ = nullptr;
  Size drop_box_size_{0, 150};
  std::string drop_box_attributes_;
};

}  // namespace ui
