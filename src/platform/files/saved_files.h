#pragma once

#include <functional>
#include <string>

namespace platform {

// For what the user keeps outside of the client's folders, whose files are for nobody else. `make` makes the file at
// `path`; it gets the rights of the one that it replaces, or of any that he makes himself.
bool SaveForUser(const std::string& path, const std::function<bool()>& make);

}  // namespace platform
