#pragma once

#include <string>

namespace shared {

// The user may keep the data elsewhere. "" when that place is not there, so that the client still starts.
std::string ReadDataPathFromProfile();

}  // namespace shared
