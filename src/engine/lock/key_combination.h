#pragma once

#include <cstdint>
#include <string>

#include "platform/window/events.h"

namespace qx {

// A key with its modifiers, as settings and cloud keep it: the key's number in the low byte, then Alt, Shift and Ctrl.
// 0: none.
using KeyCombination = int32_t;

KeyCombination MakeKeyCombination(int key, platform::Modifiers modifiers);
int KeyOf(KeyCombination combination);
platform::Modifiers ModifiersOf(KeyCombination combination);

// False for what is needed to type and edit: keys without a modifier, but for F1 to F12, and Ctrl+C with its like.
bool CanBeShortcut(KeyCombination combination);

// It writes something where text is typed, and so is no shortcut there.
bool IsTyped(KeyCombination combination);

std::string GetKeyCombinationText(KeyCombination combination);  // "Ctrl+Shift+O"

}  // namespace qx
