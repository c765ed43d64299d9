#include "platform/base/exit_manager.h"

#include <unistd.h>

#include <cstdio>
#include <vector>

#include "platform/base/worker_pool.h"

namespace platform {
namespace {

// Without an exit manager what is registered waits for the next one.
struct Registered {
  std::mutex lock;
  std::vector<Task> tasks;
};

Registered& GetRegistered() {
  static Registered* const registered = new Registered;
  return *registered;
}

}  // namespace

ExitManager::ExitManager() = default;

// Who still works in the pool may use what is deleted here.
ExitManager::~ExitManager() {
  constexpr int64_t kPatienceMs = 10'000;
  WorkerPool::WaitUntilIdle(kPatienceMs);
  Registered& registered = GetRegistered();
  for (;;) {
    Task last;
    {
      std::lock_guard guard(registered.lock);
      if (registered.tasks.empty()) return;
      last = std::move(registered.tasks.back());
      registered.tasks.pop_back();
    }
    last();
  }
}

void ExitManager::AtExit(Task task) {
  Registered& registered = GetRegistered();
  std::lock_guard guard(registered.lock);
  registered.tasks.push_back(std::move(task));
}

void EndProcess(int exit_code) {
  fflush(nullptr);
  _exit(exit_code);
}

}  // namespace platform
