#pragma once

#include <cstdint>

namespace qx {

// Makes the folders for drafts, sent and deleted mail that an account's server lacks, and files what has waited for
// them. Set before the client starts.
inline void (*MakeMissingFolders)(int64_t account) = nullptr;

}  // namespace qx
