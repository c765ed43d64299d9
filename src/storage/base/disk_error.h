#pragma once

#include "shared/error.h"

namespace storage {

// Whether an error is one that GetLastError of a storage gave: as soon as the disk has room again, the same can be
// tried anew.
bool IsDiskAtFault(const shared::ErrorPtr& error);

}  // namespace storage
