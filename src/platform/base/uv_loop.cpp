/*
 * Lets the tasks and the libuv handles of one thread take turns. `RunUntil` runs due tasks for a
 * slice, then gives libuv a turn: without waiting if more is due, otherwise until a handle has
 * something, the next delay is over or the async handle wakes it. The loop's handle and the
 * `AtEnd` tasks are kept per thread, so a loop must be created, run and destroyed on the same one.
 */
#include "platform/base/uv_loop.h"

#include <uv.h>

#include "platform/base/log.h"

namespace platform {
namespace {

thread_local uv_loop_t* current_handle = nullptr;
thread_local std::vector<Task> at_end;

// Tasks of one turn; then sockets are looked at.
constexpr int64_t kSliceMs = 8;

}  // namespace

UvLoop::UvLoop()
    : loop_(std::make_unique<uv_loop_t>()),
      wake_(std::make_unique<uv_async_t>()),
      timer_(std::make_unique<uv_timer_t>()),
      queue_(std::make_shared<TaskQueue>([loop = loop_.get(), async = wake_.get()] {
        if (current_handle == loop) {
          uv_stop(loop);  // a callback posts: the loop need not be woken, only not go to sleep
        } else {
          uv_async_send(async);
        }
      })) {
  if (int code = uv_loop_init(loop_.get()); code != 0) {
    LOG(ERROR) << "Create loop failed: " << code;
    return;
  }
  current_handle = loop_.get();
  // The callback is empty: its event only has to end the wait in `uv_run`.
  if (int code = uv_async_init(loop_.get(), wake_.get(), [](uv_async_t*) {}); code != 0) {
    LOG(ERROR) << "Create async failed: " << code;
    return;
  }
  if (int code = uv_timer_init(loop_.get(), timer_.get()); code != 0) {
    LOG(ERROR) << "Initialize timer failed: " << code;
    return;
  }
  queue_->Attach();
  ok_ = true;
}

UvLoop::~UvLoop() {
  queue_->Close();
  queue_->Detach();
  if (!current_handle) return;
  for (; !at_end.empty(); at_end.pop_back()) at_end.back()();
  // `uv_close` only begins the closing; the runs below finish it, and `uv_loop_close` fails while
  // a handle is left.
  uv_walk(
      loop_.get(),
      [](uv_handle_t* handle, void*) {
        if (!uv_is_closing(handle)) uv_close(handle, nullptr);
      },
      nullptr);
  while (uv_run(loop_.get(), UV_RUN_DEFAULT) != 0) {
    // The last task may have posted another: that has stopped the first run before it began.
  }
  if (int code = uv_loop_close(loop_.get()); code != 0) {
    LOG(WARNING) << "Loop closed with error `" << uv_strerror(code) << "`";
  }
  current_handle = nullptr;
}

uv_loop_s* UvLoop::CurrentHandle() {
  return current_handle;
}

void UvLoop::AtEnd(Task task) {
  at_end.push_back(std::move(task));
}

void UvLoop::RunUntil(const std::function<bool()>& done) {
  while (!done()) {
    const bool more = queue_->RunDue(kSliceMs, done);
    if (done()) return;
    const auto delay = more ? std::optional<int64_t>(0) : queue_->NextDelay();
    if (delay == 0) {
      uv_run(loop_.get(), UV_RUN_NOWAIT);
      continue;
    }
    if (delay) {
      // libuv starts timers from its cached time, which is stale after a slice of tasks; the timer
      // would fire too early.
      uv_update_time(loop_.get());
      uv_timer_start(
          timer_.get(), [](uv_timer_t*) {}, *delay, 0);
    }
    // Without a delay no timer is set, and only a handle or a post ends this wait.
    uv_run(loop_.get(), UV_RUN_ONCE);
    uv_timer_stop(timer_.get());
  }
}

}  // namespace platform
