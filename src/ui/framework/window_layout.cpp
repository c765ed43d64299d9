/*
 * Decides how large a window is and where it stands, places its controls and paints them. A paint
 * first runs UpdateLayout, which places what is pending, then draws the tree from the root and the
 * focus ring over it. Dirt passes through Invalidate, which drops what the coming paint covers
 * anyway and gathers the rest while a WindowPaintLock lives. Sizes are kept unscaled and scaled
 * when read, while the shadow is in plain pixels and wraps the root as a box of its own. Callbacks
 * can destroy the window during the layout, so a weak flag is checked after them.
 */
#include <algorithm>

#include "platform/window/canvas.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kMostPasses = 10;  // a callback may move again what was just placed
constexpr Rect kShadowCorner{13, 13, 13, 13};
constexpr Rect kHairline{1, 1, 1, 1};  // in its place without a compositor, where it would be black
constexpr int kUnlimited = 99999;
constexpr int kRingWidth = 2;  // and as far away from a button
constexpr Size kRingCorners{20, 20}, kInnerRingCorners{16, 16}, kFieldRingCorners{16, 16};

// The shadow adds to the members that are set.
Size AddSides(Size size, const Rect& sides, int sign) {
  // A member of 0 is unset and stays 0, so a missing limit does not turn into the bare width of
  // the shadow: with sides of 13 and sign 1, 300 becomes 326 and 0 stays 0.
  if (size.width > 0) size.width += sign * (sides.left + sides.right);
  if (size.height > 0) size.height += sign * (sides.top + sides.bottom);
  return size;
}

}  // namespace

// Painting.

