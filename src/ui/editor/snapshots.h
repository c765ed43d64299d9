#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "platform/base/timer.h"

namespace ui {

// When what somebody writes is saved by itself: soon after a change, so that nothing that was typed is ever more than
// five seconds older on the disk. What failed is tried again; what is typed meanwhile does not wait for that, since who
// saves also reads the page, which can be lost. UI thread.
class Snapshots {
 public:
  explicit Snapshots(std::function<void()> save) : save_(std::move(save)) {}  // which begins with Begin

  void DidChange() {
    unsaved_ = true;
    if (std::exchange(failed_, false)) timer_.Stop();
    GoOn();
  }
  bool Begin() { return std::exchange(unsaved_, false); }  // false: there is nothing new
  void DidSave(bool saved) {
    if (saved) return;
    unsaved_ = failed_ = true;
    timer_.Start(kRetryMs, [this] { save_(); });  // the disk is full, or the like
  }
  void Pause() { timer_.Stop(); }
  void GoOn() {
    if (unsaved_ && !timer_.IsRunning()) timer_.Start(kDelayMs, [this] { save_(); });
  }
  void Forget() {
    unsaved_ = false;
    Pause();
  }

 private:
  static constexpr int64_t kDelayMs = 2500, kRetryMs = 10'000;

  const std::function<void()> save_;
  platform::Timer timer_;
  bool unsaved_ = false, failed_ = false;
};

}  // namespace ui
