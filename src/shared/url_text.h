#pragma once

#include <string>
#include <string_view>

namespace shared {

// For one value of a query or one component of a path: every byte but letters, digits and "-._~" becomes "%XX".
std::string PercentEncode(std::string_view text);
std::string PercentDecode(std::string_view text);  // "+" stays; what is no escape stays, too

}  // namespace shared
