/*
 * Holds the tasks of one thread and runs them in order. Posts from other threads land in
 * `incoming_` under the lock; the loop's thread swaps that vector into `ready_` and works through
 * it without the lock, moving delayed tasks to a heap sorted by due time. A loop alternates RunDue
 * and NextDelay, and sleeps for as long as the latter says.
 */
#include "platform/base/task_queue.h"

#include <time.h>

#include "platform/base/log.h"

namespace platform {
namespace {

thread_local std::shared_ptr<TaskRunner> current_runner;

int64_t TicksUs() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1'000'000 + now.tv_nsec / 1000;
}

}  // namespace

std::shared_ptr<TaskRunner> TaskRunner::Current() {
  return current_runner;
}

TaskQueue::TaskQueue(std::function<void()> wake) : wake_(std::move(wake)) {}

void TaskQueue::Attach() {
  thread_ = std::this_thread::get_id();
  current_runner = shared_from_this();
}

void TaskQueue::Detach() {
  thread_ = std::thread::id();
  current_runner.reset();
}

bool TaskQueue::IsCurrent() const {
  return thread_.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

bool TaskQueue::Enqueue(int64_t delay_ms, Task task, const From& from) {
  // A delay of 0 counts as none, so such a task keeps its posting order; 5 ms becomes now + 5000
  // µs.
  const int64_t due = delay_ms > 0 ? TicksUs() + delay_ms * 1000 : 0;
  std::lock_guard guard(lock_);
  if (closed_) return false;
  // `delayed_` belongs to the loop's thread, so delayed tasks of other threads take the way
  // through `incoming_`.
  if (due > 0 && IsCurrent()) {
    delayed_.push({due, order_++, std::make_shared<Item>(due, std::move(task), from)});
  } else {
    incoming_.emplace_back(due, std::move(task), from);
  }
  // Under the lock: once the queue is closed, the loop that `wake_` wakes may be gone.
  if (!std::exchange(awake_, true)) wake_();
  return true;
}

// Once everything taken before has run; so the two vectors only change places.
bool TaskQueue::TakeIncoming() {
  if (next_ < ready_.size()) return true;
  ready_.clear();
  next_ = 0;
  std::lock_guard guard(lock_);
  ready_.swap(incoming_);
  return !ready_.empty();
}

void TaskQueue::Run(Item item) {
  const int64_t start = log_slow_ ? TicksUs() : 0;
  item.task();
  item.task = {};  // what it held dies here too, and is measured with it
  if (!log_slow_) return;
  if (const int64_t took = (TicksUs() - start) / 1000; took > 100) {
    VLOG(1) << "Slow task: " << took << " ms, " << item.from.file_name() << ":" << item.from.line();
  }
}

bool TaskQueue::RunDue(int64_t slice_ms, const std::function<bool()>& stop) {
  const int64_t end = TicksUs() + slice_ms * 1000;
  for (;;) {
    if (stop()) return true;
    bool ran = false;
    if (TakeIncoming()) {
      // Moved out, and `next_` advanced, before it runs: a nested loop inside the task goes on
      // with the following one.
      Item item = std::move(ready_[next_++]);
      if (item.due_us > 0) {
        delayed_.push({item.due_us, order_++, std::make_shared<Item>(std::move(item))});
      } else {
        Run(std::move(item));
      }
      ran = true;
    }
    const int64_t now = TicksUs();
    if (!delayed_.empty() && delayed_.top().due_us <= now) {
      // Asked again, since the task run just above may have changed the answer.
      if (stop()) return true;
      auto item = delayed_.top().item;
      delayed_.pop();
      Run(std::move(*item));
      ran = true;
    }
    if (!ran) return false;
    if (now >= end) return true;
  }
}

std::optional<int64_t> TaskQueue::NextDelay() {
  if (next_ < ready_.size()) return 0;
  {
    std::lock_guard guard(lock_);
    if (!incoming_.empty()) return 0;
    // Cleared under the same lock that found `incoming_` empty, so a post after this calls `wake_`
    // and none slips by unnoticed.
    awake_ = false;
  }
  if (delayed_.empty()) return std::nullopt;
  // Rounded up, or the loop would wake too early and spin: 1500 µs left give 2 ms. Overdue tasks
  // give 0.
  return std::max<int64_t>(0, (delayed_.top().due_us - TicksUs() + 999) / 1000);
}

bool TaskQueue::CloseWhenIdle() {
  if (next_ < ready_.size()) return false;
  if (!delayed_.empty() && delayed_.top().due_us <= TicksUs()) return false;
  {
    std::lock_guard guard(lock_);
    if (!incoming_.empty()) return false;
    // Set in the same locked section as the check, so no task is accepted and then dropped in
    // between.
    closed_ = true;
  }
  Close();
  return true;
}

void TaskQueue::Close() {
  // What waits is destroyed when these go, after the lock is released: a destructor may post,
  // which takes `lock_` again.
  std::vector<Item> incoming, ready;
  std::priority_queue<Delayed> delayed;
  {
    std::lock_guard guard(lock_);
    closed_ = true;
    incoming.swap(incoming_);
  }
  ready.swap(ready_);
  next_ = 0;
  delayed.swap(delayed_);
}

}  // namespace platform
