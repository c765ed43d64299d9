#include "ui/framework/window.h"

#include <algorithm>

#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "ui/framework/box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/tool_tip.h"

namespace ui {

Window::Window() = default;

Window::~Window() {
  events_ = {};  // nobody hears a half-destroyed window
  if (handle_) platform::DestroyWindow(handle_);
  for (Control* control : std::exchange(delayed_cleanup_, {})) delete control;
  delete std::exchange(root_, nullptr);
}

// Life.

WindowId Window::Create(const WindowOptions& options) {
  composited_ = platform::HasCompositor();
  handle_ = platform::CreateWindow(this, options);
  if (handle_) platform::SetAcceptsDrops(handle_, accepts_drops_);
  return handle_;
}

void Window::Destroy() {
  EnableOwner();  // which is active next
  platform::DestroyWindow(handle_);
}

void Window::EnableOwner() {
  platform::SetEnabled(std::exchange(disabled_owner_, 0), true);
}

void Window::Close(int code) {
  if (!handle_) return;
  platform::TaskRunner::Current()->Post(ToWeakCallback([this, code] {
    if (!handle_) return;
    close_code_ = code;
    OnClose();
  }));
}

// A button that is held down is let go without a click.
void Window::OnClose() {
  const WeakFlag alive = GetWeakFlag();
  CancelPress();
  if (Control* left = std::exchange(entered_, nullptr)) left->SendEvent(kEventMouseLeave);
  if (!alive.expired()) Destroy();
}

void Window::OnDestroy() {
  EnableOwner();
  handle_ = 0;
  OnFinalMessage();
}

void Window::OnFinalMessage() {
  SendWindowEvent(kEventWindowClose);
}

int Window::ShowModal() {
  if (!handle_) return 0;
  const WindowId owner = platform::GetOwner(handle_);
  if (platform::IsEnabled(owner)) disabled_owner_ = owner;  // otherwise another dialog holds it
  platform::RunLoop loop;
  platform::WeakBinder here;  // the window may live on when the whole program is told to end
  int code = 0;
  AttachWindowClose(here.Bind([this, &loop, &code](const EventArgs&) {
    code = close_code_;
    loop.Quit();
    return true;
  }));
  platform::SetEnabled(disabled_owner_, false);
  const WeakFlag alive = GetWeakFlag();
  platform::ShowWindow(handle_, platform::Show::kNormal);
  loop.Run();
  if (!alive.expired()) EnableOwner();
  platform::ActivateWindow(owner);
  return code;
}

void Window::SetTextId(std::string_view id) {
  platform::SetTitle(handle_, GetStringById(id));
}

void Window::SetIcon(const platform::ImagePtr& icon) {
  platform::SetIcon(handle_, icon);
}

void Window::SetAcceptsDrops(bool on) {
  accepts_drops_ = on;
  platform::SetAcceptsDrops(handle_, on);
}

void Window::SetAlpha(int alpha) {
  platform::SetAlpha(handle_, alpha);
}

// Fades.

void Window::ShowWindowWithFade(int ms, FadeCallback callback) {
  fade_in_ms_ = ms;
  fade_in_callback_ = std::move(callback);
  platform::ShowWindow(handle_, platform::Show::kNoActivate);
}

void Window::OnInitLayout() {
  const int ms = std::exchange(fade_in_ms_, 0);
  if (ms < 1) return;
  const WeakFlag alive = GetWeakFlag();
  SetAlpha(0);
  Fade(false, ms, std::exchange(fade_in_callback_, {}));
  if (!alive.expired() && root_) root_->SetFadeVisible(true);
}

void Window::CloseWithFade(int ms, FadeCallback callback) {
  SetAlpha(255);
  Fade(true, ms, std::move(callback));
}

void Window::CancelCloseFade() {
  if (!std::exchange(fades_out_, false)) return;
  fade_.Reset();
  SetAlpha(255);
}

void Window::Fade(bool out, int ms, FadeCallback callback) {
  fades_out_ = out;
  fade_.SetDuration(ms);
  fade_.SetCallback([this, out, callback = std::move(callback)](AlphaType type, int value) {
    if (type == AlphaType::kStep) SetAlpha(value);
    if (type == AlphaType::kEnd && out) Close();
    if (callback) callback(type, value);
  });
  if (out) {
    fade_.FadeOut();
  } else {
    fade_.FadeIn();
  }
}

// The tree.

void Window::AttachDialog(Control* root) {
  const WeakFlag alive = GetWeakFlag();
  SetFocus(nullptr);
  if (alive.expired()) return;
  if (Control* old = std::exchange(root_, root)) AddDelayedCleanup(old);
  first_layout_ = needs_update_ = true;
  InitControls(root);
  Invalidate(GetClientRect());
}

void Window::AddDelayedCleanup(Control* control) {
  const auto forget = [this](Control* one) {
    ReapObjects(one);
    return false;
  };
  control->FindControl(forget, {}, kFindAll);
  control->SetWindow(this, nullptr, false);
  delayed_cleanup_.push_back(control);
  if (delayed_cleanup_.size() > 1) return;
  platform::TaskRunner::Current()->Post(ToWeakCallback([this] {
    for (Control* one : std::exchange(delayed_cleanup_, {})) delete one;
  }));
}

// Events.

bool Window::SendEvent(Control* control, EventType type, intptr_t wparam, intptr_t lparam) {
  EventArgs args;
  args.type = type;
  args.sender = control;
  args.timestamp = static_cast<uint32_t>(platform::TicksMs());
  args.mouse_point = mouse_;
  args.key_state = key_state_;
  args.wparam = wparam;
  args.lparam = lparam;
  control->HandleMessageTemplate(args);
  return true;
}

bool Window::SendWindowEvent(EventType type, intptr_t wparam, intptr_t lparam) {
  EventArgs args;
  args.type = type;
  args.timestamp = static_cast<uint32_t>(platform::TicksMs());
  args.mouse_point = mouse_;
  args.wparam = wparam;
  args.lparam = lparam;
  const WeakFlag alive = GetWeakFlag();
  events_.Run(type, args, alive);
  if (!alive.expired()) events_.Run(kEventAll, args, alive);
  return true;
}

}  // namespace ui
