#pragma once

#include <string>

namespace platform {

// The function `name` of the library at `path`, which stays loaded until the process ends. Null: not there; the reason
// is logged.
void* LoadFunction(const std::string& path, const char* name);

}  // namespace platform
