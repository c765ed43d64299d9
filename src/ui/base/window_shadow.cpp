/*
 * Puts the shadow of a large window on the desktop as four strip windows beside it. WindowShadows
 * creates them, and each event of the owner leads to Update, which decides from the owner's state
 * and the active window whether they show. Show then places them and switches only those whose
 * visibility differs. Two timers lead back to Update, for changes that no event of the owner
 * reports.
 */
#include "ui/base/window_shadow.h"

#include "ui/base/window_util.h"

namespace ui {
namespace {

constexpr int kArrivalMs = 200, kWatchMs = 200;
constexpr int kBoldThickness = 18, kThinThickness = 13;

// By style and side.
constexpr const char* kImages[2][4] = {{"file='bk_bold.png' source='0,18,18,78' corner='0,20,0,20'",
                                        "file='bk_bold.png' source='0,0,96,18' corner='30,0,30,0'",
                                        "file='bk_bold.png' source='78,18,96,78' corner='0,20,0,20'",
                                        "file='bk_bold.png' source='0,78,96,96' corner='30,0,30,0'"},
                                       {"file='bk_thin.png' source='0,13,13,83' corner='0,20,0,20'",
                                        "file='bk_thin.png' source='0,0,96,13' corner='30,0,30,0'",
                                        "file='bk_thin.png' source='83,13,96,83' corner='0,20,0,20'",
                                        "file='bk_thin.png' source='0,83,96,96' corner='30,0,30,0'"}};

// Climbs from `window` through its owners; each one on the way has to lie within the owner's
// frame, or Unite would enlarge it. With a frame of 0,0,800,600 a menu at 700,500,900,550 gives
// 0,0,900,600, so the answer is false. A chain that ends at 0 without meeting the owner is false
// too.
bool IsOwnedAndInside(WindowId window, WindowId owner) {
  const Rect frame = platform::GetRect(owner);
  for (; window && window != owner; window = platform::GetOwner(window)) {
    if (platform::Unite(frame, platform::GetRect(window)) != frame) return false;
  }
  return window == owner;
}

}  // namespace

WindowShadow::WindowShadow(Side side, ShadowStyle style) : side_(side), style_(style) {
  SetShadowAttached(false);
}

void WindowShadow::InitWindow() {
  Control* const strip = FindControl("bk_shadow");
  // The thickness is a fixed number of pixels, so the strip must not be scaled either.
  strip->SetNoScale();
  strip->SetBkImage(kImages[static_cast<int>(style_)][side_]);
}

void WindowShadow::UpdatePosition() {
  const auto [left, top, right, bottom] = platform::GetRect(platform::GetOwner(GetHandle()));
  const int thickness = style_ == ShadowStyle::kBold ? kBoldThickness : kThinThickness;
  // In the order of Side, as are the rows of kImages. Top and bottom also cover the corners: for a
  // bold shadow around 100,100,500,400 the top strip is 82,82,518,100 and the left one
  // 82,100,100,400.
  const Rect places[] = {{left - thickness, top, left, bottom},
                         {left - thickness, top - thickness, right + thickness, top},
                         {right, top, right + thickness, bottom},
                         {left - thickness, bottom, right + thickness, bottom + thickness}};
  SetPos(places[side_]);
}

WindowShadows::WindowShadows(Window* owner, ShadowStyle style)
    : owner_(owner->GetHandle()), owner_shown_(platform::IsVisible(owner_)) {
  for (const auto side : {WindowShadow::kLeft, WindowShadow::kTop, WindowShadow::kRight, WindowShadow::kBottom}) {
    auto* const shadow = new WindowShadow(side, style);
    // Only a weak reference: Show skips a strip that is gone.
    sides_[side] = shadow;
    shadow->Create(
        {.kind = WindowOptions::kTip, .owner = owner_, .translucent = true, .rect = CalcPopupAnchor(owner_)});
  }
}

void WindowShadows::OnOwnerShown(bool shown) {
  owner_shown_ = shown;
  Update();
}

void WindowShadows::Update() {
  const platform::WindowState state = platform::GetState(owner_);
  const bool on_screen = owner_shown_ && state != platform::WindowState::kMinimized;
  // Only the change from off screen to on screen starts the wait. Later calls find `on_screen_`
  // true and do not restart it, and the strips stay hidden until it is over.
  if (!std::exchange(on_screen_, on_screen) && on_screen) arrival_.Start(kArrivalMs, [this] { Update(); });
  const WindowId active = platform::GetActiveWindow();
  const bool show = on_screen && state == platform::WindowState::kNormal && !arrival_.IsRunning() &&
                    (active == owner_ || IsOwnedAndInside(active, owner_));
  Show(show);
  // Each pass starts the next one, until the owner itself is active or the strips are hidden.
  if (show && active != owner_) watch_.Start(kWatchMs, [this] { Update(); });
}

void WindowShadows::Show(bool show) {
  for (const WeakReference<WindowShadow>& side : sides_) {
    if (!side) continue;
    // Placed before it is shown, so that it does not appear at its old position.
    if (show) side->UpdatePosition();
    if (show == platform::IsVisible(side->GetHandle())) continue;
    // kNoActivate leaves the activation where it is. An active strip would lie outside the owner's
    // frame, and Update would hide all four.
    platform::ShowWindow(side->GetHandle(), show ? platform::Show::kNoActivate : platform::Show::kHide);
  }
}

}  // namespace ui
