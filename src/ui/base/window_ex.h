#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "ui/framework/window_impl_base.h"

namespace notify {
class AccountNotificationDelegate;
}

namespace ui {

class WindowShadows;

enum class ShadowStyle { kBold = 0, kThin = 1 };

// Base of the client's windows: known to the WindowsManager by class name and id, away while the client is locked,
// modal without a loop, closed with its account. Made with `new`; deletes itself.
//
// A small window keeps the toolkit's ring as its shadow, and is made translucent for it. A large one, which may be
// maximised or holds a web view, calls EnableShadow and stays opaque.
class WindowEx : public WindowImplBase {
 public:
  WindowEx();
  ~WindowEx() override;

  // Before Create.
  void SetWindowId(std::string id) { window_id_ = std::move(id); }  // without it: one that no other window has
  void EnableShadow(ShadowStyle style = ShadowStyle::kBold);
  void SetShownWhenLocked(bool shown) { shown_when_locked_ = shown; }  // only for what shows nothing of the user's

  const std::string& GetWindowId() const { return window_id_; }
  virtual bool IsShownWhenLocked() const { return shown_when_locked_; }

  WindowId Create(const WindowOptions& options) override;  // 0: the object ends by itself, in a task
  void Destroy() override;                                 // at once: the object is gone afterwards

  // While the client is locked these wait for the unlocking.
  void ShowWindow(bool show = true, platform::Show how = platform::Show::kNormal);
  void ActivateWindow();                   // to the front, restored
  void ShowAsModal();                      // over its owner, which is disabled until the window goes. Returns at once
  int ShowModalCentered(WindowId parent);  // creates it and waits; the code with which it was closed

  void CloseOnAccountEvent(int64_t account);                 // when it is removed; replaces an earlier one
  void SlideVertically(int start_top, int end_top, int ms);  // tops with the ring; ignored while a slide runs
  bool IsSliding() const { return slide_.IsPlaying(); }

  // For a window that calls it from its OnKey. Here Escape closes. True: taken.
  virtual bool OnShortcut(const platform::KeyEvent& event);

  // Whoever overrides one of these calls it too.
  void OnPaint(platform::Canvas* canvas, const Rect& dirty) override;
  void OnActivate(bool active) override;
  void OnFocus(bool focused) override;
  void OnShow(bool shown) override;
  void OnMove(Point screen) override;
  void OnSize(Size size, platform::WindowState state) override;
  void OnClose() override;

 protected:
  virtual void SetWindowIcon();
  virtual void CloseDefault(int64_t account);      // the account of CloseOnAccountEvent was removed
  virtual bool OnCloseRequest() { return false; }  // true: the window has taken the closing over, and stays
  void OnFinalMessage() override;

 private:
  void ReleaseOwner();

  std::string window_id_;
  bool shown_when_locked_ = false;
  WindowId held_owner_ = 0;  // disabled by ShowAsModal
  std::optional<ShadowStyle> shadow_style_;
  std::unique_ptr<WindowShadows> shadows_;
  WeakReference<Control> resting_focus_;  // has the focus again when the window has
  AnimationPlayer slide_;
  std::unique_ptr<notify::AccountNotificationDelegate> account_delegate_;
};

}  // namespace ui
