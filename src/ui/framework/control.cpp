#include "ui/framework/control.h"

#include <algorithm>

#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {

Control::Control() : animations_(this) {}

Control::~Control() {
  if (window_) window_->ReapObjects(this);
}

// Looks.

void Control::SetBkColor(std::string_view name) {
  if (bk_color_ == name) return;
  bk_color_ = name;
  Invalidate();
}

void Control::SetBkColorValue(uint32_t color) {
  if (std::exchange(bk_color_value_, color) != color) Invalidate();
}

void Control::SetStateColor(ControlState state, std::string_view name) {
  if (state_colors_.GetStateColor(state) == name) return;
  state_colors_.SetStateColor(state, name);
  if (state == kStateHot) animations_.SetFadeHot(true);
  Invalidate();
}

void Control::SetBkImage(std::string_view image) {
  PauseGif();
  gif_stopped_ = false;
  bk_image_.Set(image);
  ArrangeOrInvalidate();
}

void Control::SetStateImage(ControlState state, std::string_view image) {
  if (state == kStateHot) animations_.SetFadeHot(true);
  state_images_.SetStateImage(kImageBack, state, image);
  ArrangeOrInvalidate();
}

void Control::SetForeStateImage(ControlState state, std::string_view image) {
  if (state == kStateHot) animations_.SetFadeHot(true);
  state_images_.SetStateImage(kImageFore, state, image);
  Invalidate();
}

void Control::SetBorderColor(std::string_view name) {
  if (border_color_ == name) return;
  border_color_ = name;
  Invalidate();
}

void Control::SetBorderSize(int size) {
  border_size_ = size;
  border_sides_ = {};
  Invalidate();
}

void Control::SetBorderSize(int left, int top, int right, int bottom) {
  border_sides_ = {left, top, right, bottom};
  Invalidate();
}

void Control::SetSideBorder(int Rect::*side, int size) {
  border_sides_.*side = size;
  Invalidate();
}

void Control::SetLeftBorderSize(int size) {
  SetSideBorder(&Rect::left, size);
}

void Control::SetTopBorderSize(int size) {
  SetSideBorder(&Rect::top, size);
}

void Control::SetRightBorderSize(int size) {
  SetSideBorder(&Rect::right, size);
}

void Control::SetBottomBorderSize(int size) {
  SetSideBorder(&Rect::bottom, size);
}

void Control::SetBorderRound(int width, int height) {
  border_round_ = {width, height};
  Invalidate();
}

void Control::SetRenderOffset(int x, int y) {
  Invalidate();  // where it was
  render_offset_ = {x, y};
  Invalidate();
}

Point Control::GetRenderOffset() const {
  return window_ && !IsNoScale() ? window_->ScalePoint(render_offset_) : render_offset_;
}

void Control::SetAlpha(int alpha) {
  alpha_ = alpha;
  Invalidate();
}

void Control::SetHotAlpha(int alpha) {
  hot_alpha_ = alpha;
  Invalidate();
}

void Control::SetClip(bool clip) {
  clip_ = clip;
  Invalidate();
}

void Control::SetMargin(int left, int top, int right, int bottom) {
  margin_ = {left, top, right, bottom};
  ArrangeAncestor();
}

void Control::SetMarginInPixels(const Rect& margin) {
  const Rect unscaled = window_ && !IsNoScale() ? window_->UnscaleRect(margin) : margin;
  SetMargin(unscaled.left, unscaled.top, unscaled.right, unscaled.bottom);
}

Rect Control::GetMargin(bool unscaled) const {
  return unscaled ? margin_ : ScaleSides(margin_);
}

// Texts.

void Control::SetToolTipText(std::string_view text) {
  std::string lines(text);
  ReplaceAll("<n>", "\n", &lines);
  if (lines == tooltip_text_) return;
  tooltip_text_ = std::move(lines);
  if (window_) window_->UpdateToolTip(this);
}

