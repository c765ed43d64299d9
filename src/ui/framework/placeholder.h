#pragma once

#include <string>
#include <string_view>

#include "ui/framework/geometry.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class Box;
class Window;

// What a layout needs to know of a control, and how a change of it asks for a new layout. Sizes are set for 96 DPI and
// read in the pixels of the window.
class PlaceHolder : public virtual SupportWeakCallback {
 public:
  enum : int { kStretch = -1, kAuto = -2 };  // what the layout offers; what the content needs
  enum Alignment : int { kAlignBegin = 0, kAlignCenter = 1, kAlignEnd = 2 };

  PlaceHolder() = default;
  PlaceHolder(const PlaceHolder&) = delete;

  virtual Window* GetWindow() const { return window_; }
  virtual void SetWindow(Window* window) { window_ = window; }
  virtual void SetWindow(Window* window, Box* parent, bool init);
  Box* GetParent() const { return parent_; }
  void Init();  // DoInit, once

  const std::string& GetName() const { return name_; }
  void SetName(std::string_view name);

  void SetFixedWidth(int width, bool arrange = true);  // below kAuto: ignored
  void SetFixedHeight(int height);
  void SetFixedWidthInPixels(int width, bool arrange = true);
  void SetFixedHeightInPixels(int height);
  int GetFixedWidth(bool unscaled = false) const;
  int GetFixedHeight(bool unscaled = false) const;
  void SetMinWidth(int width);
  void SetMinHeight(int height);
  void SetMaxWidth(int width);  // below 0: none
  void SetMaxHeight(int height);
  int GetMinWidth() const;
  int GetMinHeight() const;
  int GetMaxWidth() const;
  int GetMaxHeight() const;
  int ClampWidth(int width) const;  // to the least and the greatest
  int ClampHeight(int height) const;

  Alignment GetHorAlignment() const { return hor_alignment_; }
  Alignment GetVerAlignment() const { return ver_alignment_; }
  void SetHorAlignment(Alignment alignment);
  void SetVerAlignment(Alignment alignment);
  void SetFloat(bool on);  // placed by its own alignment, apart from the parent's layout
  bool IsFloat() const { return float_; }
  void SetNoScale() { no_scale_ = true; }
  bool IsNoScale() const { return no_scale_; }

  virtual bool IsVisible() const { return visible_ && intern_visible_; }
  bool IsInternVisible() const { return intern_visible_; }  // false: something above is hidden

  int GetWidth() const { return position_.width(); }
  int GetHeight() const { return position_.height(); }
  // In the window. Without the shadow: as if the window began behind its shadow.
  virtual Rect GetPos(bool contain_shadow = true) const { return position_; }
  virtual void SetPos(const Rect& rect) { position_ = rect; }
  virtual Size EstimateSize(Size available);  // a member can be kStretch

  virtual void Arrange();          // this control's content changed
  virtual void ArrangeAncestor();  // this control's size changed
  virtual void ArrangeSelf();      // placed again before the next paint
  virtual void SetReEstimateSize() { re_estimate_ = true; }
  bool IsArrangePending() const { return arrange_pending_; }
  void Invalidate();

 protected:
  virtual void DoInit() {}
  int Scale(int value) const;  // special values, and those of a control marked "noscale", stay
  Rect ScaleSides(const Rect& sides) const;

  Window* window_ = nullptr;
  Box* parent_ = nullptr;
  Rect position_;
  bool visible_ = true;
  bool intern_visible_ = true;
  bool re_estimate_ = true;
  bool arrange_pending_ = true;

 private:
  // The rectangle that shows the control, in the window.
  virtual Rect GetPaintedRect() const { return position_; }

  std::string name_;
  int fixed_width_ = kStretch, fixed_height_ = kStretch;
  int min_width_ = -1, min_height_ = -1;
  int max_width_ = 9999999, max_height_ = 9999999;
  Alignment hor_alignment_ = kAlignBegin, ver_alignment_ = kAlignBegin;
  bool float_ = false;
  bool no_scale_ = false;
  bool initialised_ = false;
};

}  // namespace ui
