#include "platform/base/weak.h"

#include <unistd.h>

#include <map>
#include <mutex>

namespace platform::internal {
namespace {

struct RunningThreads {
  std::mutex lock;
  int last_number = 0;
  std::map<int, std::string> names;
};

RunningThreads& GetRunning() {
  static auto* const running = new RunningThreads;  // a thread may end after everything else
  return *running;
}

// As long as its thread runs: whoever has joined that finds it gone.
struct Presence {
  Presence() {
    RunningThreads& running = GetRunning();
    std::lock_guard guard(running.lock);
    number = ++running.last_number;
    running.names[number] = gettid() == getpid() ? "the main thread" : GetThreadName();
  }
  ~Presence() {
    RunningThreads& running = GetRunning();
    std::lock_guard guard(running.lock);
    running.names.erase(number);
  }
  int number;
};

std::string GetNameOf(int number) {
  RunningThreads& running = GetRunning();
  std::lock_guard guard(running.lock);
  const auto found = running.names.find(number);
  return found == running.names.end() ? "" : found->second;
}

}  // namespace

int GetThreadNumber() {
  thread_local int own = 0;  // what the thread destroys at its very end still asks for it
  if (!own) {
    thread_local const Presence presence;
    own = presence.number;
  }
  return own;
}

void CheckHome(int home, std::source_location from) {
  const int here = GetThreadNumber();
  if (!home || home == here) return;
  const std::string name = GetNameOf(home);
  if (!name.empty()) EndBroken("belongs to " + name + ", called on " + GetNameOf(here), from);
}

}  // namespace platform::internal
