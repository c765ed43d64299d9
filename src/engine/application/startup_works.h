#pragma once

namespace qx {

// Starts what works in the background of a normal run. Nothing here waits. UI thread, when the caches are filled.
void DispatchStartupWorks();

}  // namespace qx
