/*
 * Runs a task loop on a thread of its own. Begin starts the thread, which makes its loop, hands
 * the queue back through `started` and runs `first`, the loop and `last`. WaitUntilReady must
 * return before the other calls, because the new thread is what sets `queue_`.
 */
#include "platform/base/thread.h"

#include <pthread.h>

#include <system_error>

#include "platform/base/log.h"
#include "platform/base/queue_loop.h"
#include "platform/base/uv_loop.h"

namespace platform {
namespace {

struct Work {
  Task first, last;
  const std::atomic<bool>& stopping;
  // Called once: with the queue, or null when the loop could not be made.
  std::function<void(std::shared_ptr<TaskQueue>)> started;
};

template <class AnyLoop>
void RunThread(Work work, AnyLoop& loop) {
  auto queue = loop.queue();
  work.started(queue);
  if (work.first) std::exchange(work.first, {})();
  // Stopping alone does not end the loop: tasks already due still run, and those they post without
  // delay.
  loop.RunUntil([&] { return work.stopping && queue->CloseWhenIdle(); });
  // The queue is closed by now, so a post to this thread from `last` is refused.
  if (work.last) std::exchange(work.last, {})();
}

}  // namespace

Thread::Thread(std::string name, Kind kind) : name_(std::move(name)), kind_(kind) {}

Thread::~Thread() {
  StopSoon();
  Join();
}

bool Thread::Start(Task first, Task last) {
  return Begin(std::move(first), std::move(last)) && WaitUntilReady();
}

bool Thread::Begin(Task first, Task last) {
  if (thread_.joinable()) return false;
  stopping_ = false;
  ready_ = std::make_shared<std::binary_semaphore>(0);
  // The thread holds its own share of the semaphore, which thus lives until release() has
  // returned.
  auto started = [this, ready = ready_](std::shared_ptr<TaskQueue> queue) {
    queue_ = std::move(queue);
    ready->release();
  };
  Work work{std::move(first), std::move(last), stopping_, started};
  try {
    thread_ = std::thread([name = name_, kind = kind_, work = std::move(work)]() mutable {
      // Linux takes at most 15 characters and refuses a longer name.
      pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
      if (kind == kQueue) {
        QueueLoop loop;
        RunThread(std::move(work), loop);
      } else if (UvLoop loop; loop.ok()) {
        RunThread(std::move(work), loop);
      } else {
        work.started(nullptr);
      }
    });
  } catch (const std::system_error& error) {
    LOG(ERROR) << "Thread " << name_ << ": " << error.what();
    return false;
  }
  return true;
}

bool Thread::WaitUntilReady() {
  ready_->acquire();
  if (queue_) return true;
  // No loop could be made. Joining leaves the object ready for another Begin.
  thread_.join();
  return false;
}

void Thread::StopSoon() {
  if (!thread_.joinable()) return;
  stopping_ = true;
  // Wakes a waiting loop so that it looks at `stopping_`.
  queue_->Post([] {});
}

void Thread::Join() {
  if (thread_.joinable()) thread_.join();
  queue_.reset();
}

std::shared_ptr<TaskRunner> Thread::runner() const {
  return queue_;
}

}  // namespace platform
