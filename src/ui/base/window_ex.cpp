/*
 * Gives the client's windows their common behaviour on top of WindowImplBase: the entry in the
 * WindowsManager, the shadow strips, modality by a disabled owner, and a focus that survives
 * deactivation. Create enters the window in the manager; OnFinalMessage and the destructor both
 * take it out. A handler that goes on after a call which may delete the object takes a WeakFlag
 * first and checks it before it touches a member.
 */
#include "ui/base/window_ex.h"

#include <algorithm>
#include <charconv>

#include "model/notify/delegates.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "ui/base/window_shadow.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"

namespace ui {
namespace {

std::string ToHex(const void* address) {
  // Sixteen hexadecimal digits hold a 64-bit address. to_chars writes no terminating null, so the
  // string is built from begin and end.
  char digits[16];
  return {digits, std::to_chars(std::begin(digits), std::end(digits), reinterpret_cast<uintptr_t>(address), 16).ptr};
}

void LogFirstPaint() {
  static bool logged = false;
  // The flag is shared by all windows, so only the first paint of the process is logged.
  if (std::exchange(logged, true)) return;
  LOG(INFO) << "First window painted after " << platform::NowMs() - platform::ProcessStartMs() << " ms";
}

}  // namespace

WindowEx::WindowEx() : window_id_(ToHex(this)) {}

WindowEx::~WindowEx() {
  WindowsManager::GetInstance()->RemoveWindow(this);
}

// Life.

void WindowEx::EnableShadow(ShadowStyle style) {
  // Create reads this to decide on translucency, so the ring has to be off before it runs.
  SetShadowAttached(false);
  shadow_style_ = style;
}

WindowId WindowEx::Create(const WindowOptions& options) {
  WindowsManager::GetInstance()->AddWindow(this);
  WindowOptions own = options;
  // Adds to what the caller chose: a translucency asked for in `options` stays, with or without
  // the ring.
  own.translucent |= IsShadowAttached();
  if (!WindowImplBase::Create(own)) return 0;
  SetWindowIcon();
  // The strips need the handle as their owner, so they come after the creation. Otherwise
  // `shadows_` stays null, which the event handlers check.
  if (shadow_style_ && IsComposited()) shadows_ = std::make_unique<WindowShadows>(this, *shadow_style_);
  return GetHandle();
}

void WindowEx::SetWindowIcon() {
  if (const ImageInfoPtr icon = GetImageInfo({.path = ResolveResourcePath("program/101.svg"), .cache = true})) {
    SetIcon(icon->animation.frames.front());
  }
}

void WindowEx::OnClose() {
  if (!platform::IsEnabled(GetHandle())) return ActivateWindow();  // which hands the focus to its dialog
  const WeakFlag alive = GetWeakFlag();
  // OnCloseRequest may destroy the window and still return false; the base must not be called
  // then.
  if (!OnCloseRequest() && !alive.expired()) WindowImplBase::OnClose();
}

void WindowEx::Destroy() {
  ReleaseOwner();  // which is active next
  WindowImplBase::Destroy();
}

void WindowEx::OnFinalMessage() {
  // For a window that ends without Destroy. After Destroy `held_owner_` is already 0, and this
  // does nothing.
  ReleaseOwner();
  WindowsManager::GetInstance()->RemoveWindow(this);
  WindowImplBase::OnFinalMessage();
}

void WindowEx::CloseOnAccountEvent(int64_t account) {
  account_delegate_ = std::make_unique<notify::AccountNotificationDelegate>();
  // The delegate is a member, so the handler that captures `this` is held by the window itself.
  account_delegate_->OnAccountRemoved = [this, account](const entity::AccountMeta& removed) {
    if (removed.id == account) CloseDefault(account);
  };
}

void WindowEx::CloseDefault(int64_t) {
  Close(1);
}

// Showing.

void WindowEx::ShowWindow(bool show, platform::Show how) {
  platform::ShowWindow(GetHandle(), show ? how : platform::Show::kHide);
}

void WindowEx::ActivateWindow() {
  WindowsManager::GetInstance()->ActivateWindow(GetHandle());
}

void WindowEx::ShowAsModal() {
  held_owner_ = platform::GetOwner(GetHandle());
  platform::SetEnabled(held_owner_, false);
  CenterWindow();
  ShowWindow();
}

// Of several dialogs over one window the last enables it.
void WindowEx::ReleaseOwner() {
  // Cleared before the search, or this window would find itself as a holder. If dialogs A and B
  // hold one owner and A goes, B still holds it and it stays disabled; when B goes, it is enabled.
  const WindowId owner = std::exchange(held_owner_, 0);
  const auto holds_it = [owner](const WindowEx* window) { return window->held_owner_ == owner; };
  if (owner && std::ranges::none_of(WindowsManager::GetInstance()->GetWindows(), holds_it)) {
    platform::SetEnabled(owner, true);
  }
}

int WindowEx::ShowModalCentered(WindowId parent) {
  // A failed creation returns here, before the parent is disabled.
  if (!Create({.owner = parent, .rect = CalcPopupAnchor(parent)})) return 0;
  ShowAsModal();
  return ShowModal();
}

void WindowEx::SlideVertically(int start_top, int end_top, int ms) {
  if (IsSliding()) return;
  const auto move = [this](int top) {
    const Rect rect = GetPos(true);
    // Moves by the difference, so left edge and size stay: from top 120 to top 100 the offset is
    // -20.
    SetPos(platform::Offset(rect, 0, top - rect.top), true);
  };
  move(start_top);
  slide_.Reset();
  slide_.SetStartValue(start_top);
  slide_.SetEndValue(end_top);
  slide_.SetTotalMillSeconds(ms);
  slide_.SetSpeedDownRatio(1);
  slide_.SetCallback(move);
  slide_.StartPlay();
}

// Events.

bool WindowEx::OnShortcut(const platform::KeyEvent& event) {
  if (!event.down || event.key != platform::kKeyEscape) return false;
  Close(1);
  return true;
}

// Without a shadow, a line keeps a large window apart from a white one below it.
void WindowEx::OnPaint(platform::Canvas* canvas, const Rect& dirty) {
  const WeakFlag alive = GetWeakFlag();
  WindowImplBase::OnPaint(canvas, dirty);
  LogFirstPaint();
  // `alive` is tested first, because the rest reads members and the handle. A maximised window
  // gets no line.
  if (alive.expired() || !shadow_style_ || platform::GetState(GetHandle()) != platform::WindowState::kNormal) return;
  // Only the size is used: the canvas starts at the window's own corner.
  const Rect rect = GetPos(true);
  canvas->DrawRect({0, 0, rect.width(), rect.height()}, {.color = GetColorByName("window_edge")});
}

void WindowEx::OnActivate(bool) {
  // Runs for gaining and losing alike; Update asks the platform which window is active.
  if (shadows_) shadows_->Update();
}

// The caret goes with the focus, and comes back with it.
void WindowEx::OnFocus(bool focused) {
  const WeakFlag alive = GetWeakFlag();
  WindowImplBase::OnFocus(focused);
  if (alive.expired()) return;
  if (!focused) {
    // Remembered before KillFocus, after which there would be no focused control to ask for. On
    // the way back the control gets the focus only if it still exists and the base call has not
    // given the focus to another; the memory is cleared either way.
    resting_focus_ = GetFocusControl();
    KillFocus();
  } else if (const WeakReference<Control> control = std::exchange(resting_focus_, {}); control && !GetFocusControl()) {
    SetFocus(control.get());
  }
}

void WindowEx::OnShow(bool shown) {
  // Before the base call, here and in OnSize, so that no member is touched after it.
  if (shadows_) shadows_->OnOwnerShown(shown);
  WindowImplBase::OnShow(shown);
}

void WindowEx::OnMove(Point) {
  if (shadows_) shadows_->Update();
}

void WindowEx::OnSize(Size size, platform::WindowState state) {
  if (shadows_) shadows_->Update();
  WindowImplBase::OnSize(size, state);
}

}  // namespace ui
