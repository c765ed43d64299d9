#pragma once

#include <cstdint>

#include "qx/flow_types.h"

namespace qx {

// What is missing of one mail: its bodies and, unless content_only, its inline pictures. UI thread.
void FetchMail(int64_t account, int64_t mail, bool content_only, int priority, FetchMailCallbacks callbacks);

}  // namespace qx
