#pragma once

#include <cstdint>
#include <string>

namespace platform {

std::string NewGuid();  // 36 characters, upper case, dashes, no braces
uint64_t Random64();
int GetProcessId();

}  // namespace platform
