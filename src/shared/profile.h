#pragma once

#include <string>

namespace shared {

// The user may keep the data elsewhere. "" when that place is not there.
std::string ReadDataPathFromProfile();
std::string FindMissingDataPath();  // that place, when it is not there, as on a disk that is not connected; else ""
void RememberDataDisk();            // so that the next start can tell a folder that has lost its disk from a new one

}  // namespace shared
