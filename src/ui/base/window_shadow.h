#pragma once

#include <array>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"

namespace ui {

// One side of the shadow of a large window: a strip beside it that takes neither pointer nor focus.
class WindowShadow final : public WindowImplBase {
 public:
  enum Side { kLeft, kTop, kRight, kBottom };

  WindowShadow(Side side, ShadowStyle style);
  void UpdatePosition();  // beside its owner

  std::string GetWindowClassName() const override { return "WindowShadow"; }
  std::string GetSkinFolder() const override { return "shadow"; }
  std::string GetSkinFile() const override { return "shadow.xml"; }
  void InitWindow() override;
  void OnScale(int, const Rect&) override {}  // as thick at every scale

 private:
  const Side side_;
  const ShadowStyle style_;
};

// The four of one window. The desktop does not stack them with it but above everything, so they show only while the
// window is the active one, or a menu or dialog inside it.
class WindowShadows {
 public:
  WindowShadows(Window* owner, ShadowStyle style);
  void OnOwnerShown(bool shown);
  void Update();  // the owner has another place, size, state or activation

 private:
  void Show(bool show);

  const WindowId owner_;
  std::array<WeakReference<WindowShadow>, 4> sides_;
  bool owner_shown_;
  bool on_screen_ = false;
  platform::Timer arrival_;  // runs while the desktop animates the coming of the owner
  platform::Timer watch_;    // while such a dialog is active: the owner hears nothing of what becomes of it
};

}  // namespace ui
