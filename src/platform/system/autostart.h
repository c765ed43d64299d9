#pragma once

#include <string>
#include <vector>

namespace platform {

// Programs that start with the user's session. The desktop's settings list them by the name `shown`.
bool HasAutostart(const std::string& name);
bool SetAutostart(const std::string& name, const std::string& shown, const std::vector<std::string>& command);
bool RemoveAutostart(const std::string& name);

}  // namespace platform
