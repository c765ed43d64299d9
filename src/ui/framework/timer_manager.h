#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/base/timer.h"
#include "ui/framework/weak_callback.h"

namespace ui {

// The timers of controls, windows and animations. UI thread; a timer ends with the owner of its flag.
class TimerManager {
 public:
  static TimerManager* GetInstance();
  // `repeat`: -1 until the flag dies, above 0 so many times, else once. Never more often than 60 times a second.
  bool AddTimer(const WeakFlag& flag, std::function<void()> callback, int64_t ms, int repeat);
  void Poll();      // runs what is due
  void Shutdown();  // runs nothing any more

 private:
  struct Entry {
    std::function<void()> callback;
    int64_t interval, due;
    WeakFlag flag;
    int repeat;
  };
  static bool IsLater(const Entry& a, const Entry& b) { return a.due > b.due; }
  void Add(Entry entry);
  void Arm();

  std::vector<Entry> queue_;  // a heap, the first due on top
  int64_t last_poll_ = 0, wake_ = 0;
  platform::Timer timer_;
};

}  // namespace ui
