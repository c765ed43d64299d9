#pragma once

#include <atomic>
#include <mutex>

#include "platform/base/task.h"

namespace platform {

// First object of the process, on the stack of its entry function.
class ExitManager {
 public:
  ExitManager();
  ~ExitManager();  // runs what was registered, the last first
  ExitManager(const ExitManager&) = delete;
  static void AtExit(Task task);
};

// One T for the process: made by the first caller while others wait, deleted by the exit manager. An instance asked for
// after its end is made anew.
//   T* T::GetInstance() { return platform::Lazy<T>::Get(); }
template <class T>
class Lazy {
 public:
  static T* Get() {
    if (T* made = instance_.load(std::memory_order_acquire)) return made;
    std::lock_guard guard(lock_);
    if (T* made = instance_.load(std::memory_order_acquire)) return made;
    T* made = new T;
    instance_.store(made, std::memory_order_release);
    ExitManager::AtExit([] { delete instance_.exchange(nullptr); });
    return made;
  }

 private:
  static inline std::atomic<T*> instance_ = nullptr;
  static inline std::mutex lock_;
};

[[noreturn]] void EndProcess(int exit_code);  // log written, no static destructors

}  // namespace platform
