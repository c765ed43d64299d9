#include "ui/framework/box.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {

Box::Box(std::unique_ptr<Layout> layout) : layout_(std::move(layout)) {
  layout_->SetOwner(this);
}

Box::~Box() {
  for (Control* child : std::exchange(items_, {})) {
    if (auto_destroy_) {
      delete child;
    } else if (child->GetParent() == this) {
      child->SetWindow(child->GetWindow(), nullptr, false);
    }
  }
}

// Children.

Control* Box::GetItemAt(int index) const {
  return index >= 0 && index < static_cast<int>(items_.size()) ? items_[index] : nullptr;
}

int Box::GetItemIndex(const Control* control) const {
  const auto found = std::find(items_.begin(), items_.end(), control);
  return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
}

// Initialised as soon as there is a window.
void Box::Adopt(Control* control) {
  if (window_) {
    window_->InitControls(control, this);
  } else {
    control->SetWindow(nullptr, this, false);
  }
  if (control->IsInternVisible() != ShowsContent()) control->SetInternVisible(ShowsContent());
}

bool Box::Add(Control* control) {
  return Box::AddAt(control, static_cast<int>(items_.size()));
}

bool Box::AddAt(Control* control, int index) {
  if (!control || index < 0 || index > static_cast<int>(items_.size())) return false;
  Adopt(control);
  items_.insert(items_.begin() + index, control);
  Arrange();
  return true;
}

bool Box::AddRange(const std::vector<Control*>& controls) {
  for (Control* control : controls) {
    if (!control) continue;
    Adopt(control);
    items_.push_back(control);
  }
  Arrange();
  return true;
}

void Box::Discard(Control* control) {
  if (!auto_destroy_) {
    if (control->GetParent() == this) control->SetWindow(control->GetWindow(), nullptr, false);
  } else if (delayed_destroy_ && window_) {
    window_->AddDelayedCleanup(control);
  } else {
    delete control;
  }
}

bool Box::Remove(Control* control) {
  const int index = Box::GetItemIndex(control);
  if (index < 0) return false;
  items_.erase(items_.begin() + index);
  Arrange();
  Discard(control);
  return true;
}

bool Box::RemoveAt(int index) {
  return Box::Remove(Box::GetItemAt(index));
}

void Box::RemoveAll() {
  for (Control* child : std::exchange(items_, {})) Discard(child);
  Arrange();
}

bool Box::SetItemIndex(Control* control, int index) {
  const int old = Box::GetItemIndex(control);
  if (old < 0 || index < 0 || index >= static_cast<int>(items_.size())) return false;
  items_.erase(items_.begin() + old);
  items_.insert(items_.begin() + index, control);
  Arrange();
  return true;
}

Control* Box::FindSubControl(std::string_view name) const {
  const auto is_it = [this, name](Control* control) {
    return control != this && platform::EqualsIgnoringCase(control->GetName(), name);
  };
  return const_cast<Box*>(this)->FindControl(is_it, {}, kFindAll);
}

// Layout.

void Box::ReSetLayout(std::unique_ptr<Layout> layout) {
  layout_ = std::move(layout);
  layout_->SetOwner(this);
  Arrange();
}

Rect Box::GetPaddingPos() const {
  return Deflate(position_, layout_->GetPadding());
}

Size Box::EstimateSize(Size available) {
  Size size{GetFixedWidth(), GetFixedHeight()};
  if (IsAutoSized() && !GetKeptEstimate(available, &size)) {
    const Rect padding = layout_->GetPadding();
    const Size inner{GetOfferedWidth(available) - padding.left - padding.right,
                     available.height - padding.top - padding.bottom};
    const Size content = layout_->EstimateSizeByChild(items_, inner);
    bool by_width = layout_->FollowsWidth() || std::ranges::any_of(items_, [](const Control* child) {
                      return child->IsVisible() && child->IsEstimateByWidth();
                    });
    const Size text = EstimateText(available, &by_width);
    if (size.width == kAuto) size.width = std::max(content.width, text.width);
    if (size.height == kAuto) size.height = std::max(content.height, text.height);
    KeepEstimate(available, size, by_width);
  }
  return {size.width, std::min(size.height, GetMaxHeight())};
}

void Box::SetPos(const Rect& rect) {
  const WeakFlag alive = GetWeakFlag();
  Control::SetPos(rect);
  if (!alive.expired()) PlaceContent();
}

