#pragma once

#include <string>

namespace platform {

// "x-scheme-handler/mailto" is a type, too.
std::string GetDefaultApp(const std::string& mime_type);  // path of its desktop entry, by the standard's order; ""
bool SetDefaultApp(const std::string& mime_type, const std::string& entry_name);  // "name.desktop"
bool ForgetApp(const std::string& entry_name);          // out of the user's lists; whatever else they hold stays
std::string FindDesktopEntry(const std::string& name);  // its path, the user's own first; ""

}  // namespace platform
