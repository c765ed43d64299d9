#pragma once

#include <signal.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "tests/support/test_support.h"

namespace test {

inline int GetParent(int process) {
  int parent = 0;
  sscanf(test::ReadText("/proc/" + std::to_string(process) + "/stat").c_str(), "%*d %*s %*c %d", &parent);
  return parent;
}

// Those of this process. They are children of a helper that it has started.
inline int KillRenderers() {
  int killed = 0;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const int process = atoi(entry.path().filename().c_str());
    if (process > 0 && GetParent(GetParent(process)) == getpid()) killed += kill(process, SIGKILL) == 0;
  }
  return killed;
}

}  // namespace test
