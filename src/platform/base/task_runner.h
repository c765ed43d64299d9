#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <source_location>
#include <type_traits>
#include <utility>

#include "platform/base/task.h"

namespace platform {

// Runs tasks one at a time on one thread: in posting order, delayed ones by due time.
class TaskRunner {
 public:
  using From = std::source_location;
  virtual ~TaskRunner() = default;

  // False: that loop has ended; the task is destroyed unrun, here.
  bool Post(Task task, From from = From::current());
  bool PostDelayed(int64_t ms, Task task, From from = From::current());
  // `work` here, then `reply` on the caller's runner. False, and neither runs: this loop has ended or the caller has
  // no runner.
  bool PostAndReply(Task work, Task reply, From from = From::current());
  // reply(work())
  template <class Work, class Reply>
  bool PostForResult(Work work, Reply reply, From from = From::current());

  virtual bool IsCurrent() const = 0;
  static std::shared_ptr<TaskRunner> Current();  // of the calling thread; null when it has no loop

 protected:
  // `delay_ms` below 0: no delay, in posting order.
  virtual bool Enqueue(int64_t delay_ms, Task task, const From& from) = 0;
};

namespace internal {

// Splits "reply(work())" into two tasks that share the result.
template <class Work, class Reply>
std::pair<Task, Task> SplitForResult(Work work, Reply reply) {
  using Result = std::decay_t<std::invoke_result_t<Work&>>;
  auto result = std::make_shared<std::optional<Result>>();
  return {[result, work = std::move(work)]() mutable { result->emplace(work()); },
          [result, reply = std::move(reply)]() mutable { reply(std::move(**result)); }};
}

// One task that runs `work` and then sends `reply` to `home`. Unrun, it still lets `reply` die at home.
Task MakeRelay(std::shared_ptr<TaskRunner> home, Task work, Task reply, const TaskRunner::From& from);

}  // namespace internal

template <class Work, class Reply>
bool TaskRunner::PostForResult(Work work, Reply reply, From from) {
  auto [first, second] = internal::SplitForResult(std::move(work), std::move(reply));
  return PostAndReply(std::move(first), std::move(second), from);
}

}  // namespace platform
