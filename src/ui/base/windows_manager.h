#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/lock/app_locker.h"
#include "platform/window/show_gate.h"
#include "ui/base/window_ex.h"

namespace ui {

// Knows the client's windows, and keeps every window of the program off the screen while the client is locked. UI
// thread.
//
// A WindowEx that is hidden by the lock, or shown during it, comes with the unlocking. Menus, lists and tips do not:
// their moment has passed. They may show only above a window that is visible.
class WindowsManager final : public qx::AppLockerObserver, private platform::ShowGate {
 public:
  static WindowsManager* GetInstance();
  WindowsManager();
  ~WindowsManager() override;

  void AddWindow(WindowEx* window);
  void RemoveWindow(WindowEx* window);
  const std::vector<WindowEx*>& GetWindows() const { return windows_; }  // the oldest first
  std::vector<WindowEx*> GetWindowsByName(std::string_view name) const;  // by id
  WindowEx* GetWindow(WindowId handle) const;                            // null
  template <class T>
  T* FindWindow(std::string_view id) const {  // the oldest of this class and id; null
    for (WindowEx* window : windows_) {
      if (T* found = window->GetWindowId() == id ? dynamic_cast<T*>(window) : nullptr) return found;
    }
    return nullptr;
  }
  void DestroyAllWindows();

  bool IsLocked() const { return locked_; }
  void ActivateWindow(WindowId handle);
  void ExemptFromLock(WindowId handle);  // a menu or list without a window below it that shows nothing of the user's

  void OnAppLocked() override;
  void OnAppUnlocked() override;
  void OnAppLockDisabled() override { OnAppUnlocked(); }

 private:
  bool LetsPass(WindowId handle, platform::Show how) override;
  bool LetsDialogsPass() const override { return !locked_; }

  std::vector<WindowEx*> windows_;
  bool locked_;
  std::set<std::pair<WindowId, platform::Show>> pending_shows_;
  WindowId focus_window_ = 0;  // active after the unlocking
  std::set<WindowId> exempt_;
};

}  // namespace ui
