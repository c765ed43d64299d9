#pragma once

#include <cstdint>
#include <functional>

#include "platform/base/timer.h"

namespace ui {

// Runs a callback once in a period while it is started. The time in which it is stopped counts: after a long pause
// the callback runs at once, and starting again and again does not put it off.
class ActiveCheck {
 public:
  explicit ActiveCheck(int64_t period_ms = 180'000);

  void SetCallback(std::function<void()> callback) { callback_ = std::move(callback); }
  void Start();  // nothing without a callback
  void Stop() { timer_.Stop(); }

 private:
  void DoTimer();

  const int64_t period_ms_;
  int64_t last_run_ms_;  // by the clock, which goes on while the computer sleeps
  std::function<void()> callback_;
  platform::Timer timer_;
};

}  // namespace ui
