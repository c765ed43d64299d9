/*
 * Checks that a number whose work ended the program is a suspect in the next run, and no other
 * number is. Every run is a forked child that opens the mark file, works and then exits or dies by
 * a signal. Only that file connects the runs, so their order within a test matters.
 */
#include "platform/system/crash_mark.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include "platform/files/path.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

// One run of the program. Gives the signal that ended it, 0 for none.
int RunOnce(const std::string& path, const std::function<void()>& work) {
  const pid_t child = fork();
  if (child == 0) {
    for (const int number : {SIGSEGV, SIGABRT}) signal(number, SIG_DFL);  // a sanitizer would tell all about it
    if (!CrashMark::Open(path)) _exit(1);
    work();
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 0);
  return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}

// Reads a batch, of which 50 ends the program, after some time.
std::function<void()> ReadBatch(int signal, int seconds = 0) {
  return [signal, seconds] {
    // Holds a mark as well while another thread ends the program. 7 must not become a suspect for
    // that.
    std::thread neighbour([] {
      const CrashMark mark(7);
      while (true) pause();
    });
    for (uint64_t number = 10; number < 100; ++number) {
      if (CrashMark::IsSuspect(number)) continue;
      const CrashMark mark(number);
      if (number != 50) continue;
      std::this_thread::sleep_for(std::chrono::seconds(seconds));
      raise(signal);
    }
    // The neighbour never ends. Returning would destroy its running std::thread, and that aborts
    // the program.
    _exit(0);
  };
}

TEST(CrashMarkTest, TheOneThatEndsTheProgramIsFoundAndNoOther) {
  for (const int signal : {SIGABRT, SIGSEGV}) {
    const test::TemporaryFolder folder;
    const std::string path = JoinPath(folder.path(), "reading");
    EXPECT_EQ(RunOnce(path, ReadBatch(signal)), signal);
    EXPECT_EQ(RunOnce(path, ReadBatch(signal)), 0) << "it is left out";
    EXPECT_EQ(RunOnce(path,
                      [] {
                        for (uint64_t number = 1; number < 200; ++number) {
                          if (CrashMark::IsSuspect(number) != (number == 50)) abort();
                        }
                        // A mark that ends normally takes the suspicion away, as the next run
                        // checks.
                        const CrashMark mark(50);  // the user wants it, and it goes well
                      }),
              0);
    EXPECT_EQ(RunOnce(path,
                      [] {
                        if (CrashMark::IsSuspect(50)) abort();
                      }),
              0);
  }
}

int Recurse(int depth) {
  volatile char place[1000];
  place[0] = static_cast<char>(depth);
  // The addition after the call and the volatile array keep each frame on the stack, so it really
  // fills up.
  return depth < 0 ? 0 : Recurse(depth + 1) + place[0];
}

TEST(CrashMarkTest, AFullStackIsNoChance) {
  const test::TemporaryFolder folder;
  const std::string path = JoinPath(folder.path(), "reading");
  EXPECT_EQ(RunOnce(path,
                    [] {
                      std::thread([] {
                        // On a second thread, whose full stack has no room left for a signal
                        // handler.
                        const CrashMark mark(50);
                        _exit(Recurse(0));
                      }).join();
                    }),
            SIGSEGV);
  EXPECT_EQ(RunOnce(path,
                    [] {
                      if (!CrashMark::IsSuspect(50)) abort();
                    }),
            0);
}

TEST(CrashMarkTest, WhatWasKilledByChanceIsTriedAgain) {
  const test::TemporaryFolder folder;
  const std::string path = JoinPath(folder.path(), "reading");
  // SIGKILL cannot be caught, so whatever is known afterwards was written before it.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(RunOnce(path, ReadBatch(SIGKILL)), SIGKILL) << "it had only begun";
  EXPECT_EQ(RunOnce(path, ReadBatch(SIGKILL, 3)), SIGKILL);
  EXPECT_EQ(RunOnce(path, ReadBatch(SIGKILL, 3)), SIGKILL) << "an accident so far";
  // After two runs that each spent three seconds on 50, the third leaves it out and gets through.
  EXPECT_EQ(RunOnce(path, ReadBatch(SIGKILL, 3)), 0) << "twice by the same mail";
}

}  // namespace
}  // namespace platform
