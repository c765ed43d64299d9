#pragma once

#include <cstdint>
#include <string>

namespace shared {

// The folder, which need not exist yet, when its disk has so much room; else the mount point of the fixed disk with the
// most. "": no disk that we may write to has room enough.
std::string FindPathWithFreeSpace(const std::string& folder, int64_t required_mb);

// The folder, or the nearest one above it that is there.
std::string FindExistingFolder(std::string folder);

}  // namespace shared
