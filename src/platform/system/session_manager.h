#pragma once

#include <functional>

namespace platform {

// Calls `save` on the UI thread when the desktop's session manager asks its programs to save, which it does before it
// ends the session. Inside this folder only; on the UI thread. Without windows nobody asks.
void WatchSessionManager(std::function<void()> save);

}  // namespace platform
