#include "setup/setup_thread_manager.h"

#include "platform/base/exit_manager.h"

namespace installer {

SetupThreadManager* SetupThreadManager::GetInstance() {
  return platform::Lazy<SetupThreadManager>::Get();
}

bool SetupThreadManager::Start() {
  if (thread_) return true;
  auto thread = std::make_unique<platform::Thread>("Setup Thread", platform::Thread::kQueue);
  if (!thread->Start()) return false;
  runners_[kUiThread] = platform::TaskRunner::Current();
  runners_[kSetupThread] = thread->runner();
  thread_ = std::move(thread);
  return true;
}

void SetupThreadManager::Stop() {
  thread_.reset();
  for (auto& runner : runners_) runner.reset();
}

bool SetupThreadManager::PostTask(SetupThread thread, platform::Task task) {
  return runners_[thread] && runners_[thread]->Post(std::move(task));
}

bool SetupThreadManager::PostDelayedTask(SetupThread thread, platform::Task task, int64_t ms) {
  return runners_[thread] && runners_[thread]->PostDelayed(ms, std::move(task));
}

}  // namespace installer