// Callbacks may change the children: those that are placed stay until the event is over.
void Box::PlaceContent() {
  if (items_.empty()) return;
  const std::vector<Control*> items = items_;
  layout_->ArrangeChild(items, GetPaddingPos());
}

void Box::SetReEstimateSize() {
  Control::SetReEstimateSize();
  for (Control* child : items_) child->SetReEstimateSize();
}

// What holds for all that is in the box.

void Box::SetWindow(Window* window, Box* parent, bool init) {
  for (Control* child : items_) child->SetWindow(window, this, init);
  Control::SetWindow(window, parent, init);
}

void Box::TellChildrenVisibility() {
  const WeakFlag alive = GetWeakFlag();
  const bool visible = ShowsContent();
  const std::vector<Control*> items = items_;
  for (Control* child : items) {
    child->SetInternVisible(visible);
    if (alive.expired()) return;
  }
}

void Box::SetVisible(bool visible) {
  const WeakFlag alive = GetWeakFlag();
  const bool was_showing = ShowsContent();
  Control::SetVisible(visible);
  if (!alive.expired() && ShowsContent() != was_showing) TellChildrenVisibility();
}

void Box::SetInternVisible(bool visible) {
  const WeakFlag alive = GetWeakFlag();
  Control::SetInternVisible(visible);
  if (!alive.expired()) TellChildrenVisibility();
}

void Box::SetEnabled(bool enabled) {
  if (IsEnabled() == enabled) return;
  Control::SetEnabled(enabled);
  for (Control* child : items_) child->SetEnabled(enabled);
}

void Box::AsyncLoadImage() {
  Control::AsyncLoadImage();
  for (Control* child : items_) child->AsyncLoadImage();
}

void Box::ClearImageCache() {
  Control::ClearImageCache();
  for (Control* child : items_) child->ClearImageCache();
}

Control* Box::FindControl(const FindControlCallback& callback, Point point, uint32_t flags, Point scroll) {
  if ((flags & kFindVisible) && !IsVisible()) return nullptr;
  if ((flags & kFindEnabled) && !IsEnabled()) return nullptr;
  const bool hit_test = flags & kFindHitTest;
  if (hit_test && !position_.Contains(point)) return nullptr;
  if (hit_test && !mouse_child_) return Control::FindControl(callback, point, flags);
  if (flags & kFindThisFirst) {
    if (Control* found = Control::FindControl(callback, point, flags)) return found;
  }
  const bool in_content = hit_test && GetPaddingPos().Contains(point);
  const Point moved = hit_test ? Point{point.x + scroll.x, point.y + scroll.y} : point;
  for (size_t i = 0; i < items_.size(); ++i) {
    Control* child = items_[flags & kFindTopFirst ? items_.size() - 1 - i : i];
    if (hit_test && !in_content && !child->IsFloat()) continue;
    if (Control* found = child->FindControl(callback, child->IsFloat() ? point : moved, flags)) return found;
  }
  return flags & kFindThisFirst ? nullptr : Control::FindControl(callback, point, flags);
}

void Box::SetAttribute(std::string_view name, std::string_view value) {
  if (layout_->SetAttribute(name, value)) return;
  if (name == "clip") {
    SetClip(ReadBool(value));
  } else if (name == "mousechild") {
    SetMouseChildEnabled(ReadBool(value));
  } else {
    Control::SetAttribute(name, value);
  }
}

void Box::HandleMessageTemplate(const EventArgs& args) {
  if (args.type < kEventNone) return HandleMessage(args);
  const WeakFlag alive = GetWeakFlag();
  bool go_on = args.sender != this || RunOwnCallbacks(args, alive);
  if (alive.expired()) return;
  // These hear an event also when the box's own callbacks ended it.
  for (const EventType type : {args.type, kEventAll}) {
    if (!bubbled_events_.Has(type)) continue;
    go_on = bubbled_events_.Run(type, args, alive);
    if (alive.expired()) return;
  }
  if (!go_on) return;
  for (const EventType type : {args.type, kEventAll}) {
    if (!xml_bubbled_events_.Has(type)) continue;
    go_on = xml_bubbled_events_.Run(type, args, alive);
    if (alive.expired()) return;
  }
  if (go_on) HandleMessage(args);
}

void Box::Paint(platform::Canvas* canvas, const Rect& paint) {
  if (platform::Intersect(paint, position_).empty()) return;
  Control::Paint(canvas, paint);
  for (Control* child : items_) {
    if (child->IsVisible()) child->AlphaPaint(canvas, paint);
  }
}

}  // namespace ui
