/*
 * Brings an operation to the queue of its login. Add sets the home runner first, because Finish
 * answers through it: an operation that gets no queue is finished at once as Cancelled, and its
 * callback is posted, not called from within Add. The remaining calls are passed on to the session
 * manager or the queue.
 */
#include "protocol/base/operation_manager.h"

#include "platform/base/log.h"
#include "protocol/base/session_manager.h"

namespace mail {

uint64_t AsyncMailOperationManager::Add(std::shared_ptr<MailOperation> operation) {
  static std::atomic<uint64_t> last_id = 0;
  const uint64_t id = ++last_id;
  operation->id_ = id;
  operation->home_ = platform::TaskRunner::Current();
  if (!operation->home_) {
    LOG(ERROR) << "A mail operation was added on a thread that cannot get its answer.";
    return id;
  }
  std::shared_ptr<SessionQueue> queue;
  if (operation->info_->kind() == protocol_.kind) {
    queue = SessionManager::GetInstance()->GetQueue(*operation->info_, protocol_);
  } else {
    LOG(ERROR) << "A mail operation was given to the manager of another protocol.";
  }
  if (!queue) {
    operation->SetError(ErrorCode::Cancelled);
    MailOperation::Finish(std::move(operation));
    return id;
  }
  {
    // Set before the queue receives the operation, so that a Cancel coming right after finds the
    // queue.
    std::lock_guard guard(operation->lock_);
    operation->queue_ = queue;
  }
  queue->Add(std::move(operation));
  return id;
}

bool AsyncMailOperationManager::RaisePriority(uint64_t id, int priority) {
  return SessionManager::GetInstance()->RaisePriority(id, priority);
}

int AsyncMailOperationManager::CountBackgroundSessions(const SessionInfo& info) const {
  const std::shared_ptr<SessionQueue> queue = SessionManager::GetInstance()->GetQueue(info, protocol_);
  // A login without a queue counts as one session.
  return queue ? queue->CountBackgroundSessions() : 1;
}

void AsyncMailOperationManager::Shutdown() {
  SessionManager::GetInstance()->Shutdown();
}

}  // namespace mail
