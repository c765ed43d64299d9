#pragma once

#include <functional>

#include "engine/lock/shortcut_manager.h"
#include "model/notify/delegates.h"

namespace win {

class ShortcutNotificationDelegate final : public notify::Delegate<qx::ShortcutNotification> {
 public:
  std::function<void()> shortcuts_changed;
  std::function<void()> cloud_hotkeys;

 private:
  void OnShortcutsChanged() override { Run(shortcuts_changed); }
  void OnCloudHotkeys() override { Run(cloud_hotkeys); }
};

}  // namespace win
