/*
 * Keeps one combination for each shortcut and decides which shortcut a pressed combination belongs
 * to. Settings, cloud, defaults and the user's edits all end in Apply, which stores the array,
 * registers the two desktop-wide shortcuts anew and then tells the observers. Every lookup goes
 * through FindOwner, which leaves out combinations that are lost, reserved or refused by the
 * desktop. A press on the desktop comes back through DidPress, which heeds recording and the app
 * lock.
 */
#include "engine/lock/shortcut_manager.h"

#include <algorithm>
#include <limits>

#include "engine/lock/app_locker.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"

namespace qx {
namespace {

// In the order of the Shortcut enum, which indexes this array and the defaults below. The names
// are also the keys of the cloud object, so renaming one cuts it off from stored values.
constexpr const char* kNames[kShortcutCount] = {"ShowMainWindow", "WriteMail", "RecvMail",   "Reply",      "ReplyAll",
                                                "Forward",        "Send",      "ScreenShot", "SearchMail", "Undo"};
// In the packed form of KeyCombination: 0x64F is Ctrl+Shift+O, 0x71 is F2 and 0x141 is Alt+A.
constexpr std::array<KeyCombination, kShortcutCount> kDefaults = {0x64F, 0x44E, 0x71,  0x452, 0x652,
                                                                  0x246, 0x40D, 0x141, 0x546, 0x45A};
constexpr int kGlobalShortcuts[] = {kShortcutShowMainWindow, kShortcutScreenShot};
// The smallest value has the sign bit alone, so setting it makes a combination negative and keeps
// its key and modifiers. The mask takes it off again: 0x8000044E becomes 0x44E.
constexpr KeyCombination kLost = std::numeric_limits<KeyCombination>::min(), kCombinationMask = 0xFFFF;
constexpr int kInputMethodKey = 0xE5;  // what a page reports for any key while an input method composes
constexpr int64_t kSaveDelayMs = 5000;

bool IsShortcut(int index) {
  return index >= 0 && index < kShortcutCount;
}

}  // namespace

shared::Json HotkeyState::ToJson() const {
  return shared::Json::Object{{"ctrl", ctrl}, {"shift", shift}, {"alt", alt}, {"keyCode", keyCode}, {"state", state}};
}

bool HotkeyState::FromJson(const shared::Json& value) {
  value.Get("ctrl", &ctrl);
  value.Get("shift", &shift);
  value.Get("alt", &alt);
  value.Get("keyCode", &keyCode);
  value.Get("state", &state);
  return value.IsObject();
}

ShortcutNotification* ShortcutNotification::GetList() {
  return ShortcutManager::GetInstance();
}

ShortcutManager::ShortcutManager() : combinations_(kDefaults) {}

void ShortcutManager::SetHotkeyWindow(HotkeyWindow window) {
  // The old window's function has to give the keys back before it is replaced. Invalidating the
  // binder then keeps presses still under way from reaching the new window.
  if (window_.unregister_hotkey) std::ranges::for_each(kGlobalShortcuts, window_.unregister_hotkey);
  weak_.Invalidate();
  window_ = std::move(window);
  RegisterGlobal();
}

void ShortcutManager::LoadFromSettings() {
  Combinations combinations = kDefaults;
  if (const std::string text = config::GetAppString("HotkeySetting"); !text.empty()) {
    const shared::Json stored = shared::JsonRead(text);
    // A shorter stored list leaves the defaults in the remaining places, and surplus entries are
    // ignored.
    for (size_t i = 0; i < std::min(stored.items().size(), combinations.size()); ++i) {
      stored.items()[i].Read(&combinations[i]);
    }
  }
  Apply(combinations);
}

void ShortcutManager::Save() const {
  config::ConfigService* settings = config::GetAppConfigService();
  if (!settings) return;
  settings->SetString("HotkeySetting", shared::JsonWrite(std::vector(combinations_.begin(), combinations_.end())));
  settings->SerializeAfter(kSaveDelayMs);
}

void ShortcutManager::ResetDefaults() {
  Apply(kDefaults);
}

void ShortcutManager::RefreshRegistrations() {
  Apply(combinations_);
}

int ShortcutManager::FindHotkey(bool ctrl, bool shift, bool alt, int key_code) const {
  return FindOwner(MakeKeyCombination(key_code, {ctrl, shift, alt}));
}

std::string ShortcutManager::GetHotkeyText(int index) const {
  return IsShortcut(index) && FindOwner(combinations_[index]) == index ? GetKeyCombinationText(combinations_[index])
                                                                       : "";
}

HotkeyState ShortcutManager::GetHotkeyState(int index) const {
  HotkeyState result;
  const KeyCombination combination = IsShortcut(index) ? combinations_[index] : 0;
  if (combination == 0) return result;
  const platform::Modifiers modifiers = ModifiersOf(combination);
  result.ctrl = modifiers.ctrl;
  result.shift = modifiers.shift;
  result.alt = modifiers.alt;
  result.keyCode = KeyOf(combination);
  // Being lost or listed twice is reported first. Otherwise a shortcut that does not own its
  // combination either has one that may never be a shortcut, or was refused by the desktop.
  if (combination < 0 || std::ranges::count(combinations_, combination) > 1) {
    result.state = HotkeyState::kDuplicate;
  } else if (FindOwner(combination) != index) {
    result.state = CanBeShortcut(combination) ? HotkeyState::kUnavailable : HotkeyState::kReserved;
  }
  return result;
}

void ShortcutManager::SetHotkey(int index, const HotkeyState& keys, bool* conflict, bool* changed) {
  if (conflict) *conflict = false;
  if (changed) *changed = false;
  if (!IsShortcut(index)) return;
  const KeyCombination combination =
      keys.keyCode == kInputMethodKey ? 0 : MakeKeyCombination(keys.keyCode, {keys.ctrl, keys.shift, keys.alt});
  // Emptied first, so that setting a shortcut to the combination it already has is no conflict
  // with itself.
  combinations_[index] = 0;
  if (const int owner = FindOwner(combination); owner >= 0) {
    // The loser remembers what it had, so that RestoreLostShortcuts can give it back.
    combinations_[owner] |= kLost;
    if (conflict) *conflict = true;
  }
  combinations_[index] = combination;
  if (changed) *changed = combination == 0 || CanBeShortcut(combination);
  // This has to follow the assignment above: the combination just taken is then in use and stays
  // lost, while the one just given up can return to a shortcut that waits for it.
  RestoreLostShortcuts();
  Apply(combinations_);
}

bool ShortcutManager::ApplyCloudHotkeys(const shared::Json& object) {
  if (object.members().empty()) return false;
  Combinations combinations = kDefaults;
  for (int i = 0; i < kShortcutCount; ++i) {
    if (!object.Get(kNames[i], &combinations[i])) break;
  }
  Apply(combinations);
  Save();
  return true;
}

void ShortcutManager::WriteCloudHotkeys(shared::Json* object) const {
  for (int i = 0; i < kShortcutCount; ++i) object->Set(kNames[i], combinations_[i]);
}

// Settings and cloud may name a combination twice; then the later shortcut has it.
int ShortcutManager::FindOwner(KeyCombination combination) const {
  if (!CanBeShortcut(combination)) return -1;
  for (int i = kShortcutCount - 1; i >= 0; --i) {
    // A refusal ends the search, so an earlier shortcut with the same combination does not step
    // in.
    if (combinations_[i] == combination) return refused_[i] ? -1 : i;
  }
  return -1;
}

void ShortcutManager::Apply(const Combinations& combinations) {
  // Callers may pass combinations_ itself, which is harmless for an array. Registration comes
  // before the notice, so observers already see which shortcuts were refused.
  combinations_ = combinations;
  RegisterGlobal();
  Notify(&Observer::OnShortcutsChanged);
}

void ShortcutManager::RestoreLostShortcuts() {
  for (KeyCombination& combination : combinations_) {
    const KeyCombination wanted = combination & kCombinationMask;
    // If two shortcuts wait for the same combination, the first gets it; it then counts as in use,
    // and the second goes on waiting.
    if (combination < 0 && std::ranges::count(combinations_, wanted) == 0) combination = wanted;
  }
}

// Only these two are tried on the desktop: one that allows no hotkeys at all must not cost the other eight.
void ShortcutManager::RegisterGlobal() {
  // FindOwner reads these flags, so old refusals must go before it is asked below.
  refused_ = {};
  if (!window_.register_hotkey) return;
  // Both are released before either is registered, so the two can exchange their combinations. A
  // window that can register must therefore also be able to unregister.
  std::ranges::for_each(kGlobalShortcuts, window_.unregister_hotkey);
  for (const int index : kGlobalShortcuts) {
    const KeyCombination combination = combinations_[index];
    // Skipped without being marked as refused: the combination is empty, lost, reserved or owned
    // by a later shortcut.
    if (FindOwner(combination) != index) continue;
    // A typed one would be lost to every program.
    refused_[index] =
        IsTyped(combination) || !window_.register_hotkey(index, KeyOf(combination), ModifiersOf(combination),
                                                         weak_.Bind([this, index] { DidPress(index); }));
    if (refused_[index]) VLOG(1) << "Failed to reg Hotkey." << kNames[index] << " " << combination;
  }
}

void ShortcutManager::DidPress(int index) {
  if (editing_) return;
  AppLocker* locker = AppLocker::GetInstance();
  if (!locker->IsLocked()) {
    // The copy stays alive during the call even if the handler replaces the window. On a locked
    // client the screenshot does nothing, and showing the main window first asks for the code.
    if (const auto pressed = window_.pressed) pressed(index);
  } else if (index == kShortcutShowMainWindow) {
    locker->RunWhenUnlocked(weak_.Bind([this] {
      if (const auto show = window_.show_main_window) show();
    }));
  }
}

}  // namespace qx
