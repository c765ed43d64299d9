#include <algorithm>

#include "platform/window/canvas.h"
#include "ui/framework/box.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kMostPasses = 10;  // a callback may move again what was just placed
constexpr Rect kShadowCorner{13, 13, 13, 13};
constexpr Size kUnlimited{99999, 99999};

// The shadow adds to the members that are set.
Size AddSides(Size size, const Rect& sides, int sign) {
  if (size.width > 0) size.width += sign * (sides.left + sides.right);
  if (size.height > 0) size.height += sign * (sides.top + sides.bottom);
  return size;
}

}  // namespace

// Painting.

void Window::Invalidate(const Rect& rect) {
  if (paint_locks_ > 0) {
    locked_dirt_ = platform::Unite(locked_dirt_, rect);
  } else if (handle_) {
    platform::Invalidate(handle_, rect);
  }
}

Rect Window::GetClientRect() const {
  const Rect rect = platform::GetRect(handle_);
  return {0, 0, rect.width(), rect.height()};
}

bool Window::PlacePending() {
  const WeakFlag alive = GetWeakFlag();
  if (root_->IsArrangePending()) {
    root_->SetPos(GetClientRect());
    return !alive.expired();
  }
  std::vector<WeakReference<Control>> pending;
  const auto collect = [&pending](Control* control) {
    if (control->IsArrangePending()) pending.emplace_back(control);
    return false;
  };
  root_->FindControl(collect, {}, kFindVisible | kFindThisFirst);
  for (const WeakReference<Control>& control : pending) {
    if (control && control->IsArrangePending()) control->SetPos(control->GetPos());
    if (alive.expired()) return false;
  }
  return true;
}

bool Window::UpdateLayout() {
  const WeakFlag alive = GetWeakFlag();
  const bool follows_content =
      root_ && (root_->GetFixedWidth() == Control::kAuto || root_->GetFixedHeight() == Control::kAuto);
  if (needs_update_ && follows_content && root_->IsArrangePending()) {
    const Rect rect = platform::GetRect(handle_);
    const Size size = GetInitSize();
    platform::SetRect(handle_, {rect.left, rect.top, rect.left + size.width, rect.top + size.height});
    if (alive.expired()) return false;
  }
  for (int i = 0; i < kMostPasses && needs_update_ && root_ && !GetClientRect().empty(); ++i) {
    needs_update_ = false;
    if (!PlacePending()) return false;
  }
  if (root_ && std::exchange(first_layout_, false)) OnInitLayout();
  return !alive.expired();
}

void Window::OnPaint(platform::Canvas* canvas, const Rect& dirty) {
  if (UpdateLayout() && root_ && root_->IsVisible()) root_->AlphaPaint(canvas, dirty);
}

void Window::OnInitLayout() {}

void Window::OnSize(Size size, platform::WindowState state) {
  const WeakFlag alive = GetWeakFlag();
  if (focus_) focus_->SendEvent(kEventWindowSize);
  if (!alive.expired() && root_) root_->ArrangeSelf();
}

WindowPaintLock::WindowPaintLock(Window* window, bool discard) : window_(window), discard_(discard) {
  ++window->paint_locks_;
}

WindowPaintLock::~WindowPaintLock() {
  Window* const window = window_.get();
  if (!window || --window->paint_locks_ > 0) return;
  const Rect dirt = std::exchange(window->locked_dirt_, {});
  if (!discard_ && !dirt.empty()) window->Invalidate(dirt);
}

// The shadow.

Control* Window::AttachShadow(Control* root) {
  if (!shadow_attached_ || !root) return root;
  auto* const box = new Box;
  box->SetNoScale();
  box->SetWindow(this);
  const Rect& corner = kShadowCorner;
  const int width = root->GetFixedWidth(), height = root->GetFixedHeight();
  box->SetFixedWidth(width < 0 ? width : width + corner.left + corner.right);
  box->SetFixedHeight(height < 0 ? height : height + corner.top + corner.bottom);
  box->GetLayout()->SetPadding(corner.left, corner.top, corner.right, corner.bottom);
  box->SetBkImage("file='../public/bk/bk_shadow.png' corner='13,13,13,13'");
  box->Add(root);
  return box;
}

void Window::SetShadowAttached(bool on) {
  shadow_attached_ = on;
}

