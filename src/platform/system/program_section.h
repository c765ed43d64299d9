#pragma once

#include <string>

namespace platform {

// The text in a named section of a program or library, which is not run; "".
std::string ReadProgramSection(const std::string& path, const char* name);

}  // namespace platform
