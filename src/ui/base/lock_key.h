#pragma once

#include "platform/window/events.h"

namespace ui {

// Ctrl+L locks the client, in whatever window or page of it the user is. False: it is another key, there is no lock, or
// the user has given the key to something else.
bool LockByKey(const platform::KeyEvent& event);

}  // namespace ui
