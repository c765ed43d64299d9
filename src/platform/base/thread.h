#pragma once

#include <atomic>
#include <memory>
#include <semaphore>
#include <string>
#include <thread>

#include "platform/base/task_runner.h"

namespace platform {

class TaskQueue;

class Thread {
 public:
  enum Kind { kQueue, kIo };  // kIo waits in libuv: it carries HTTP transfers and TCP streams as well
  Thread(std::string name, Kind kind);
  ~Thread();  // StopSoon and Join
  Thread(const Thread&) = delete;
  bool Start(Task first = {}, Task last = {});  // both run on the thread. False: it could not be set up
  // The same in two steps, for several threads that get ready at the same time.
  bool Begin(Task first, Task last);
  bool WaitUntilReady();
  void StopSoon();  // ends when its queue is empty; delayed tasks not yet due are dropped
  void Join();
  std::shared_ptr<TaskRunner> runner() const;  // null before Start and after Join

 private:
  const std::string name_;
  const Kind kind_;
  std::thread thread_;
  std::shared_ptr<std::binary_semaphore> ready_;  // `queue_` is set
  std::shared_ptr<TaskQueue> queue_;
  std::atomic<bool> stopping_ = false;
};

}  // namespace platform
