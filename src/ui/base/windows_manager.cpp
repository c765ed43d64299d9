/*
 * Keeps the list of open windows and holds them back while the app is locked. OnAppLocked hides
 * what is visible, and LetsPass, asked as the show gate, refuses later shows; both note the
 * windows in pending_shows_. OnAppUnlocked replays these notes and then activates focus_window_.
 * LetsPass decides by locked_, so that flag has to change before windows are shown or hidden.
 */
#include "ui/base/windows_manager.h"

#include <algorithm>
#include <ranges>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/window/dialogs.h"
#include "ui/base/lock_key.h"

namespace ui {

using platform::Show;

namespace {

constexpr char kLockedTitle[] = "Quorvane";  // the others name people and subjects

struct LockKeyFilter final : IUIMessageFilter {
  bool OnKey(const platform::KeyEvent& event) override { return LockByKey(event); }
};

}  // namespace

WindowsManager* WindowsManager::GetInstance() {
  return platform::Lazy<WindowsManager>::Get();
}

WindowsManager::WindowsManager() : locked_(qx::AppLocker::GetInstance()->IsLocked()) {
  qx::AppLocker::GetInstance()->AddObserver(this);
  platform::SetShowGate(this);
  if (locked_) platform::ReplaceTitles(kLockedTitle);
}

WindowsManager::~WindowsManager() {
  platform::SetShowGate(nullptr);
  qx::AppLocker::GetInstance()->RemoveObserver(this);
}

// The registry.

void WindowsManager::AddWindow(WindowEx* window) {
  const std::string name = window->GetWindowClassName();
  // A second window with the same class and id causes only a warning; both stay in the list, and
  // FindWindow returns the older one.
  for (const WindowEx* other : GetWindowsByName(name)) {
    if (other->GetWindowId() != window->GetWindowId()) continue;
    LOG(WARNING) << "Duplicated window, window_name: " << name << ", window_id: " << window->GetWindowId();
  }
  windows_.push_back(window);
  static LockKeyFilter lock_key;
  window->AddMessageFilter(&lock_key);
}

void WindowsManager::RemoveWindow(WindowEx* window) {
  std::erase(windows_, window);
}

std::vector<WindowEx*> WindowsManager::GetWindowsByName(std::string_view name) const {
  std::vector<WindowEx*> found = windows_;
  std::erase_if(found, [name](const WindowEx* window) { return window->GetWindowClassName() != name; });
  std::ranges::stable_sort(found, {}, &WindowEx::GetWindowId);
  return found;
}

WindowEx* WindowsManager::GetWindow(WindowId handle) const {
  const auto found = std::ranges::find(windows_, handle, &WindowEx::GetHandle);
  return handle && found != windows_.end() ? *found : nullptr;
}

// Each takes those along that it owns.
void WindowsManager::DestroyAllWindows() {
  // Handles are collected first, because windows_ may change through RemoveWindow while windows
  // are destroyed, and a pointer may be dead once its owner has gone.
  std::vector<WindowId> handles;
  for (const WindowEx* window : windows_) handles.push_back(window->GetHandle());
  for (const WindowId handle : handles) platform::DestroyWindow(handle);
}

// The lock.

void WindowsManager::ActivateWindow(WindowId handle) {
  if (platform::IsWindow(handle) && LetsPass(handle, Show::kNormal)) platform::ActivateWindow(handle);
}

void WindowsManager::ExemptFromLock(WindowId handle) {
  std::erase_if(exempt_, [](WindowId old) { return !platform::IsWindow(old); });
  exempt_.insert(handle);
}

bool WindowsManager::LetsPass(WindowId handle, Show how) {
  if (!locked_) return true;
  if (how == Show::kHide) {
    // Otherwise the unlocking would bring back a window that was hidden on purpose during the
    // lock.
    std::erase_if(pending_shows_, [handle](const auto& show) { return show.first == handle; });
    return true;
  }
  const WindowEx* const window = GetWindow(handle);
  if (!window) return exempt_.contains(handle) || platform::IsVisible(platform::GetOwner(handle));
  if (window->IsShownWhenLocked()) return true;
  // A show that activates takes the focus over from the window that was active before the lock.
  if (how != Show::kNoActivate && how != Show::kMinimized) focus_window_ = handle;
  pending_shows_.emplace(handle, how);
  return false;
}

void WindowsManager::OnAppLocked() {
  if (std::exchange(locked_, true)) return;
  platform::ReplaceTitles(kLockedTitle);
  // Read before anything is hidden, as hiding changes the active window. The loop climbs from a
  // dialog or menu to the listed window that owns it and ends with 0 if there is none.
  focus_window_ = platform::GetActiveWindow();
  while (focus_window_ && !GetWindow(focus_window_)) focus_window_ = platform::GetOwner(focus_window_);
  platform::CloseDialogs(0);  // they list the user's files
  const std::vector<WindowId> handles = platform::GetWindows();
  for (const WindowId handle : std::views::reverse(handles)) {
    if (!platform::IsVisible(handle)) continue;
    platform::ShowWindow(handle, Show::kHide);
    // Noted after the hide, because LetsPass erases the notes of a window that is being hidden.
    if (GetWindow(handle)) pending_shows_.emplace(handle, Show::kNoActivate);
  }
}

void WindowsManager::OnAppUnlocked() {
  // Must come first: while it is set, LetsPass refuses the shows below and notes them again.
  locked_ = false;
  platform::ReplaceTitles("");
  for (const auto& [handle, how] : std::exchange(pending_shows_, {})) platform::ShowWindow(handle, how);
  const WindowId focus = std::exchange(focus_window_, 0);
  if (platform::IsVisible(focus)) platform::ActivateWindow(focus);
}

}  // namespace ui
