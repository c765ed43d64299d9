#pragma once

#include <array>
#include <functional>
#include <string>

#include "engine/lock/key_combination.h"
#include "model/notify/notification_list.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"
#include "shared/json.h"

namespace qx {

// Showing the main window and the screenshot work on the whole desktop, the others in the client's windows.
enum Shortcut : int {
  kShortcutShowMainWindow,
  kShortcutWriteMail,
  kShortcutRecvMail,
  kShortcutReply,
  kShortcutReplyAll,
  kShortcutForward,
  kShortcutSend,
  kShortcutScreenShot,
  kShortcutSearchMail,
  kShortcutUndo,
  kShortcutCount
};

// A shortcut as the settings page shows and sets it.
struct HotkeyState final : shared::JsonSeriable {
  enum State { kUsable, kUnavailable, kDuplicate, kReserved };  // the last: it always means the same here
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  bool ctrl = false, shift = false, alt = false;
  int keyCode = -1;  // -1: none
  int state = kUsable;
};

// The window that answers the two shortcuts of the whole desktop, and its way to that desktop.
struct HotkeyWindow {
  // As in platform/window/hotkeys.h.
  std::function<bool(int id, int key, platform::Modifiers modifiers, std::function<void()> pressed)> register_hotkey;
  std::function<void(int id)> unregister_hotkey;
  std::function<void(int shortcut)> pressed;  // never while the client is locked or a shortcut is being recorded
  std::function<void()> show_main_window;     // its shortcut was pressed on a locked client, which is unlocked now
};

struct ShortcutNotificationObserver {
  std::function<void()> OnShortcutsChanged;
  std::function<void()> OnCloudHotkeys;
};

class ShortcutNotification : public notify::NotificationList<ShortcutNotificationObserver> {
 public:
  static ShortcutNotification* GetList();
};

// The ten shortcuts that the user can change. A combination belongs to one of them at most: who takes it from another
// leaves that one waiting, and it gets it back when it is free again. UI thread.
class ShortcutManager final : public ShortcutNotification {
 public:
  static ShortcutManager* GetInstance() { return platform::Lazy<ShortcutManager>::Get(); }

  void SetHotkeyWindow(HotkeyWindow window);  // {}: it closes, and the desktop gets its keys back
  void LoadFromSettings();
  void Save() const;  // by whoever has changed something
  void ResetDefaults();
  void RefreshRegistrations();  // another program may have given a combination free

  void SetEditing(int state) { editing_ = state != 0; }
  bool IsEditing() const { return editing_; }  // the user records a shortcut: windows leave the keys alone

  int FindHotkey(bool ctrl, bool shift, bool alt, int key_code) const;  // a Shortcut, or -1
  std::string GetHotkeyText(int index) const;                           // "": it has no combination that works
  HotkeyState GetHotkeyState(int index) const;
  // `conflict`: another shortcut lost the combination. `changed`: it works, or was cleared. Both may be null.
  void SetHotkey(int index, const HotkeyState& keys, bool* conflict, bool* changed);

  bool ApplyCloudHotkeys(const shared::Json& object);  // false: it names nothing
  void WriteCloudHotkeys(shared::Json* object) const;
  void NotifyCloudHotkeys() { Notify(&Observer::OnCloudHotkeys); }

 private:
  using Combinations = std::array<KeyCombination, kShortcutCount>;  // negative: lost to another shortcut
  friend class platform::Lazy<ShortcutManager>;
  ShortcutManager();

  int FindOwner(KeyCombination combination) const;
  void Apply(const Combinations& combinations);
  void RestoreLostShortcuts();
  void RegisterGlobal();
  void DidPress(int index);

  Combinations combinations_;
  std::array<bool, kShortcutCount> refused_{};  // by the desktop
  HotkeyWindow window_;
  bool editing_ = false;
  platform::WeakBinder weak_;  // of what was registered for window_
};

}  // namespace qx
