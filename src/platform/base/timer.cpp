#include "platform/base/timer.h"

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"

namespace platform {

// A timer that is started again and again, as idle limits are, keeps one waiting task: when that comes too early, it
// waits for the rest.
struct Timer::State : std::enable_shared_from_this<State> {
  Task once;
  std::function<void()> repeated;
  int64_t interval = 0;
  int64_t due = 0;       // TicksMs; 0: stopped
  int64_t expected = 0;  // when the waiting task of `round` comes; 0: none waits
  uint64_t round = 0;

  void Arm(int64_t ms) {
    due = TicksMs() + ms;
    if (expected > 0 && expected <= due) return;
    Wait(ms);
  }

  void Wait(int64_t ms) {
    auto runner = TaskRunner::Current();
    if (!runner) {
      LOG(ERROR) << "Timer on a thread without a loop";
      due = 0;
      return;
    }
    expected = TicksMs() + ms;
    runner->PostDelayed(ms, [weak = weak_from_this(), mine = ++round] {
      if (auto state = weak.lock(); state && state->round == mine) state->Come();
    });
  }

  void Come() {
    expected = 0;
    if (due == 0) return;
    if (const int64_t rest = due - TicksMs(); rest > 0) return Wait(rest);
    due = 0;
    if (once) return std::exchange(once, {})();
    // A copy: the task may stop or replace itself.
    const auto task = repeated;
    task();
    if (due == 0 && repeated && interval > 0) Arm(interval);
  }
};

Timer::Timer() : state_(std::make_shared<State>()) {}

Timer::~Timer() {
  Stop();
}

void Timer::Start(int64_t ms, Task task) {
  Stop();
  state_->once = std::move(task);
  state_->Arm(ms < 0 ? 0 : ms);
}

void Timer::StartRepeating(int64_t ms, std::function<void()> task) {
  Stop();
  state_->repeated = std::move(task);
  state_->interval = ms < 1 ? 1 : ms;
  state_->Arm(state_->interval);
}

void Timer::Stop() {
  state_->due = 0;
  state_->interval = 0;
  // What the tasks hold may reach this timer again while it dies.
  auto once = std::exchange(state_->once, {});
  auto repeated = std::exchange(state_->repeated, {});
}

bool Timer::IsRunning() const {
  return state_->due != 0;
}

}  // namespace platform