Rect Window::GetShadowCorner() const {
  return shadow_attached_ ? kShadowCorner : Rect();
}

void Window::SetCustomShadow(const Rect& sides) {
  custom_shadow_ = sides;
}

void Window::SetCustomShadowUnscaled() {
  custom_shadow_unscaled_ = true;
}

Rect Window::GetCustomShadow() const {
  return custom_shadow_unscaled_ || shadow_attached_ ? custom_shadow_ : ScaleRect(custom_shadow_);
}

// Sizes.

void Window::SetSkinSize(int width, int height) {
  skin_size_ = {width, height};
}

Size Window::GetSkinSize() const {
  return ScaleSize(skin_size_);
}

// That of the root where it has one, else that of its content; without a size of the content, the skin's.
Size Window::GetInitSize() const {
  if (!root_) return AddSides(GetSkinSize(), GetShadowCorner(), 1);
  const int width = root_->GetFixedWidth(), height = root_->GetFixedHeight();
  const bool follows_content = width == Control::kAuto || height == Control::kAuto;
  Size size = follows_content ? root_->EstimateSize(kUnlimited) : AddSides(GetSkinSize(), GetShadowCorner(), 1);
  if (width >= 0) size.width = width;
  if (height >= 0) size.height = height;
  return size;
}

void Window::SetMinInfo(int width, int height, bool contain_shadow) {
  min_info_ = {width, height};
  min_with_shadow_ = contain_shadow;
}

Size Window::GetMinInfo(bool contain_shadow) const {
  return AddSides(ScaleSize(min_info_), GetShadowCorner(), int{contain_shadow} - int{min_with_shadow_});
}

void Window::SetMaxInfo(int width, int height, bool contain_shadow) {
  max_info_ = {width, height};
  max_with_shadow_ = contain_shadow;
}

Size Window::GetMaxInfo(bool contain_shadow) const {
  return AddSides(ScaleSize(max_info_), GetShadowCorner(), int{contain_shadow} - int{max_with_shadow_});
}

void Window::SetSizeBox(const Rect& sides) {
  size_box_ = sides;
}

Rect Window::GetSizeBox() const {
  return ScaleRect(size_box_);
}

void Window::SetCaptionRect(const Rect& caption) {
  caption_ = caption;
}

Rect Window::GetCaptionRect() const {
  return ScaleRect(caption_);
}

void Window::SetRoundCorner(int width, int height) {
  round_corner_ = {width, height};
}

Size Window::GetRoundCorner() const {
  return ScaleSize(round_corner_);
}

// Places.

Rect Window::GetPos(bool contain_shadow) const {
  const Rect rect = platform::GetRect(handle_);
  return contain_shadow ? rect : Deflate(rect, GetShadowCorner());
}

void Window::SetPos(const Rect& rect, bool contain_shadow) {
  platform::SetRect(handle_, contain_shadow ? rect : Inflate(rect, GetShadowCorner()));
}

void Window::CenterInRect(const Rect& center, const Rect& bounds) {
  const Rect rect = GetPos(true);
  const auto place = [](int begin, int end, int length, int least, int most) {
    const int at = (begin + end) / 2 - length / 2;
    return at < least ? least : std::min(at, std::max(most - length, least));
  };
  const int x = place(center.left, center.right, rect.width(), bounds.left, bounds.right);
  const int y = place(center.top, center.bottom, rect.height(), bounds.top, bounds.bottom);
  SetPos({x, y, x + rect.width(), y + rect.height()}, true);
}

void Window::CenterWindow() {
  const WindowId owner = platform::GetOwner(handle_);
  const Point cursor = platform::GetCursorPosition();
  const Rect around = owner ? platform::GetRect(owner) : Rect{cursor.x, cursor.y, cursor.x + 1, cursor.y + 1};
  const Rect area = platform::GetMonitorAt(around).work_area;
  const bool over_owner = owner && platform::GetState(owner) != platform::WindowState::kMinimized;
  CenterInRect(over_owner ? around : area, area);
}

void Window::CenterWindowOnMonitor(const Window* window) {
  const Rect area = platform::GetMonitorAt((window ? window : this)->GetPos(true)).work_area;
  CenterInRect(area, area);
}

}  // namespace ui
