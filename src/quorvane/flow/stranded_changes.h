#pragma once

#include <cstdint>
#include <functional>

namespace qx {

// A queued change whose mail has no UID waits for the move, upload or listing that brings it. When folders are renamed
// or rebuilt meanwhile, none of them may come, and the change would stay for ever and keep its mail from following the
// server. This seeks such mails in their mailbox, and gives up the changes of those that are not there.
// `settled` runs for each mailbox in which that has worked, so not at all when nothing is stranded. UI thread.
void SettleStrandedChanges(int64_t account, int priority, const std::function<void()>& settled);

}  // namespace qx
