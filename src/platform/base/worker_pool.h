#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "platform/base/task_runner.h"

namespace platform {

// For work that waits or takes long: name look-ups, rewriting pages, opening files. Side by side, in no order;
// `Current` is null there.
class WorkerPool {
 public:
  using From = TaskRunner::From;
  static bool Post(Task task, From from = From::current());  // false after Stop
  static bool PostAndReply(Task work, Task reply, From from = From::current());
  template <class Work, class Reply>
  static bool PostForResult(Work work, Reply reply, From from = From::current()) {
    auto [first, second] = internal::SplitForResult(std::move(work), std::move(reply));
    return PostAndReply(std::move(first), std::move(second), from);
  }
  // The numbers below `count`, each once; ends when all are done. The caller works, too, so no free thread is needed.
  static void ForEach(size_t count, const std::function<void(size_t)>& work);
  static bool WaitUntilIdle(int64_t ms);  // False: something still waits
  static bool Stop(int64_t ms);           // takes no more and waits for what runs. False: something still waits
};

}  // namespace platform
