#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <queue>
#include <thread>
#include <vector>

#include "platform/base/task_runner.h"

namespace platform {

// What every kind of loop shares: the tasks that wait, and the order in which they run. Inside `platform` only.
//
// Anybody may post; the rest is called on the loop's own thread. `wake` is called, on the poster's thread and under the
// queue's lock, when a task comes after the loop has asked NextDelay: a batch of posts wakes it once.
//
// Tasks without delay run in posting order. Delayed ones run between them as soon as they are due, so a long queue
// does not hold up timers.
class TaskQueue final : public TaskRunner, public std::enable_shared_from_this<TaskQueue> {
 public:
  explicit TaskQueue(std::function<void()> wake);

  // The calling thread runs this queue from now on: it is TaskRunner::Current there.
  void Attach();
  void Detach();
  bool IsCurrent() const override;

  // Runs what is due, for about `slice_ms`. `stop` is asked before each task. True: more may be due.
  bool RunDue(int64_t slice_ms, const std::function<bool()>& stop);
  // To be asked before waiting. Milliseconds until something is due, rounded up; none: nothing waits.
  std::optional<int64_t> NextDelay();
  // When nothing is due: refuses tasks from now on and drops the delayed ones. False: something is due.
  bool CloseWhenIdle();
  // Refuses tasks from now on and destroys what waits.
  void Close();
  // Tasks that hold the loop for more than 100 ms are logged with their origin.
  void LogSlowTasks() { log_slow_ = true; }

 protected:
  bool Enqueue(int64_t delay_ms, Task task, const From& from) override;

 private:
  struct Item {
    int64_t due_us;  // 0: no delay
    Task task;
    From from;
  };
  struct Delayed {
    int64_t due_us;
    uint64_t order;
    std::shared_ptr<Item> item;
    bool operator<(const Delayed& other) const {
      return due_us != other.due_us ? due_us > other.due_us : order > other.order;
    }
  };
  bool TakeIncoming();
  void Run(Item item);

  const std::function<void()> wake_;
  std::atomic<std::thread::id> thread_;
  bool log_slow_ = false;

  std::mutex lock_;  // guards this group
  std::vector<Item> incoming_;
  bool closed_ = false;
  bool awake_ = false;  // the loop will ask NextDelay before it waits

  // Of the loop's thread. Loops nest: any task may run others, so nothing here is held across one.
  std::vector<Item> ready_;
  size_t next_ = 0;
  std::priority_queue<Delayed> delayed_;
  uint64_t order_ = 0;
};

}  // namespace platform
