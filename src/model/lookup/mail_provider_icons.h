#pragma once

#include <string>
#include <string_view>

namespace qx {

// The picture of a mail service: by the domain of an address in any letter case, or "exchange".
std::string GetMailProviderIcon(std::string_view domain);

}  // namespace qx
