#pragma once

#include <functional>

namespace platform {

// What RunLoop needs of the loop of its thread, whatever waits underneath. Inside `platform` only.
class Loop {
 public:
  Loop();
  virtual ~Loop();
  static Loop* Current();  // the calling thread's; null

  // Runs tasks and events until `done` answers true. It is asked before each task; who changes its answer posts a task,
  // so that a waiting loop asks again.
  virtual void RunUntil(const std::function<bool()>& done) = 0;

  bool quit_all = false;  // RunLoop::QuitAll was called
};

}  // namespace platform
