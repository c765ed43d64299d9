#pragma once

#include <cstdint>
#include <string_view>

namespace shared {

// To know something again of which no more is to be kept: it tells nothing of the text. The same in every version, so
// it may be stored.
int64_t MakeFingerprint(std::string_view text);

}  // namespace shared
