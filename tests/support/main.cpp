#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/time.h"

// In place of the system's, for everything in a test program, the database engine included: tests end processes, never
// the power, so what the kernel has is safe. Each commit would wait for the disk behind those of all other tests.
extern "C" {
__attribute__((visibility("default"), weak)) int fsync(int descriptor) {
  return fcntl(descriptor, F_GETFD) < 0 ? -1 : 0;
}
__attribute__((visibility("default"), weak)) int fdatasync(int descriptor) {
  return fcntl(descriptor, F_GETFD) < 0 ? -1 : 0;
}
__attribute__((visibility("default"), weak)) int syncfs(int descriptor) {
  return fcntl(descriptor, F_GETFD) < 0 ? -1 : 0;
}
}

// Of the address sanitizer; other builds lack it.
extern "C" __attribute__((weak)) void __lsan_do_leak_check();

namespace {

// Tests that share a process have no longer for it than others.
class TimeLimit : public testing::EmptyTestEventListener {
 public:
  explicit TimeLimit(unsigned seconds) : seconds_(seconds) {}
  void OnTestStart(const testing::TestInfo&) override { alarm(seconds_); }  // which ends the process
  void OnTestEnd(const testing::TestInfo&) override { alarm(0); }

 private:
  const unsigned seconds_;
};

// What an earlier test of the process has set is no matter of the next one.
class OwnCommandLineAndClock : public testing::EmptyTestEventListener {
 public:
  OwnCommandLineAndClock(int argc, const char* const* argv) : argc_(argc), argv_(argv) {}
  void OnTestStart(const testing::TestInfo&) override {
    // Not each time: it sets the locale, too, which the threads of a browser may just read.
    if (platform::CommandLine::ForProcess().words() != words_) platform::CommandLine::Start(argc_, argv_);
    platform::SetClockForTests(std::nullopt);
  }

 private:
  const int argc_;
  const char* const* const argv_;
  const std::vector<std::string> words_ = platform::CommandLine::ForProcess().words();
};

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  platform::CommandLine::Start(argc, argv);
  testing::UnitTest::GetInstance()->listeners().Append(new OwnCommandLineAndClock(argc, argv));
  if (const char* const seconds = getenv("TEST_SECONDS")) {
    testing::UnitTest::GetInstance()->listeners().Append(new TimeLimit(std::atoi(seconds)));
  }
  const int result = RUN_ALL_TESTS();
  // Now, not at the end of the process: a thread of Qt that is waited for still has its last steps to do, and once Qt's
  // globals are gone, it no longer frees what it has.
  if (__lsan_do_leak_check) __lsan_do_leak_check();
  return result;
}
