#pragma once

#include <string>

namespace platform {

// `from` takes the place of `to`, which moves to `old`, where nothing is yet; folders with all they hold. Whoever looks
// finds one of them at `to` all the time; only disks that cannot exchange names leave a moment without a folder.
bool ReplacePath(const std::string& from, const std::string& to, const std::string& old);

}  // namespace platform
