#pragma once

#include <cstdint>
#include <functional>

#include "ui/framework/weak_callback.h"

namespace ui {

// Moves a number from a start to an end value and tells every new one. UI thread. A callback may destroy the player.
class AnimationPlayerBase : public SupportWeakCallback {
 public:
  void SetStartValue(int value) { start_ = value; }
  void SetEndValue(int value) { end_ = value; }
  void SetTotalMillSeconds(int ms) { total_ms_ = ms; }  // -1: derived from the motion
  void SetCallback(std::function<void(int value)> callback) { callback_ = std::move(callback); }
  void SetCompleteCallback(std::function<void()> callback) { complete_ = std::move(callback); }
  bool IsPlaying() const { return playing_; }

  virtual void StartPlay();     // anew, from the start value
  virtual void PlayForward();   // to the end value, from where it is now
  virtual void PlayBackward();  // back to the start value, from where it is now
  void Reset();                 // stops and forgets the values

  virtual int GetCurrentValue() const = 0;
  void SetElapsedForTests(double ms) { elapsed_ms_ = ms; }

 protected:
  virtual void Init();
  virtual void Play();

  int start_ = 0, end_ = 0;
  int total_ms_ = -1;
  double elapsed_ms_ = 0;

 private:
  void Swap();
  void Step();
  void Complete();

  std::function<void(int)> callback_;
  std::function<void()> complete_;
  bool first_run_ = true;
  bool reversed_ = false;  // start and end are swapped
  bool playing_ = false;
  int last_value_ = 0;
  int64_t last_ticks_ = 0;
  WeakCallbackFlag timer_;
};

// Speeds up, keeps its speed, slows down. The ratios are the parts of the time that the first and the last take; the
// factors are the accelerations from which the time follows when it is not given.
class AnimationPlayer : public AnimationPlayerBase {
 public:
  void SetSpeedUpRatio(double ratio) { up_ratio_ = ratio; }
  void SetSpeedDownRatio(double ratio) { down_ratio_ = ratio; }
  virtual void SetSpeedUpFactor(double factor) { up_factor_ = factor; }
  virtual void SetSpeedDownFactor(double factor) { down_factor_ = factor; }
  void SetMaxTotalMillSeconds(int ms) { max_total_ms_ = ms; }
  int GetCurrentValue() const override;

 protected:
  void Init() override;
  void Play() override;

 private:
  void InitFactor();

  double up_ratio_ = 0, down_ratio_ = 0;
  double up_ms_ = 0, constant_ms_ = 0, down_ms_ = 0;
  double velocity_ = 0;                     // of the middle, per millisecond
  double up_factor_ = 0, down_factor_ = 0;  // the latter below 0
  int max_total_ms_ = 1000000;
};

enum class AlphaType { kStart, kStep, kEnd };

// The values with which a window appears (0 to 255) and disappears. The callback may destroy the object.
class AnimationAlpha : public SupportWeakCallback {
 public:
  void SetDuration(int ms) { duration_ms_ = ms; }
  void SetCallback(std::function<void(AlphaType, int value)> callback) { callback_ = std::move(callback); }
  void FadeIn();
  void FadeOut();
  void Reset();

 private:
  void Start(bool out);
  void Step();

  std::function<void(AlphaType, int)> callback_;
  int duration_ms_ = 0;
  int frame_count_ = 0, frame_ = 0;
  bool out_ = false;
  WeakCallbackFlag timer_;
};

}  // namespace ui