void Control::SetToolTipTextId(std::string_view id) {
  if (tooltip_text_id_ == id) return;
  tooltip_text_id_ = id;
  if (window_) window_->UpdateToolTip(this);
}

std::string Control::GetToolTipText() const {
  return tooltip_text_.empty() ? GetStringById(tooltip_text_id_) : tooltip_text_;
}

int Control::GetToolTipWidth() const {
  return Scale(tooltip_width_);
}

// State.

void Control::SetState(ControlState state) {
  if (state <= kStateHot) hot_alpha_ = state == kStateHot ? 255 : 0;
  state_ = state;
  Invalidate();
}

void Control::LeaveFocus() {
  if (window_ && window_->GetFocusControl() == this) window_->SetFocus(nullptr);
}

void Control::SetVisible(bool visible) {
  if (visible_ == visible) return;
  const WeakFlag alive = GetWeakFlag();
  const bool was_showing = IsVisible();
  if (was_showing) Invalidate();
  visible_ = visible;
  if (!visible) LeaveFocus();
  if (alive.expired()) return;
  focused_ = false;
  if (IsVisible() != was_showing) ArrangeAncestor();
  if (!IsVisible()) PauseGif();
}

void Control::SetInternVisible(bool visible) {
  intern_visible_ = visible;
  if (visible) return;
  PauseGif();
  LeaveFocus();
}

void Control::SetFadeVisible(bool visible) {
  if (visible) {
    animations_.ShowAnimated();
  } else {
    animations_.HideAnimated();
  }
}

void Control::SetEnabled(bool enabled) {
  if (std::exchange(enabled_, enabled) == enabled) return;
  SetState(enabled ? kStateNormal : kStateDisabled);
}

void Control::SetFocus() {
  if (!no_focus_ && window_) window_->SetFocus(this);
}

void Control::SetFocusByKey() {
  const WeakFlag alive = GetWeakFlag();
  SetFocus();
  Control* const focus = alive.expired() || !window_ ? nullptr : window_->GetFocusControl();
  if (focus) focus->ScrollIntoView();  // in a list it is the row
}

// Geometry.

void Control::ArrangeOrInvalidate() {
  if (IsAutoSized()) {
    ArrangeAncestor();
  } else {
    Invalidate();
  }
}

Rect Control::GetPos(bool contain_shadow) const {
  if (contain_shadow || !window_) return position_;
  const Rect shadow = window_->GetShadowCorner();
  return platform::Offset(position_, -shadow.left, -shadow.top);
}

Point Control::GetScrollOffset() const {
  Point offset;
  const Control* child = this;
  for (const Box* box = GetParent(); box; child = box, box = box->GetParent()) {
    const Point scroll = box->GetChildScroll(child);
    offset = {offset.x + scroll.x, offset.y + scroll.y};
  }
  return offset;
}

Rect Control::GetPosWithScrollOffset() const {
  const Point scroll = GetScrollOffset();
  return platform::Offset(position_, -scroll.x, -scroll.y);
}

// Callbacks hear of each scrolling, and may change the tree.
void Control::ScrollIntoView() {
  Rect part = GetPartToShow();
  WeakReference<Control> child(this);
  while (child && child->GetParent()) {
    const WeakReference<Box> box(child->GetParent());
    if (!child->IsFloat()) box->EnsureVisible(part);
    if (!box || !child || child->GetParent() != box.get()) return;
    const Point scroll = box->GetChildScroll(child.get());
    part = platform::Offset(part, -scroll.x, -scroll.y);
    child = WeakReference<Control>(box.get());
  }
}

bool Control::IsPointInWithScrollOffset(Point point) const {
  return GetPosWithScrollOffset().Contains(point);
}

Rect Control::GetPaintedRect() const {
  const Point offset = GetRenderOffset();
  const Rect place = GetPosWithScrollOffset();
  return platform::Unite(place, platform::Offset(place, -offset.x, -offset.y));
}

