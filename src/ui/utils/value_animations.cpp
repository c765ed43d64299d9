/*
 * Moves values by repeating timers: a number along a line, a point along a curve, a progress
 * count. A tick works out the next value and hands it to the caller's function. Ticks are counted
 * and no clock is read, so late ticks make a run longer. The counters sit behind shared pointers
 * because a lambda that is not mutable cannot change its copies. The timer is stopped before the
 * last value goes out.
 */
#include "ui/utils/value_animations.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace ui {
namespace {

// The share of the curve that each step takes.
constexpr int kSpeeds[] = {10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38, 35, 33, 29, 25, 22,
                           19, 18, 17, 16, 15, 14, 13, 12, 11, 10, 7,  7,  7,  7,  6,  6,  6,  5,  5,  5};
// The 40 steps add up to 710, so the first one reaches 10/710, about 1% of the way, and the
// twentieth 504/710, about 71%.
constexpr int kWholeWay = std::accumulate(std::begin(kSpeeds), std::end(kSpeeds), 0);

struct Place {
  double x, y;
};

// Where the tangents of both ends meet; parallel ones make a straight line.
Place GetControlPoint(Point from, Point to, double start_angle, double end_angle) {
  const double start = std::tan(start_angle * std::numbers::pi / 180);
  const double end = std::tan(end_angle * std::numbers::pi / 180);
  if (std::abs(start - end) < 1e-6) return {(from.x + to.x) / 2.0, (from.y + to.y) / 2.0};
  // From (0, 0) at 45 degrees to (100, 0) at -45 the slopes are 1 and -1, so x = 100 / 2 = 50 and
  // y = 50.
  const double x = (to.y - to.x * end - (from.y - from.x * start)) / (start - end);
  return {x, from.y + (x - from.x) * start};
}

}  // namespace

void LineBezier::Start(float from, float to, int ms, std::function<void(float)> step, std::function<void()> end) {
  constexpr int kStepMs = 16;
  const auto elapsed = std::make_shared<int>(0);
  timer_.StartRepeating(kStepMs, [=, this] {
    // With ms = 100 there are six steps here, at 16 to 96; the seventh tick counts 112 and gives
    // `to` itself.
    if ((*elapsed += kStepMs) < ms) return step(std::lerp(from, to, static_cast<float>(*elapsed) / ms));
    // `step` may destroy this object, so the token is taken before it, and `end` runs only if the
    // object is still there.
    const std::weak_ptr<const void> alive = weak_.token();
    timer_.Stop();
    step(to);
    if (end && !alive.expired()) end();
  });
}

void QuadraticBezier::Start(Point from, Point to, double start_angle, double end_angle,
                            std::function<void(Point, bool)> step) {
  const Place control = GetControlPoint(from, to, start_angle, end_angle);
  const auto steps = std::make_shared<size_t>(0);
  timer_.StartRepeating(10, [=, this] {
    if (++*steps == std::size(kSpeeds)) {
      timer_.Stop();
      return step(to, true);
    }
    const double t = std::accumulate(kSpeeds, kSpeeds + *steps, 0.0) / kWholeWay;
    const auto along = [t](double first, double middle, double last) {
      return static_cast<int>(std::lround(std::lerp(std::lerp(first, middle, t), std::lerp(middle, last, t), t)));
    };
    step({along(from.x, control.x, to.x), along(from.y, control.y, to.y)}, false);
  });
}

// From 90 to 100 by 4 it reports 94, 98 and 100. `step` must be above 0, or a higher target is
// never reached and the timer runs on.
void SmoothProgress::Start(int from, int target, std::function<void(int)> report, int step) {
  const auto value = std::make_shared<int>(from);
  timer_.StartRepeating(10, [=, this] {
    *value = std::min(*value + step, target);
    if (*value == target) timer_.Stop();
    report(*value);
  });
}

}  // namespace ui
