#pragma once

#include <cstdint>

namespace storage {

// entity::AccountKey::kind
enum AccountKind : uint8_t { kWebmail = 1, kImap = 2, kPop = 3, kActiveSync = 4 };

}  // namespace storage