void Control::SetPos(const Rect& rect) {
  const Rect old = position_;
  position_ = {rect.left, rect.top, std::max(rect.left, rect.right), std::max(rect.top, rect.bottom)};
  if (!window_) return;
  if (!placing_) {
    const WeakFlag alive = GetWeakFlag();
    placing_ = true;
    window_->SendEvent(this, kEventResize);
    if (alive.expired()) return;
    placing_ = false;
  }
  arrange_pending_ = false;
  if (IsVisible()) InvalidateMove(old.empty() ? position_ : old);
}

// Only what its ancestors let show, or a long list would repaint the whole window.
void Control::InvalidateMove(const Rect& old_position) {
  Rect shown = platform::Unite(old_position, position_);
  const Control* child = this;
  for (const Box* box = GetParent(); box && !shown.empty(); child = box, box = box->GetParent()) {
    const Point scroll = box->GetChildScroll(child);
    shown = platform::Intersect(platform::Offset(shown, -scroll.x, -scroll.y), box->GetPos());
  }
  if (!shown.empty()) window_->Invalidate(shown);
}

bool Control::GetKeptEstimate(Size available, Size* size) const {
  if (re_estimate_ || (estimate_by_width_ && available.width != estimated_for_)) return false;
  *size = estimate_;
  return true;
}

void Control::KeepEstimate(Size available, Size size, bool by_width) {
  re_estimate_ = false;
  estimate_ = size;
  estimated_for_ = available.width;
  estimate_by_width_ = by_width;
}

int Control::GetOfferedWidth(Size available) const {
  const int fixed = GetFixedWidth();
  if (fixed >= 0) return fixed;
  if (fixed == kAuto && GetMaxWidth() >= 0) return GetMaxWidth();
  const Rect margin = GetMargin();
  return std::max(ClampWidth(available.width - margin.left - margin.right), 0);
}

Size Control::EstimateSize(Size available) {
  Size size{GetFixedWidth(), GetFixedHeight()};
  if (!IsAutoSized() || GetKeptEstimate(available, &size)) return size;
  Size content;
  if (Image* image = GetEstimateImage()) {
    if (image->attribute.HasDestination()) {
      const Rect area = ScaleSides(image->attribute.destination);
      content = {area.width(), area.height()};
    } else if (LoadImage(image)) {
      content = {image->info()->width, image->info()->height};
    }
  }
  bool by_width = false;
  const Size text = EstimateText(available, &by_width);
  if (size.width == kAuto) size.width = std::max(content.width, text.width);
  if (size.height == kAuto) size.height = std::max(content.height, text.height);
  KeepEstimate(available, size, by_width);
  return size;
}

Control* Control::FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point) {
  if ((flags & kFindVisible) && !IsVisible()) return nullptr;
  if ((flags & kFindEnabled) && !IsEnabled()) return nullptr;
  if ((flags & kFindHitTest) && (!IsMouseEnabled() || !position_.Contains(point))) return nullptr;
  return callback(this) ? this : nullptr;
}

// Drags.

platform::DropEffect Control::OnDragEnter(const platform::DragEvent& event) {
  if (DragEnter(event)) return platform::DropEffect::kCopy;
  return parent_ ? parent_->OnDragEnter(event) : platform::DropEffect::kNone;
}

platform::DropEffect Control::OnDragOver(const platform::DragEvent& event) {
  if (DragOver(event)) return platform::DropEffect::kCopy;
  return parent_ ? parent_->OnDragOver(event) : platform::DropEffect::kNone;
}

void Control::OnDragLeave() {
  if (!DragLeave() && parent_) parent_->OnDragLeave();
}

platform::DropEffect Control::OnDrop(const platform::DragEvent& event) {
  const WeakReference<Box> parent(parent_);
  if (Drop(event)) return platform::DropEffect::kCopy;
  return parent ? parent->OnDrop(event) : platform::DropEffect::kNone;
}

bool Control::Drop(const platform::DragEvent& event) {
  if (!drop_target_) return false;
  SendEvent(kEventDrop, 0, reinterpret_cast<intptr_t>(event.data));
  return true;
}

}  // namespace ui
