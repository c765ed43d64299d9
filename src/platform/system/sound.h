#pragma once

#include <string>

namespace platform {

bool PlaySoundFile(const std::string& path);  // WAV; returns at once

}  // namespace platform
