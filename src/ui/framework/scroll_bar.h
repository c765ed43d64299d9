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
  void SetShowButton1(bool on);  // at the top or left
  void SetShowButton2(bool on);
  bool IsAutoHide() const { return auto_hide_; }
  void SetAutoHide(bool on) { auto_hide_ = on; }  // shown while the pointer is over the owner
  int GetLineSize() const;
  int GetThumbMinLength() const;
  Rect GetThumbRect() const;  // in the window; {}: there is no room for it
  void SetThumbStateImage(ControlState state, std::string_view image);

  bool DragsWindow() const override { return false; }
  bool IsVisible() const override;
  void ArrangeAncestor() override;
  void SetFocus() override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void HandleMessage(const EventArgs& args) override;
  bool ButtonDown(const EventArgs& args) override;
  bool ButtonUp(const EventArgs& args) override;
  void CancelPress() override;
  bool HoldsPress() const override { return true; }

 protected:
  void PaintStatusImage(platform::Canvas* canvas) override;

 private:
  enum Part { kNone, kButton1, kButton2, kThumb, kBeforeThumb, kBehindThumb };
  // Along the bar, from its beginning: the thumb lies in the track between the buttons.
  struct Track {
    int begin, end;
    int thumb_begin, thumb_end;  // equal: no thumb
  };
  Track GetTrack() const;
  int GetLength() const { return horizontal_ ? GetWidth() : GetHeight(); }
  int ToPlace(Point point) const;  // along the bar
  Part GetPartAt(int place) const;
  void Press(Part part);  // one step; the bar may be gone afterwards
  void DragThumb(int place);
  void Repeat();
  void MoveTo(int64_t position);

  ScrollableBox* owner_ = nullptr;
  int range_ = 100, position_in_range_ = 0;
  int line_size_ = 8, thumb_min_length_ = 50;
  bool horizontal_ = false, auto_hide_ = false;
  bool show_button1_ = true, show_button2_ = true;
  StateImageMap thumb_images_;

  Part pressed_ = kNone;
  int pressed_place_ = 0, pressed_position_ = 0;
  int ticks_ = 0;  // since the press
  WeakCallbackFlag repeat_timer_;
};

}  // namespace ui