void Window::Invalidate(const Rect& rect) {
  // OnPaint sets next_painted_ for the time of the layout. What lies wholly inside it is drawn by
  // that same paint, and asking for it again would only bring a further one.
  if (platform::Unite(next_painted_, rect) == next_painted_) return;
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

// Returns false when a callback has destroyed the window, after which no member may be touched. A
// pending root is placed over the whole client area, and whatever is still pending then waits for
// the next pass.
bool Window::PlacePending() {
  const WeakFlag alive = GetWeakFlag();
  if (root_->IsArrangePending()) {
    root_->SetPos(GetClientRect());
    return !alive.expired();
  }
  // Collected first and placed afterwards, since SetPos may change the tree that is walked. The
  // references are weak because placing one control may delete another, and the pending flag is
  // asked again because it may also have placed it.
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
  // A root with an automatic side gives the window its size before anything is placed in it; the
  // top left corner stays where it is.
  if (needs_update_ && follows_content && root_->IsArrangePending()) {
    const Rect rect = platform::GetRect(handle_);
    const Size size = GetInitSize();
    platform::SetRect(handle_, {rect.left, rect.top, rect.left + size.width, rect.top + size.height});
    if (alive.expired()) return false;
  }
  // The flag is cleared before the pass, so a callback that sets it again gets another one. An
  // empty client area leaves it set for a later call.
  for (int i = 0; i < kMostPasses && needs_update_ && root_ && !GetClientRect().empty(); ++i) {
    needs_update_ = false;
    if (!PlacePending()) return false;
  }
  // The flag falls before the call, so a layout that OnInitLayout sets off does not call it a
  // second time.
  if (root_ && std::exchange(first_layout_, false)) OnInitLayout();
  return !alive.expired();
}

void Window::OnPaint(platform::Canvas* canvas, const Rect& dirty) {
  next_painted_ = dirty;
  if (!UpdateLayout()) return;
  // Has to be cleared before anything below invalidates, or a request for the same area would
  // count as covered and be lost.
  next_painted_ = {};
  // Where callbacks change the layout again and again, the rest comes next time.
  if (needs_update_ && root_) Invalidate(dirty);
  if (!root_ || !root_->IsVisible()) return;
  root_->AlphaPaint(canvas, dirty);
  PaintFocusRing(canvas);
}

// Around the focused control: a field always has its ring, a button once the keys are used.

void Window::SetKeysUsed(bool used) {
  // Both rings are needed: the one painted last may be empty when the keys come into use, the one
  // due now when they go out of use.
  if (std::exchange(keys_used_, used) != used) Invalidate(platform::Unite(focus_ring_, GetFocusRing()));
}

Rect Window::GetFocusRing() const {
  const FocusRing ring = focus_ && focus_->IsVisible() ? focus_->GetFocusRing() : FocusRing::kNone;
  if (ring == FocusRing::kNone || (ring == FocusRing::kButton && !keys_used_)) return {};
  // At a scale of 1 the ring of a field reaches 2 pixels beyond the control and that of a button
  // 4.
  const int away = (ring == FocusRing::kField ? 1 : 2) * ScaleInt(kRingWidth);
  return Inflate(focus_->GetPosWithScrollOffset(), {away, away, away, away});
}

void Window::PaintFocusRing(platform::Canvas* canvas) {
  const Rect ring = GetFocusRing();
  if (ring != focus_ring_) Invalidate(platform::Unite(ring, focus_ring_));  // the control moved, or it is another one
  focus_ring_ = ring;
  if (ring.empty()) return;
  const int away = 2 * ScaleInt(kRingWidth);
  Rect shown = GetClientRect();
  // The ancestors cut the ring, so that of a control scrolled out of its box does not show
  // outside. They are widened by the distance of a button's ring, or a control at the very edge
  // would lose its own.
  for (const Box* box = focus_->GetParent(); box; box = box->GetParent()) {
    shown = platform::Intersect(shown, Inflate(box->GetPosWithScrollOffset(), {away, away, away, away}));
  }
  const ClipRect clip(canvas, shown);
  const bool is_field = focus_->GetFocusRing() == FocusRing::kField;
  canvas->DrawRoundRect(
      ring, ScaleSize(is_field ? kFieldRingCorners : kRingCorners),
      {.color = GetColorByName(is_field ? "accent_tint_2" : "sk_theme_text"), .width = double(ScaleInt(kRingWidth))});
  if (is_field) return;
  // On a dark ground only this line is seen.
  const int width = ScaleInt(kRingWidth);
  canvas->DrawRoundRect(Deflate(ring, {width, width, width, width}), ScaleSize(kInnerRingCorners),
                        {.color = GetColorByName("white"), .width = double(ScaleInt(1))});
}

void Window::OnSize(Size size, platform::WindowState state) {
  const WeakFlag alive = GetWeakFlag();
  // The handler of this event may destroy the window, so root_ is read only if the flag is still
  // alive.
  if (focus_) focus_->SendEvent(kEventWindowSize);
  if (!alive.expired() && root_) root_->ArrangeSelf();
}

WindowPaintLock::WindowPaintLock(Window* window, bool discard) : window_(window), discard_(discard) {
  ++window->paint_locks_;
}

WindowPaintLock::~WindowPaintLock() {
  Window* const window = window_.get();
  // Locks nest, and the one that ends last decides with its own discard_ whether the gathered dirt
  // is repainted or dropped. The count is 0 by then, so Invalidate does not gather it again.
  if (!window || --window->paint_locks_ > 0) return;
  const Rect dirt = std::exchange(window->locked_dirt_, {});
  if (!discard_ && !dirt.empty()) window->Invalidate(dirt);
}

// The shadow.

Control* Window::AttachShadow(Control* root) {
  // Returns what is to be the root: the given control, or the box around it. SetShadowAttached has
  // to come before, since the box and its padding are settled here.
  if (!shadow_attached_ || !root) return root;
  auto* const box = new Box;
  box->SetNoScale();
  box->SetWindow(this);
  const Rect corner = GetShadowCorner();
  box->GetLayout()->SetPadding(corner.left, corner.top, corner.right, corner.bottom);
  if (composited_) {
    box->SetBkImage("file='../public/bk/bk_shadow.png' corner='22,22,22,22'");
  } else {
    box->SetBkColor("bk_white");
    box->SetBorderColor("bk_edge");
    box->SetBorderSize(1);
  }
  box->Add(root);
  shadow_ = box;
  FitShadow();
  return box;
}

void Window::FitShadow() {
  const Control* const content = shadow_ ? static_cast<Box*>(shadow_)->GetItemAt(0) : nullptr;
  if (!content) return;
  const int width = content->GetFixedWidth(), height = content->GetFixedHeight();
  const Rect ring = GetShadowCorner();
  // A negative size is no length but a mode such as kAuto and is handed on as it is. Content 300
  // wide makes the box 326 wide with the composited shadow and 302 with the hairline.
  shadow_->SetFixedWidth(width < 0 ? width : width + ring.left + ring.right);
  shadow_->SetFixedHeight(height < 0 ? height : height + ring.top + ring.bottom);
}

void Window::SetShadowAttached(bool on) {
  shadow_attached_ = on;
}

Rect Window::GetShadowCorner() const {
  if (!shadow_attached_) return {};
  return composited_ ? kShadowCorner : kHairline;
}

// Sizes.

void Window::SetSkinSize(int width, int height) {
  skin_size_ = {width, height};
}

Size Window::GetSkinSize() const {
  return ScaleSize(skin_size_);
}

// The root's own size counts before that of its content, and the skin's is for a root that fills its window.
Size Window::GetInitSize() const {
  Size size = AddSides(GetSkinSize(), GetShadowCorner(), 1);
  if (!root_) return size;
  const int width = root_->GetFixedWidth(), height = root_->GetFixedHeight();
  if (width >= 0) size.width = width;
  if (height >= 0) size.height = height;
  if (width == Control::kAuto || height == Control::kAuto) {
    // A known width limits the estimate, so that the height is the one the content needs at this
    // width.
    const bool is_wide = width != Control::kAuto && size.width > 0;
    const Size content = root_->EstimateSize({is_wide ? size.width : kUnlimited, kUnlimited});
    if (width == Control::kAuto) size.width = content.width;
    if (height == Control::kAuto) size.height = content.height;
  }
  return size;
}

void Window::SetMinInfo(int width, int height, bool contain_shadow) {
  min_info_ = {width, height};
  min_with_shadow_ = contain_shadow;
}

Size Window::GetMinInfo(bool contain_shadow) const {
  // The factor is 1, 0 or -1. A limit of 300 set without the shadow and asked for with it gives
  // 326 under a compositor; set with it and asked for without, it gives 274.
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
    // A window longer than the bounds begins at their start, so its top left stays in reach: 1200
    // centered in 0 to 1000 would begin at -100 and is put at 0.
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
  // A minimized owner has no useful place to center over, so it only tells the monitor, as the
  // cursor does without an owner.
  const bool over_owner = owner && platform::GetState(owner) != platform::WindowState::kMinimized;
  CenterInRect(over_owner ? around : area, area);
}

void Window::CenterWindowOnMonitor(const Window* window) {
  const Rect area = platform::GetMonitorAt((window ? window : this)->GetPos(true)).work_area;
  CenterInRect(area, area);
}

}  // namespace ui
