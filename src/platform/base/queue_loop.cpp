#include "platform/base/queue_loop.h"

#include <chrono>

namespace platform {

QueueLoop::QueueLoop() : queue_(std::make_shared<TaskQueue>([this] { Wake(); })) {
  queue_->Attach();
}

QueueLoop::~QueueLoop() {
  queue_->Close();
  queue_->Detach();
}

void QueueLoop::Wake() {
  // Notified under the lock: the loop may be destroyed as soon as it can see the flag.
  std::lock_guard guard(lock_);
  woken_ = true;
  changed_.notify_one();
}

void QueueLoop::RunUntil(const std::function<bool()>& done) {
  while (!done()) {
    if (queue_->RunDue(1000, done)) continue;
    const auto delay = queue_->NextDelay();
    std::unique_lock guard(lock_);
    if (!delay) {
      changed_.wait(guard, [this] { return woken_; });
    } else if (*delay > 0) {
      changed_.wait_for(guard, std::chrono::milliseconds(*delay), [this] { return woken_; });
    }
    woken_ = false;
  }
}

}  // namespace platform
