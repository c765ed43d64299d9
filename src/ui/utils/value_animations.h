#pragma once

#include <functional>

#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/framework/geometry.h"

// Values that move by a timer. Each ends with its object, which a callback may destroy or start anew. UI thread.
namespace ui {

// A number that moves evenly, in steps of 16 ms.
class LineBezier {
 public:
  void Start(float from, float to, int ms, std::function<void(float value)> step, std::function<void()> end = {});
  void Stop() { timer_.Stop(); }
  bool IsRunning() const { return timer_.IsRunning(); }

 private:
  platform::Timer timer_;
  platform::WeakBinder weak_;
};

// A point that flies along a curve in 400 ms: fast in the middle, slow at the end.
class QuadraticBezier {
 public:
  // The angles at which it leaves and arrives are degrees, with y downwards. The last step has exactly `to`.
  void Start(Point from, Point to, double start_angle, double end_angle,
             std::function<void(Point point, bool finished)> step);

 private:
  platform::Timer timer_;
};

// A whole number that counts up to a target, by `step` every 10 ms.
class SmoothProgress {
 public:
  void Start(int from, int target, std::function<void(int value)> report, int step = 1);  // the last is the target
  void Stop() { timer_.Stop(); }
  bool IsRunning() const { return timer_.IsRunning(); }

 private:
  platform::Timer timer_;
};

}  // namespace ui
