#pragma once

#include <cstdint>
#include <string_view>

#include "ui/framework/control.h"

namespace ui {

class ScrollableBox;

// Only the thumb is painted. With an owner it asks that one to scroll; alone it moves its own position.
class ScrollBar : public Control {
 public:
  ScrollBar();
  void SetOwner(ScrollableBox* owner) { owner_ = owner; }
  int GetScrollRange() const { return range_; }
  void SetScrollRange(int range);  // 0 hides the bar
  int GetScrollPos() const { return position_in_range_; }
  void SetScrollPos(int position);
  bool IsUsable() const { return range_ > 0; }
  bool IsHorizontal() const { return horizontal_; }
  void SetHorizontal(bool on);
  void SetShowButton1(bool on);
  void SetShowButton2(bool on);
  bool IsAutoHide() const { return auto_hide_; }
  void SetAutoHide(bool on) { auto_hide_ = on; }  // shown while the pointer is over the owner
  int GetLineSize() const;
  int GetThumbMinLength() const;
  ControlState GetThumbState() const { return thumb_state_; }
  void SetThumbStateImage(ControlState state, std::string_view image);

  void SetPos(const Rect& rect) override;
  void SetEnabled(bool enabled) override;
  void SetFocus() override;
  void SetVisible(bool visible) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void HandleMessage(const EventArgs& args) override;
  bool MouseEnter(const EventArgs& args) override;
  bool MouseLeave(const EventArgs& args) override;
  bool ButtonUp(const EventArgs& args) override;
  void Paint(platform::Canvas* canvas, const Rect& paint) override;

 private:
  ScrollableBox* owner_ = nullptr;
  int range_ = 100, position_in_range_ = 0;
  int line_size_ = 8, thumb_min_length_ = 50;
  bool horizontal_ = false, auto_hide_ = false;
  bool show_button1_ = true, show_button2_ = true;
  ControlState thumb_state_ = kStateNormal;
};

}  // namespace ui
