#pragma once

#include <string>
#include <string_view>

namespace mime {

// The text of a property that holds a body in RTF. "": it is damaged.
std::string DecompressRTF(std::string_view packed);

}  // namespace mime
