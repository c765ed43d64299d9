#pragma once

#include <memory>
#include <string_view>

#include "ui/framework/animation_player.h"
#include "ui/framework/box.h"
#include "ui/framework/scroll_bar.h"

namespace ui {

// A box whose content may be larger than itself. Children keep the places that the layout gives them; painting and hit
// tests are moved by the scroll position. A child that floats does not scroll.
class ScrollableBox : public Box {
 public:
  explicit ScrollableBox(std::unique_ptr<Layout> layout = std::make_unique<Layout>());
  ~ScrollableBox() override;

  virtual Size GetScrollPos() const;
  virtual Size GetScrollRange() const;
  virtual void SetScrollPos(Size position);
  void SetScrollPosY(int y) { SetScrollPos({GetScrollPos().width, y}); }
  virtual void LineUp(int delta = -1);  // animated; pixels, but at most a step; -1: one step
  virtual void LineDown(int delta = -1);
  virtual void PageUp();
  virtual void PageDown();
  virtual void HomeUp();
  virtual void EndDown(bool arrange = true, bool animate = true);
  virtual void LineLeft();
  virtual void LineRight();
  virtual void PageLeft();
  virtual void PageRight();
  virtual void HomeLeft();
  virtual void EndRight();
  void StopScroll();  // the animation that runs
  virtual void EnableScrollBar(bool vertical, bool horizontal);
  virtual ScrollBar* GetVerticalScrollBar() const { return vertical_bar_.get(); }  // null: none
  virtual ScrollBar* GetHorizontalScrollBar() const { return horizontal_bar_.get(); }
  void SetVerScrollUnitPixels(int pixels) { vertical_unit_ = pixels; }
  void SetDefaultDisplayScrollbar(bool on);     // false: the bar shows while the pointer is over the box
  void SetHoldEnd(bool on) { hold_end_ = on; }  // what was scrolled to the end stays there when more is added

  Point GetChildScroll(const Control* child) const override;
  void EnsureVisible(const Rect& rect) override;
  using PlaceHolder::SetWindow;
  void SetWindow(Window* window, Box* parent, bool init) override;
  void SetMouseEnabled(bool enabled) override;
  Control* FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point scroll = {}) override;
  void HandleMessage(const EventArgs& args) override;
  bool MouseEnter(const EventArgs& args) override;
  bool MouseLeave(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;
  void Paint(platform::Canvas* canvas, const Rect& paint) override;

 protected:
  void PlaceContent() override;
  // Gives the bars their places and ranges. `required`: what the content takes.
  virtual void ProcessVScrollBar(const Rect& rect, Size required);
  virtual void DidScroll() {}  // the position is new, and nobody was told yet
  virtual Point GetContentShift() const;

 private:
  void EnableBar(std::unique_ptr<ScrollBar>* bar, bool on, bool horizontal);
  void ShowHiddenBars(bool show);
  int GetStep(int delta) const;
  int GetPageHeight() const;
  void ScrollTo(int y);  // animated
  void ScrollByWheel(int delta);
  bool ScrollByKey(int key);

  std::unique_ptr<ScrollBar> vertical_bar_, horizontal_bar_;
  Rect bar_padding_;
  int vertical_unit_ = 30;
  bool bar_floats_ = true;  // false: it takes its width from the content
  bool always_shows_bar_ = true;
  bool hold_end_ = false;
  AnimationPlayer scroll_, bounce_;
  int scroll_target_ = 0, scroll_step_ = -1;  // where `scroll_` goes, and where it is
  int slide_ = 0;                             // how far the content still is below its place, after a jump to the end
};

}  // namespace ui
