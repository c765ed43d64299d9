#pragma once

#include <string>
#include <vector>

namespace platform {

// Programs that start with the user's session.
bool HasAutostart(const std::string& name);
bool SetAutostart(const std::string& name, const std::vector<std::string>& command);  // empty: removed

}  // namespace platform
