#pragma once

#include <functional>

#include "platform/window/events.h"

namespace platform {

// For the whole desktop. An id that is registered already gets the new combination. False: another program has it, or
// the desktop allows none.
bool RegisterHotkey(int id, int key, Modifiers modifiers, std::function<void()> pressed);
void UnregisterHotkey(int id);
bool AreHotkeysLimited();  // the desktop lets them through only while the client has the input

}  // namespace platform
