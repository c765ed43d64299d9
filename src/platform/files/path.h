#pragma once

#include <string>
#include <string_view>

namespace platform {

// These work on the text and look nothing up.
std::string JoinPath(std::string_view folder, std::string_view name);
std::string FolderOf(std::string_view path);  // without the last component; "" when there is one only
std::string NameOf(std::string_view path);
std::string ExtensionOf(std::string_view path);  // ".eml" as written; "" for "name", ".name" and "a.b/name"
std::string CleanPath(std::string_view path);    // without ".", "..", doubled and trailing "/"
bool IsInside(std::string_view path, std::string_view folder);  // or the folder itself; whole components

}  // namespace platform
