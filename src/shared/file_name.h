#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace shared {

// A name from outside may be a whole path of any system: its last part counts. A slash in the midst of a name belongs
// to it, as in a date, and becomes a hyphen.
inline std::string CutFolders(std::string_view name) {
  const bool is_path = name.starts_with('/') || name.starts_with('.') || name.ends_with('/') || name.contains("/../");
  std::string own(name.substr(name.find_last_of(is_path ? "/\\" : "\\") + 1));
  std::ranges::replace(own, '/', '-');
  return own;
}

}  // namespace shared
