#pragma once

#include <set>
#include <string>

namespace platform {

// Waits until files are on the disk, and names in folders. What is gone is passed over. Many at once take little longer
// than one. Blocks.
bool FlushPaths(const std::set<std::string>& paths);

}  // namespace platform
