#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/base/task.h"

namespace platform {

// On the thread that starts it; destroying it stops it.
class Timer {
 public:
  Timer();
  ~Timer();
  Timer(const Timer&) = delete;
  void Start(int64_t ms, Task task);                            // once; replaces what it held
  void StartRepeating(int64_t ms, std::function<void()> task);  // at least 1 ms apart, counted from the last run
  void Stop();
  bool IsRunning() const;

 private:
  struct State;
  const std::shared_ptr<State> state_;  // the waiting task holds it weakly; a task may delete its timer
};

}  // namespace platform
