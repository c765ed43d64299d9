#pragma once

#include <cstdint>

namespace platform {

// A log file that has grown so far becomes "….old", in place of the one before it. Bytes; 8 MB unless said.
void SetLargestLog(int64_t size);

}  // namespace platform
