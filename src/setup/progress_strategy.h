#pragma once

#include <functional>

#include "platform/base/timer.h"

namespace ui {

// Makes a smooth count of the few numbers that a job tells: one a second while nothing is heard, and within a second to
// each number that comes. Ends at 99.
class ProgressStrategy {
 public:
  void Start(std::function<void(int percent)> step);
  void Stop();
  void SetTarget(int percent);  // a smaller one than what is shown changes nothing

 private:
  void StartSlowTimer();
  void StartFastTimer();
  void Tick();

  int current_ = 0, target_ = 0, fast_goal_ = 0;
  bool slow_ = true;
  std::function<void(int percent)> step_;
  platform::Timer timer_;
};

}  // namespace ui
