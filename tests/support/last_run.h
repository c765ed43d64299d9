#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "platform/system/crash_mark.h"

namespace test {

// From here on this process is the one after a run that ended while it worked on `number`.
inline void BeginAfterCrash(const std::string& marks, uint64_t number) {
  const pid_t last_run = fork();
  if (last_run == 0) {
    platform::CrashMark::Open(marks);
    const platform::CrashMark mark(number);
    abort();
  }
  waitpid(last_run, nullptr, 0);
  ASSERT_TRUE(platform::CrashMark::Open(marks));
}

}  // namespace test
