#include "ui/framework/animation_player.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "platform/base/time.h"
#include "ui/framework/timer_manager.h"

namespace ui {
namespace {

constexpr int kFrameMs = 16;

}  // namespace

void AnimationPlayerBase::Init() {
  start_ = end_ = last_value_ = 0;
  total_ms_ = -1;
  elapsed_ms_ = 0;
  reversed_ = playing_ = false;
}

void AnimationPlayerBase::Reset() {
  timer_.Cancel();
  Init();
}

void AnimationPlayerBase::StartPlay() {
  elapsed_ms_ = 0;
  reversed_ = false;
  Play();
}

void AnimationPlayerBase::PlayForward() {
  if (std::exchange(reversed_, false)) Swap();
  first_run_ = false;
  Play();
}

void AnimationPlayerBase::PlayBackward() {
  if (!std::exchange(reversed_, true)) Swap();
  if (std::exchange(first_run_, false)) elapsed_ms_ = 0;
  Play();
}

// The way back is the mirror of the way there.
void AnimationPlayerBase::Swap() {
  std::swap(start_, end_);
  last_value_ = start_;
  elapsed_ms_ = std::max(total_ms_ - elapsed_ms_, 0.0);
}

void AnimationPlayerBase::Play() {
  last_ticks_ = platform::TicksMs();
  playing_ = true;
  if (start_ == end_) return Complete();
  const int interval = std::max(total_ms_ / std::abs(end_ - start_), 1);
  TimerManager::GetInstance()->AddTimer(
      timer_.CancelAndGetWeakFlag(), [this] { Step(); }, interval, -1);
  Step();
}

void AnimationPlayerBase::Step() {
  const int64_t now = platform::TicksMs();
  elapsed_ms_ += now - std::exchange(last_ticks_, now);
  const int value = GetCurrentValue();
  const bool arrived = end_ > start_ ? value >= end_ : value <= end_;
  const int told = arrived ? end_ : value;
  if (std::exchange(last_value_, told) == told && !arrived) return;
  if (!callback_) return;
  const WeakFlag run = timer_.GetWeakFlag();  // the callback may stop it, start another one, or destroy the player
  const auto callback = callback_;
  callback(told);
  if (arrived && !run.expired()) Complete();
}

void AnimationPlayerBase::Complete() {
  timer_.Cancel();
  playing_ = false;
  const auto complete = complete_;  // it may destroy the player
  if (complete) complete();
}

void AnimationPlayer::Init() {
  AnimationPlayerBase::Init();
  up_ratio_ = down_ratio_ = up_ms_ = constant_ms_ = down_ms_ = velocity_ = up_factor_ = down_factor_ = 0;
  max_total_ms_ = 1000000;
}

void AnimationPlayer::Play() {
  InitFactor();
  AnimationPlayerBase::Play();
}

int AnimationPlayer::GetCurrentValue() const {
  const double t = elapsed_ms_;
  if (t >= total_ms_) return end_;
  double distance = up_factor_ * up_ms_ * up_ms_;
  if (t <= up_ms_) {
    distance = up_factor_ * t * t;
  } else if (t <= up_ms_ + constant_ms_) {
    distance += (t - up_ms_) * velocity_;
  } else {
    const double slowing = t - up_ms_ - constant_ms_;
    distance += velocity_ * constant_ms_ + down_factor_ * slowing * slowing + velocity_ * slowing;
  }
  const int moved = static_cast<int>(distance);
  return end_ > start_ ? start_ + moved : start_ - moved;
}

// The speed at the end of the first part is that of the middle, the last part ends at rest, and together they cover the
// distance. With a given time the accelerations follow from that; else the time follows from the one that is given.
void AnimationPlayer::InitFactor() {
  const double distance = std::abs(end_ - start_), up = up_ratio_, down = down_ratio_;
  if (distance == 0) return;
  if (up == 0 && down == 0) {
    if (total_ms_ == -1) total_ms_ = velocity_ > 0 ? static_cast<int>(distance / velocity_) : 0;
    velocity_ = distance / std::max(total_ms_, 1);
    constant_ms_ = total_ms_;
    return;
  }
  const double middle = 2 * (1 - up - down);
  for (;;) {
    const double square = double(total_ms_) * total_ms_;
    if (total_ms_ != -1 && up != 0) {
      up_factor_ = distance / ((up * middle + up * up + up * down) * square);
    } else if (total_ms_ != -1) {
      down_factor_ = -distance / ((down * middle + down * down + down * up) * square);
    }
    double slope = 0;
    if (up_factor_ != 0 && up != 0) {
      slope = up_factor_ * up;
      if (down != 0) down_factor_ = -slope / down;
    } else if (down_factor_ != 0 && down != 0) {
      slope = -down * down_factor_;
      if (up != 0) up_factor_ = slope / up;
    }
    if (total_ms_ == -1) {
      const double ms = std::sqrt(distance / (up_factor_ * up * up + middle * slope - down_factor_ * down * down));
      if (!(ms < max_total_ms_ + 1.0)) {  // also without any acceleration
        total_ms_ = max_total_ms_;
        continue;
      }
      total_ms_ = static_cast<int>(ms);
    }
    up_ms_ = total_ms_ * up;
    down_ms_ = total_ms_ * down;
    constant_ms_ = total_ms_ - up_ms_ - down_ms_;
    velocity_ = 2 * slope * total_ms_;
    return;
  }
}

void AnimationAlpha::FadeIn() {
  Start(false);
}

void AnimationAlpha::FadeOut() {
  Start(true);
}

void AnimationAlpha::Start(bool out) {
  timer_.Cancel();
  const WeakFlag alive = GetWeakFlag();
  const auto callback = callback_;
  if (callback) callback(AlphaType::kStart, 0);
  if (alive.expired()) return;
  out_ = out;
  frame_count_ = std::max((duration_ms_ + kFrameMs - 1) / kFrameMs, 1);
  frame_ = out ? frame_count_ + 1 : 1;
  TimerManager::GetInstance()->AddTimer(
      timer_.CancelAndGetWeakFlag(), [this] { Step(); }, kFrameMs, -1);
}

// Rises steeply at first and flattens towards 255; disappearing is the mirror of it.
void AnimationAlpha::Step() {
  const int value =
      static_cast<int>(int64_t{255} * frame_ * (2 * frame_count_ - frame_) / (int64_t{frame_count_} * frame_count_));
  const bool done = out_ ? value <= 0 || ++frame_ > 2 * frame_count_ : value >= 255 || ++frame_ > frame_count_;
  const WeakFlag alive = GetWeakFlag();
  const auto callback = callback_;
  if (done) Reset();
  if (callback) callback(AlphaType::kStep, value);
  if (done && callback && !alive.expired()) callback(AlphaType::kEnd, 0);
}

void AnimationAlpha::Reset() {
  timer_.Cancel();
  duration_ms_ = frame_count_ = frame_ = 0;
}

}  // namespace ui
