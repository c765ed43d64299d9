/*
 * Locks the client on Ctrl+L after checking the exact modifiers, the user's shortcuts and the
 * locker's state.
 */
#include "ui/base/lock_key.h"

#include "engine/lock/app_locker.h"
#include "engine/lock/shortcut_manager.h"

namespace ui {

bool LockByKey(const platform::KeyEvent& event) {
  const auto [ctrl, shift, alt] = event.modifiers;
  if (!event.down || event.key != 'L' || !ctrl || shift || alt) return false;
  const qx::ShortcutManager* const shortcuts = qx::ShortcutManager::GetInstance();
  qx::AppLocker* const locker = qx::AppLocker::GetInstance();
  // A negative index means that no shortcut has this key. While shortcuts are being edited, the
  // key is left to the editor.
  const bool is_free = !shortcuts->IsEditing() && shortcuts->FindHotkey(ctrl, shift, alt, event.key) < 0;
  if (!is_free || !locker->IsEnabled() || locker->IsLocked()) return false;
  locker->Lock();
  return true;
}

}  // namespace ui
