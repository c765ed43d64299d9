/*
 * Runs many timers on one platform timer. Arm sets it for the first entry of the heap; Poll runs
 * what is due, puts repeating entries back and arms again.
 */
#include "ui/framework/timer_manager.h"

#include <algorithm>

#include "platform/base/exit_manager.h"
#include "platform/base/time.h"

namespace ui {
namespace {

constexpr int64_t kTickMs = 16;

}  // namespace

TimerManager* TimerManager::GetInstance() {
  return platform::Lazy<TimerManager>::Get();
}

bool TimerManager::AddTimer(const WeakFlag& flag, std::function<void()> callback, int64_t ms, int repeat) {
  if (!callback) return false;
  Add({std::move(callback), ms, platform::TicksMs() + ms, flag, repeat});
  Arm();
  return true;
}

void TimerManager::Add(Entry entry) {
  queue_.push_back(std::move(entry));
  std::push_heap(queue_.begin(), queue_.end(), IsLater);
}

void TimerManager::Arm() {
  if (queue_.empty()) {
    timer_.Stop();
    return;
  }
  // Keeps polls at least 16 ms apart: after a poll at 1000, an entry due at 1005 wakes at 1016.
  const int64_t wake = std::max(queue_.front().due, last_poll_ + kTickMs);
  if (timer_.IsRunning() && wake == wake_) return;
  wake_ = wake;
  timer_.Start(std::max<int64_t>(wake - platform::TicksMs(), 0), [this] { Poll(); });
}

// A callback may add timers, destroy its owner, and open a loop in which the other timers go on.
void TimerManager::Poll() {
  const int64_t now = last_poll_ = platform::TicksMs();
  while (!queue_.empty() && queue_.front().due <= now) {
    std::pop_heap(queue_.begin(), queue_.end(), IsLater);
    // Taken out before the callback runs, which may change the queue or poll again.
    Entry entry = std::move(queue_.back());
    queue_.pop_back();
    if (entry.flag.expired()) continue;
    Arm();
    entry.callback();
    if (entry.repeat > 0) --entry.repeat;
    // A repeat of 3 counts 2, 1, 0 and ends after the third run.
    if (entry.repeat != -1 && entry.repeat <= 0) continue;
    // Due after `now` even with an interval of 0, which would otherwise keep this loop running.
    entry.due = now + std::max<int64_t>(entry.interval, 1);  // after this poll
    Add(std::move(entry));
  }
  Arm();
}

void TimerManager::Shutdown() {
  timer_.Stop();
  queue_.clear();
}

}  // namespace ui
