#pragma once

#include <string>

namespace platform {

// "x-scheme-handler/mailto" is a type, too. Entries are named "name.desktop".
std::string GetDefaultApp(const std::string& mime_type);  // path of its desktop entry, by the standard's order; ""
bool IsChosenApp(const std::string& mime_type, const std::string& entry_name);  // by the user himself
bool SetDefaultApp(const std::string& mime_type, const std::string& entry_name);
// Out of the user's lists, for one type or, "", for all; whatever else they hold stays.
bool ForgetApp(const std::string& entry_name, const std::string& mime_type = {});
std::string FindDesktopEntry(const std::string& name);  // its path, the user's own first; ""

}  // namespace platform
