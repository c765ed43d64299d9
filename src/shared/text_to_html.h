#pragma once

#include <string>
#include <string_view>

namespace shared {

// A plain text as HTML that looks the same, with its web addresses as links.
std::string ConvertTextToHtml(std::string_view text);

}  // namespace shared
