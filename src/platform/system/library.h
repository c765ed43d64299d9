#pragma once

#include <string>

namespace platform {

// The function `name` of the library at `path`, which stays loaded until the process ends. Null: it is not there, or
// the library lacks another one; the reason, in English, is logged.
void* LoadFunction(const std::string& path, const char* name, std::string* reason = nullptr);

}  // namespace platform
