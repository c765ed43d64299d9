#pragma once

#include <string>

namespace platform {

void SetFullDiskForTests(const std::string& folder);  // FreeBytes finds no room there; "": everywhere as it is

}  // namespace platform
