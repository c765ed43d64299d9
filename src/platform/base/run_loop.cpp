/*
 * Lets code run the calling thread's loop until it is told to stop. Each RunLoop has its own quit
 * flag, while QuitAll sets one on the thread's Loop that ends all nested runs.
 */
#include "platform/base/run_loop.h"

#include <atomic>

#include "platform/base/log.h"
#include "platform/base/queue_loop.h"

namespace platform {
namespace {

thread_local Loop* current_loop = nullptr;
std::atomic<int> last_exit_code = 0;

}  // namespace

Loop::Loop() {
  current_loop = this;
}

Loop::~Loop() {
  current_loop = nullptr;
}

Loop* Loop::Current() {
  return current_loop;
}

struct RunLoop::State {
  std::atomic<bool> quit = false;
  std::shared_ptr<TaskRunner> runner;
};

RunLoop::RunLoop() : state_(std::make_shared<State>()) {
  state_->runner = TaskRunner::Current();
}

RunLoop::~RunLoop() = default;

void RunLoop::Run() {
  Loop* loop = Loop::Current();
  if (!loop) {
    LOG(ERROR) << "RunLoop on a thread without a loop";
    return;
  }
  loop->RunUntil([loop, state = state_.get()] { return state->quit || loop->quit_all; });
}

void RunLoop::Quit() {
  // A copy, because once `quit` is set the other thread may return from Run and destroy this
  // RunLoop before the post below.
  const auto state = state_;
  state->quit = true;
  // The empty task only makes a waiting loop ask its condition again.
  if (state->runner) state->runner->Post([] {});
}

void RunLoop::QuitAll(int exit_code) {
  last_exit_code = exit_code;
  if (Loop* loop = Loop::Current()) loop->quit_all = true;
  if (auto runner = TaskRunner::Current()) runner->Post([] {});
}

int RunLoop::exit_code() {
  return last_exit_code;
}

class PlainLoop::Impl : public QueueLoop {};

PlainLoop::PlainLoop() : impl_(std::make_unique<Impl>()) {}
PlainLoop::~PlainLoop() = default;

}  // namespace platform
