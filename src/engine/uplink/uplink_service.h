#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Replays the account's queued changes on its server; priority is that of the mail operations. `done` runs when the
// queue is empty or a batch has failed; a pass that runs already is joined. UI thread, as all here.
void StartSyncUplinkLoop(int64_t account, int priority, std::function<void()> done);

// Changes that the user makes to mails are written to the store, and queued to be replayed on the server soon, in their
// order. Nothing happens for a POP3 account: its server learns nothing. The caches are the caller's work.
class SyncUplinkService {
 public:
  void MarkAllRead(const entity::Mailbox& mailbox, int priority);  // a folder of the server, here and there
  void QueueRead(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);    // types 3, 4
  void QueueStar(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);    // 1, 2 and moves, 6
  void QueueDelete(int64_t account, int priority, const std::vector<entity::SyncInfo>& changes);  // 5
};

}  // namespace qx
