#pragma once

#include "shared/ini_file.h"

namespace shared {

// The keys and tokens that all installations share: data/keys.ini beside the library. Reads the file.
IniFile LoadKeys();

}  // namespace shared
