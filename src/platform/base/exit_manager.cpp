#include "platform/base/exit_manager.h"

#include <unistd.h>

#include <cstdio>
#include <vector>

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

ExitManager::~ExitManager() {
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
