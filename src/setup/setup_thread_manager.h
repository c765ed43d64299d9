#pragma once

#include <memory>

#include "platform/base/task.h"
#include "platform/base/thread.h"

namespace installer {

enum SetupThread { kUiThread = 0, kSetupThread = 1 };  // the job runs on the second

// Any thread, once it is started.
class SetupThreadManager {
 public:
  static SetupThreadManager* GetInstance();
  bool Start();  // on the UI thread
  void Stop();   // waits for the job
  bool PostTask(SetupThread thread, platform::Task task);
  bool PostDelayedTask(SetupThread thread, platform::Task task, int64_t ms);

 private:
  std::shared_ptr<platform::TaskRunner> runners_[2];
  std::unique_ptr<platform::Thread> thread_;
};

}  // namespace installer
