/*
 * Keeps a control's size wishes and turns changes of them into requests for a new layout. Sizes
 * are stored unscaled, and the getters pass them through the window's scaling. Most setters end in
 * ArrangeAncestor, which climbs over auto-sized parents, marks them for a new estimate and calls
 * ArrangeSelf on one control. That only sets flags, invalidates and tells the window; nothing is
 * placed here.
 */
#include "ui/framework/placeholder.h"

#include <algorithm>

#include "ui/framework/box.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

bool IsFixedSize(int size) {
  return size >= 0 || size == PlaceHolder::kStretch || size == PlaceHolder::kAuto;
}

bool IsAuto(const PlaceHolder& control) {
  return control.GetFixedWidth(true) == PlaceHolder::kAuto || control.GetFixedHeight(true) == PlaceHolder::kAuto;
}

}  // namespace

void PlaceHolder::SetWindow(Window* window, Box* parent, bool init) {
  window_ = window;
  parent_ = parent;
  // Both pointers are set before this, so DoInit can already use them.
  if (init && parent) Init();
}

void PlaceHolder::Init() {
  // The flag is set before DoInit runs, so a nested call of Init does nothing.
  if (!std::exchange(initialised_, true)) DoInit();
}

void PlaceHolder::SetName(std::string_view name) {
  const std::string old = std::exchange(name_, std::string(name));
  // name_ already holds the new name at this point, so the old one has to be passed along.
  if (window_) window_->RenameControl(this, old);
}

int PlaceHolder::Scale(int value) const {
  // Scaled by 1.5, kAuto (-2) would become -3 and no longer be recognised, so only values above 0
  // are scaled.
  return value > 0 && window_ && !no_scale_ ? window_->ScaleInt(value) : value;
}

Rect PlaceHolder::ScaleSides(const Rect& sides) const {
  return window_ && !no_scale_ ? window_->ScaleRect(sides) : sides;
}

void PlaceHolder::SetFixedWidth(int width, bool arrange) {
  if (!IsFixedSize(width) || width == fixed_width_) return;
  fixed_width_ = width;
  re_estimate_ = true;
  if (arrange) ArrangeAncestor();
}

void PlaceHolder::SetFixedHeight(int height) {
  if (!IsFixedSize(height) || height == fixed_height_) return;
  fixed_height_ = height;
  ArrangeAncestor();
}

void PlaceHolder::SetFixedWidthInPixels(int width, bool arrange) {
  // The getter scales again, so the pixels are converted back first. The condition mirrors Scale:
  // what is not scaled there must not be unscaled here.
  SetFixedWidth(width > 0 && window_ && !no_scale_ ? window_->UnscaleInt(width) : width, arrange);
}

void PlaceHolder::SetFixedHeightInPixels(int height) {
  SetFixedHeight(height > 0 && window_ && !no_scale_ ? window_->UnscaleInt(height) : height);
}

int PlaceHolder::GetFixedWidth(bool unscaled) const {
  return unscaled ? fixed_width_ : Scale(fixed_width_);
}

int PlaceHolder::GetFixedHeight(bool unscaled) const {
  return unscaled ? fixed_height_ : Scale(fixed_height_);
}

void PlaceHolder::SetMinWidth(int width) {
  if (width < 0 || width == min_width_) return;
  min_width_ = width;
  ArrangeAncestor();
}

void PlaceHolder::SetMinHeight(int height) {
  if (height < 0 || height == min_height_) return;
  min_height_ = height;
  ArrangeAncestor();
}

void PlaceHolder::SetMaxWidth(int width) {
  if (width == max_width_) return;
  max_width_ = width;
  ArrangeAncestor();
}

void PlaceHolder::SetMaxHeight(int height) {
  if (height == max_height_) return;
  max_height_ = height;
  ArrangeAncestor();
}

int PlaceHolder::GetMinWidth() const {
  return Scale(min_width_);
}

int PlaceHolder::GetMinHeight() const {
  return Scale(min_height_);
}

int PlaceHolder::GetMaxWidth() const {
  return Scale(max_width_);
}

int PlaceHolder::GetMaxHeight() const {
  return Scale(max_height_);
}

int PlaceHolder::ClampWidth(int width) const {
  width = std::max(width, GetMinWidth());
  // The maximum is applied last and so wins over a larger minimum: 200 as minimum and 100 as
  // maximum give 100.
  return max_width_ < 0 ? width : std::min(width, GetMaxWidth());
}

int PlaceHolder::ClampHeight(int height) const {
  return std::min(std::max(height, GetMinHeight()), GetMaxHeight());
}

void PlaceHolder::SetHorAlignment(Alignment alignment) {
  if (std::exchange(hor_alignment_, alignment) != alignment) ArrangeAncestor();
}

void PlaceHolder::SetVerAlignment(Alignment alignment) {
  if (std::exchange(ver_alignment_, alignment) != alignment) ArrangeAncestor();
}

void PlaceHolder::SetFloat(bool on) {
  if (std::exchange(float_, on) != on) ArrangeAncestor();
}

Size PlaceHolder::EstimateSize(Size) {
  return {GetFixedWidth(), GetFixedHeight()};
}

void PlaceHolder::Arrange() {
  // An auto size follows the content, so a change inside can alter this control's own size and
  // concerns the parent. Otherwise the new layout stays within this control.
  if (IsAuto(*this)) {
    ArrangeAncestor();
  } else {
    ArrangeSelf();
  }
}

// Up to the first ancestor whose size does not follow its content: what lies above that one stays where it is.
void PlaceHolder::ArrangeAncestor() {
  re_estimate_ = true;
  // Without a root the request goes just one step up, or stays here if there is no parent.
  if (!window_ || !window_->GetRoot()) {
    if (parent_) {
      parent_->ArrangeSelf();
    } else {
      ArrangeSelf();
    }
    return;
  }
  PlaceHolder* ancestor = parent_;
  // For a label in an auto-sized box inside a stretched one, the auto-sized box is only marked and
  // the stretched one is arranged.
  while (ancestor && IsAuto(*ancestor)) {
    ancestor->re_estimate_ = true;
    ancestor = ancestor->parent_;
  }
  // Reached when there is no parent or all ancestors are auto-sized.
  if (!ancestor) ancestor = window_->GetRoot();
  ancestor->ArrangeSelf();
}

void PlaceHolder::ArrangeSelf() {
  if (!IsVisible()) return;
  re_estimate_ = true;
  arrange_pending_ = true;
  Invalidate();
  if (window_) window_->SetNeedUpdate();
}

void PlaceHolder::Invalidate() {
  if (window_ && IsVisible()) window_->Invalidate(GetPaintedRect());
}

}  // namespace ui
