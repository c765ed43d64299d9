#pragma once

#include <functional>

#include "platform/base/timer.h"

namespace ui {

// Tells a wheel that is turned on purpose against the end of a list from one that only arrives there: two knocks within
// 50 ms run the callback.
class MouseWheelHelper {
 public:
  void SetCallback(std::function<void()> callback) { callback_ = std::move(callback); }
  void Knock();
  void Reset() { timer_.Stop(); }

 private:
  std::function<void()> callback_;
  platform::Timer timer_;  // runs while one knock waits for the second
};

}  // namespace ui
