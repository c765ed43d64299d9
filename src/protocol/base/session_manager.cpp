/*
 * Holds one SessionQueue for each session key and passes on what concerns them together: a changed
 * network or proxy, a raised priority, the end of the process. lock_ guards the map and closed_;
 * GetQueues copies the list, so that loops over it can take their time without holding the lock.
 * Shutdown closes the map, lets operations finish or cancels them, and then ends the threads.
 */
#include "protocol/base/session_manager.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/base/log.h"
#include "platform/base/time.h"

namespace mail {
namespace {

// Asks done before the clock, so a condition met during the last sleep still counts.
template <class Done>
bool WaitUntil(Done done, int64_t ms, int64_t step_ms) {
  for (const int64_t end = platform::TicksMs() + ms; !done();) {
    if (platform::TicksMs() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(step_ms));
  }
  return true;
}

}  // namespace

SessionManager::SessionManager() {
  platform::NetworkObservers().Add(this);
  proxy::CustomProxyManager::GetInstance()->AddObserver(this);
}

SessionManager::~SessionManager() {
  // The observers go first, or a change could still reach a manager that is being torn down.
  proxy::CustomProxyManager::GetInstance()->RemoveObserver(this);
  platform::NetworkObservers().Remove(this);
  for (const auto& queue : GetQueues()) queue->CancelAll();
  EndThreads();
}

void SessionManager::LetLoginBeTried(const SessionInfo& info) {
  if (const std::shared_ptr<SessionQueue> queue = FindQueue(info.GetKey())) queue->LetLoginBeTried();
}

void SessionManager::RemoveSessions(const std::string& key) {
  const std::shared_ptr<SessionQueue> queue = FindQueue(key);
  if (!queue) return;
  queue->LiftConfinement();
  LOG(INFO) << "Removing all " << queue->EndSessions() << " sessions associated to key: " << key;
}

void SessionManager::RemoveAllSessions() {
  for (const auto& queue : GetQueues()) {
    // The refused login is allowed its try first, since an interrupted IDLE may connect at once.
    queue->OnNetworkChanged();
    queue->EndSessions();
    queue->InterruptIdle();
  }
}

std::shared_ptr<SessionQueue> SessionManager::GetQueue(const SessionInfo& info, const SessionProtocol& protocol) {
  std::lock_guard guard(lock_);
  if (closed_) return nullptr;
  // The empty slot is filled under the same lock, so no other thread finds a null queue.
  std::shared_ptr<SessionQueue>& queue = queues_[info.GetKey()];
  if (!queue) queue = std::make_shared<SessionQueue>(protocol);
  return queue;
}

std::shared_ptr<SessionQueue> SessionManager::FindQueue(const std::string& key) const {
  std::lock_guard guard(lock_);
  const auto found = queues_.find(key);
  return found == queues_.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<SessionQueue>> SessionManager::GetQueues() const {
  std::lock_guard guard(lock_);
  std::vector<std::shared_ptr<SessionQueue>> queues;
  for (const auto& [key, queue] : queues_) queues.push_back(queue);
  return queues;
}

bool SessionManager::RaisePriority(uint64_t id, int priority) {
  return std::ranges::any_of(GetQueues(), [&](const auto& queue) { return queue->RaisePriority(id, priority); });
}

void SessionManager::Shutdown() {
  constexpr int64_t kLongestMs = 4000, kStepMs = 100;
  std::vector<std::shared_ptr<SessionQueue>> to_cancel;
  {
    std::lock_guard guard(lock_);
    // From here on GetQueue gives null, so the list taken below stays complete.
    closed_ = true;
    for (const auto& [key, queue] : queues_) {
      if (!queue->ends_its_work()) to_cancel.push_back(queue);
    }
  }
  for (const auto& queue : to_cancel) queue->CancelAll();
  const int64_t begin = platform::TicksMs();
  const auto queues = GetQueues();
  const auto is_done = [&] {
    return std::ranges::none_of(queues, [](const auto& queue) { return queue->HasOperations(); });
  };
  // Queues that end their work have 4 s for it; the others were cancelled above. After that all
  // are cancelled.
  if (!WaitUntil(is_done, kLongestMs, kStepMs)) {
    LOG(ERROR) << "Timeout waiting all operations quit.";
    for (const auto& queue : queues) queue->CancelAll();
  }
  EndThreads();
  LOG(INFO) << platform::TicksMs() - begin << " ms before all finished.";
}

// Sessions say goodbye; one that gets no answer to it is cut.
void SessionManager::EndThreads() {
  constexpr int64_t kGoodbyeMs = 2000, kCutMs = 2000, kStepMs = 5;
  const auto queues = GetQueues();
  for (const auto& queue : queues) queue->EndSessions();
  const auto is_done = [&] {
    return std::ranges::none_of(queues, [](const auto& queue) { return queue->HasSessions(); });
  };
  if (!WaitUntil(is_done, kGoodbyeMs, kStepMs)) {
    for (const auto& queue : queues) queue->CancelAll();
    if (!WaitUntil(is_done, kCutMs, kStepMs)) LOG(ERROR) << "A mail session does not end.";
  }
  // Joins only threads that have left their queue, so one that hangs cannot hold this up.
  for (const auto& queue : queues) queue->JoinEnded();
}

}  // namespace mail
