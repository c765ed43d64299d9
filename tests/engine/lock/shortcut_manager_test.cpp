/*
 * Checks how shortcuts share key combinations and which of them the desktop gets to hold. The
 * first test works on a profile and restarts the client, so it covers what is saved and loaded.
 * The second passes fake register and unregister callbacks and compares what they hold with the
 * state the manager reports.
 */
#include "engine/lock/shortcut_manager.h"

#include <gtest/gtest.h>

#include "model/settings/config_service_manager.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

ShortcutManager* Shortcuts() {
  return ShortcutManager::GetInstance();
}

// Whether another shortcut lost the combination.
bool Set(int index, bool ctrl, int key) {
  // Fields not named here keep their defaults. A key of -1 takes the combination away from the
  // shortcut.
  HotkeyState keys;
  keys.ctrl = ctrl;
  keys.keyCode = key;
  bool conflict = false;
  Shortcuts()->SetHotkey(index, keys, &conflict, nullptr);
  return conflict;
}

// Writing a mail takes Ctrl+R from replying. The loser is marked as a duplicate and shows no text,
// but its wish is kept: once writing gives the keys up, replying has Ctrl+R again.
TEST(ShortcutManagerTest, ALostCombinationComesBackAlsoAfterARestart) {
  const test::TemporaryFolder profile;
  {
    const test::Client client(profile.path());
    EXPECT_TRUE(Set(kShortcutWriteMail, true, 'R'));
    Shortcuts()->Save();
  }
  const test::Client client(profile.path());
  EXPECT_EQ(Shortcuts()->FindHotkey(true, false, false, 'R'), kShortcutWriteMail);
  EXPECT_EQ(Shortcuts()->FindHotkey(true, false, false, 'N'), -1);
  EXPECT_EQ(Shortcuts()->GetHotkeyText(kShortcutReply), "");
  EXPECT_EQ(Shortcuts()->GetHotkeyState(kShortcutReply).state, HotkeyState::kDuplicate);
  Set(kShortcutWriteMail, false, -1);
  EXPECT_EQ(Shortcuts()->GetHotkeyText(kShortcutReply), "Ctrl+R");
  EXPECT_EQ(Shortcuts()->GetHotkeyState(kShortcutWriteMail).keyCode, -1);

  // 116 is the key code 0x74, which shows as F5. Search is not covered by this short list and
  // still has Ctrl+Alt+F.
  config::SetAppString("HotkeySetting", "[0,116]");
  Shortcuts()->LoadFromSettings();
  EXPECT_EQ(Shortcuts()->GetHotkeyText(kShortcutWriteMail), "F5");
  EXPECT_EQ(Shortcuts()->GetHotkeyText(kShortcutSearchMail), "Ctrl+Alt+F");
}

TEST(ShortcutManagerTest, TheDesktopHoldsOnlyWhatWorks) {
  const platform::ExitManager exit_manager;
  // What the fake desktop holds, by shortcut. It refuses the key T, as if another program had
  // taken it.
  std::map<int, int> held;
  Shortcuts()->SetHotkeyWindow({
      .register_hotkey = [&](int id, int key, platform::Modifiers, auto) { return key != 'T' && (held[id] = key); },
      .unregister_hotkey = [&](int id) { held.erase(id); },
  });
  EXPECT_EQ(held, (std::map<int, int>{{kShortcutShowMainWindow, 'O'}, {kShortcutScreenShot, 'A'}}));
  const struct {
    bool ctrl;
    int key;
    bool works;
  } cases[] = {{true, 'C', false}, {true, 'K', true}, {false, 'K', false}, {false, 0x74, true}, {true, 'T', false}};
  // Ctrl+C and a bare K are reserved and never reach the desktop's list, while a bare F5 is fine.
  // Ctrl+T is allowed by the manager but refused by the desktop, hence the different state.
  for (const auto& [ctrl, key, works] : cases) {
    Set(kShortcutScreenShot, ctrl, key);
    Shortcuts()->RefreshRegistrations();
    EXPECT_EQ(held.contains(kShortcutScreenShot), works) << key;
    EXPECT_EQ(Shortcuts()->FindHotkey(ctrl, false, false, key), works ? kShortcutScreenShot : -1) << key;
    EXPECT_EQ(Shortcuts()->GetHotkeyState(kShortcutScreenShot).state, works        ? HotkeyState::kUsable
                                                                      : key == 'T' ? HotkeyState::kUnavailable
                                                                                   : HotkeyState::kReserved)
        << key;
  }
  Set(kShortcutScreenShot, true, 'K');
  // Undo takes Ctrl+K, so the desktop must let go of it for the screenshot. It is registered again
  // when undo moves to Ctrl+Z.
  Set(kShortcutUndo, true, 'K');
  EXPECT_FALSE(held.contains(kShortcutScreenShot));
  Set(kShortcutUndo, true, 'Z');
  EXPECT_EQ(held[kShortcutScreenShot], 'K');
  // An empty window releases what is held. The old callbacks refer to the local map, so they must
  // be given up before the test returns.
  Shortcuts()->SetHotkeyWindow({});
  EXPECT_TRUE(held.empty());
}

}  // namespace
}  // namespace qx
