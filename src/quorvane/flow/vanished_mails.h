#pragma once

#include <cstdint>
#include <vector>

#include "qx/flow_types.h"

namespace qx {

// The server has these mails no more. They go here, too, or stay as the user's backup, as the account is set. Store,
// caches, search index and observers learn it. UI thread.
void RemoveVanishedMails(int64_t account, const std::vector<int64_t>& mails, DoneCallback done);

}  // namespace qx
