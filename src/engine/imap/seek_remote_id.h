#pragma once

#include <cstdint>
#include <functional>

#include "engine/server_ids/server_place.h"

namespace qx {

// For who wants a part of such a mail, or of one whose UID the server calls void: has the mails of its folder bound to
// their UIDs. Whether that helped shows when the place is read again. UI thread.
void SeekRemoteId(int64_t account, const storage::ServerPlace& place, int priority, std::function<void()> done);

}  // namespace qx
