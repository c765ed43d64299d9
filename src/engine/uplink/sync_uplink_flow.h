#pragma once

#include <cstdint>
#include <vector>

#include "entity/mailbox.h"
#include "platform/base/weak.h"

namespace qx {

// Takes the changes that the server has to learn. What is queued is replayed soon: whatever enters the queue of an
// account starts its SyncUplinkLoop. UI thread.
class SyncUplinkFlow {
 public:
  void Queue(int64_t account, const std::vector<entity::SyncInfo>& changes);
  void MarkAllRead(const entity::Mailbox& mailbox, int priority);

 private:
  static std::vector<entity::SyncInfo> ReadUnreadMails(const entity::Mailbox& mailbox);  // QX_DB
  void MarkAllReadLocal(const entity::Mailbox& mailbox);
  void DidReadUnreadMails(const entity::Mailbox& mailbox, const std::vector<entity::SyncInfo>& changes);

  platform::WeakBinder weak_;
};

}  // namespace qx
