#include <deque>
#include <mutex>

#include "platform/base/worker_pool.h"
#include "platform/window/small_image.h"

namespace platform {
namespace {

// Runs two of its tasks at a time, so that none of them holds a thread while it waits.
class Queue {
 public:
  void Post(Task task) {
    constexpr int kAtOnce = 2;
    const std::lock_guard lock(lock_);
    waiting_.push_back(std::move(task));
    if (running_ < kAtOnce && WorkerPool::Post([this] { Work(); })) ++running_;
  }

 private:
  void Work() {
    std::unique_lock lock(lock_);
    while (!waiting_.empty()) {
      Task task = std::move(waiting_.front());
      waiting_.pop_front();
      lock.unlock();
      task();
      task = {};
      lock.lock();
    }
    --running_;
  }

  std::mutex lock_;
  std::deque<Task> waiting_;
  int running_ = 0;
};

}  // namespace

void PostPictureTask(Task task) {
  static auto* const queue = new Queue;  // never destroyed: a thread may still be busy with it at the end
  queue->Post(std::move(task));
}

}  // namespace platform
