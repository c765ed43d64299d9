#pragma once

#include <functional>
#include <memory>

#include "platform/base/loop.h"
#include "platform/base/task_queue.h"

struct uv_loop_s;
struct uv_async_s;
struct uv_timer_s;

namespace platform {

// Waits in libuv, so that sockets and tasks take turns. Inside `platform` only.
class UvLoop final : public Loop {
 public:
  UvLoop();
  // Closes the handles that somebody left open.
  ~UvLoop() override;
  bool ok() const { return ok_; }
  void RunUntil(const std::function<bool()>& done) override;
  const std::shared_ptr<TaskQueue>& queue() const { return queue_; }

  // Of the calling thread; null when it does not carry streams.
  static uv_loop_s* CurrentHandle();
  // For who has handles in the calling thread's loop: runs when it ends, while they can still be closed. The last
  // first.
  static void AtEnd(Task task);

 private:
  const std::unique_ptr<uv_loop_s> loop_;
  const std::unique_ptr<uv_async_s> wake_;
  const std::unique_ptr<uv_timer_s> timer_;
  const std::shared_ptr<TaskQueue> queue_;
  bool ok_ = false;
};

}  // namespace platform
