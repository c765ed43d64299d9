#pragma once

#include <cstdint>

#include "platform/window/events.h"

class QKeyEvent;

namespace platform {

// The number of a key follows the key and not the character that the layout gives it: with a Russian layout Ctrl+C is
// still Ctrl+C. Latin layouts may move letters, though, and there the letter counts.

KeyEvent ToKeyEvent(const QKeyEvent& event, bool down);
int ToQtKey(int key);            // 0: none
uint32_t GetScanCode(int key);   // X11's, of the place that the key has on a US keyboard; 0: unknown
uint32_t GetKeySymbol(int key);  // X11's; 0: none
Modifiers ToModifiers(int qt_flags);
bool IsTextFieldFocused();  // of a window or a page

}  // namespace platform
