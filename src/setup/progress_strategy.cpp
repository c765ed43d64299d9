#include "setup/progress_strategy.h"

namespace ui {

namespace {

constexpr int kSecondMs = 1000, kMost = 99;

}  // namespace

void ProgressStrategy::Start(std::function<void(int percent)> step) {
  current_ = target_ = fast_goal_ = 0;
  step_ = std::move(step);
  StartSlowTimer();
}

void ProgressStrategy::Stop() {
  current_ = target_ = fast_goal_ = 0;
  slow_ = true;
  timer_.Stop();
}

void ProgressStrategy::SetTarget(int percent) {
  if (percent > current_) target_ = percent;
}

void ProgressStrategy::StartSlowTimer() {
  slow_ = true;
  timer_.StartRepeating(kSecondMs, [this] { Tick(); });
}

void ProgressStrategy::StartFastTimer() {
  slow_ = false;
  fast_goal_ = target_;
  timer_.StartRepeating(kSecondMs / (target_ - current_), [this] { Tick(); });
}

void ProgressStrategy::Tick() {
  ++current_;
  if (step_) step_(current_);
  if (current_ >= kMost) {
    Stop();
  } else if (slow_ || current_ >= fast_goal_) {
    if (target_ > current_) {
      StartFastTimer();
    } else if (!slow_) {
      StartSlowTimer();
    }
  }
}

}  // namespace ui
