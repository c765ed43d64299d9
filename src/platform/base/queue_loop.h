/*
 * Runs a TaskQueue on the thread that constructs it, sleeping until a post wakes it or a delayed
 * task falls due.
 */
#pragma once

#include <condition_variable>
#include <mutex>

#include "platform/base/loop.h"
#include "platform/base/task_queue.h"

namespace platform {

// Waits on a condition variable. Inside `platform` only.
class QueueLoop : public Loop {
 public:
  QueueLoop();
  ~QueueLoop() override;
  void RunUntil(const std::function<bool()>& done) override;
  const std::shared_ptr<TaskQueue>& queue() const { return queue_; }

 private:
  void Wake();

  std::mutex lock_;
  std::condition_variable changed_;
  // Guarded by `lock_`; keeps a wake that comes before the wait.
  bool woken_ = false;
  const std::shared_ptr<TaskQueue> queue_;
};

}  // namespace platform
