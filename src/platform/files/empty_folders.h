#pragma once

#include <string>
#include <string_view>

namespace platform {

// This one and those above it, as long as they are empty; `last` goes, and none above it.
void DeleteEmptyFolders(std::string folder, std::string_view last);

}  // namespace platform
