#pragma once

#include <string>
#include <string_view>

namespace shared {

// A stranger's text without the signs that have no width or turn the text round. Control characters become blanks.
std::string KeepVisible(std::string_view text);

}  // namespace shared
