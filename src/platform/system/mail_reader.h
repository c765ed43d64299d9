#pragma once

#include <string>

#include "platform/system/desktop_entry.h"

namespace platform {

// XFCE does not ask the lists of default programs who writes to an address, but keeps a choice of its own. `name`:
// the program's, in small letters. On another desktop there is none: it counts as made.
bool IsMailReader(const std::string& name);
bool SetMailReader(const std::string& name, const DesktopEntry& program);
bool ForgetMailReader(const std::string& name);  // the choice, if it is this one, and what is known of the program

}  // namespace platform
