#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace entity {

// A secret as it stands in stored JSON: under the machine key, as Base64. "" when it cannot be sealed.
std::string SealText(std::string_view text);
// None: damaged, or sealed for another user or computer.
std::optional<std::string> OpenSealedText(std::string_view sealed);

}  // namespace entity
