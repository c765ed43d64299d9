#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/base/command_line.h"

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

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  testing::InitGoogleTest(&argc, argv);
  if (const char* const seconds = getenv("TEST_SECONDS")) {
    testing::UnitTest::GetInstance()->listeners().Append(new TimeLimit(std::atoi(seconds)));
  }
  return RUN_ALL_TESTS();
}
