#pragma once

#include <functional>
#include <map>

#include "platform/base/task_runner.h"
#include "platform/base/weak.h"

struct uv_loop_s;
struct uv_poll_s;
struct uv_timer_s;

namespace platform::http {

// Connections that may serve each other's requests: runs curl in the libuv loop of its thread. Inside this folder only.
class ConnectionPool {
 public:
  explicit ConnectionPool(int most_per_host);  // 0: as many as there are requests
  ~ConnectionPool();
  ConnectionPool(const ConnectionPool&) = delete;

  // `easy` is a handle of curl, which stays the caller's. `done` gets curl's code, never during this call.
  void Run(void* easy, std::function<void(int code)> done);
  void Stop(void* easy);  // `done` is not called any more
  bool idle() const { return running_.empty(); }

 private:
  static int OnSocket(void* easy, int socket, int wanted, void* self, void* poll);
  static int OnTimeout(void* multi, long ms, void* self);
  static void OnReady(uv_poll_s* poll, int status, int events);
  void Act(int socket, int events);

  const std::shared_ptr<TaskRunner> runner_;
  uv_loop_s* const loop_;
  uv_timer_s* const timer_;
  void* const multi_;
  void* const share_;
  std::map<void*, std::function<void(int code)>> running_;
  WeakBinder weak_;
};

}  // namespace platform::http
