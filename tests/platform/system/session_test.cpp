/*
 * Checks that shutdown, sleep and plain signals reach a `SessionObserver`, and that the process
 * can make logind wait meanwhile. A `BusService` plays logind and answers a hold request with the
 * write end of a pipe. That end is the lock: the test sees its release as a hangup on the read
 * end. The last test has no bus and relies on signals alone.
 */
#include "platform/system/session.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "tests/platform/system/bus_service.h"
#include "tests/support/becomes.h"

namespace platform {
namespace {

// Each event adds a word and a space, so one string shows what came and in which order.
struct Observer final : SessionObserver {
  void OnSaveRequested() override { seen += "save "; }
  void OnSessionEnding() override { seen += "end "; }
  void OnSessionSleeping() override { seen += "sleeping "; }
  void OnSessionResumed() override { seen += "resumed "; }
  void OnTimeChanged() override { seen += "time "; }
  std::string seen;
};

constexpr char kPath[] = "/org/freedesktop/login1", kManager[] = "org.freedesktop.login1.Manager";

TEST(SessionTest, LogindWaitsUntilEverythingIsSaved) {
  test::OwnBus own_bus;
  int ends[2] = {};
  ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
  std::string asked;
  test::BusService logind("org.freedesktop.login1", [&](sd_bus_message* call) {
    const char *what, *who, *why, *mode;
    if (sd_bus_message_read(call, "ssss", &what, &who, &why, &mode) < 0) return -1;
    asked = std::string(what) + "," + why + "," + mode;
    const int result = sd_bus_reply_method_return(call, "h", ends[1]);
    // The reply carries a duplicate of the descriptor. If this copy stayed open, the pipe would
    // not hang up when the holder lets go.
    close(ends[1]);
    return result;
  });

  ExitManager exit_manager;
  PlainLoop loop;
  Observer observer;
  SessionObservers().Add(&observer);
  ASSERT_TRUE(HoldSessionEnd("Mails are being saved"));
  EXPECT_EQ(asked, "shutdown,Mails are being saved,delay");
  // No events are asked for, since `poll` reports POLLHUP anyway.
  pollfd held = {ends[0], 0, 0};
  EXPECT_EQ(poll(&held, 1, 50), 0);  // the other end is open

  // The watcher may still be on its way to the bus.
  EXPECT_TRUE(test::RunUntil([&] {
    // A signal sent before anyone subscribes is lost, so it is repeated until heard. `false` means
    // that the sleep is over.
    logind.SendSignal(kPath, kManager, "PrepareForSleep", false);
    return observer.seen.starts_with("resumed ");
  }));
  EXPECT_EQ(observer.seen.find("save"), std::string::npos);
  logind.SendSignal(kPath, kManager, "PrepareForShutdown", true);
  // Any number of `resumed` may come before, but the shutdown is sent once and must give `save`
  // and then `end`.
  EXPECT_TRUE(test::RunUntil([&] { return observer.seen.ends_with("resumed save end "); })) << observer.seen;

  ReleaseSessionEnd();
  EXPECT_EQ(poll(&held, 1, 5000), 1);
  EXPECT_TRUE(held.revents & POLLHUP);
  close(ends[0]);
  SessionObservers().Remove(&observer);
}

TEST(SessionTest, LogindWaitsBeforeItSleeps) {
  test::OwnBus own_bus;
  int ends[2] = {};
  ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
  std::string asked;
  test::BusService logind("org.freedesktop.login1", [&](sd_bus_message* call) {
    const char* what;
    if (sd_bus_message_read(call, "s", &what) < 0) return -1;
    asked = what;
    const int result = sd_bus_reply_method_return(call, "h", ends[1]);
    close(ends[1]);
    return result;
  });

  ExitManager exit_manager;
  PlainLoop loop;
  Observer observer;
  SessionObservers().Add(&observer);
  ASSERT_TRUE(HoldSleep("The client locks itself"));
  EXPECT_EQ(asked, "sleep");
  pollfd held = {ends[0], 0, 0};
  EXPECT_EQ(poll(&held, 1, 50), 0);
  EXPECT_TRUE(test::RunUntil([&] {
    logind.SendSignal(kPath, kManager, "PrepareForSleep", true);
    // The signal may be sent several times before the loop sees the first event, so only the
    // beginning is compared.
    return observer.seen.starts_with("sleeping ");
  }));
  ReleaseSleep();
  EXPECT_EQ(poll(&held, 1, 5000), 1);
  close(ends[0]);
  SessionObservers().Remove(&observer);
}

TEST(SessionTest, SignalsEndItWithoutABus) {
  setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
  ExitManager exit_manager;
  PlainLoop loop;
  Observer observer;
  SessionObservers().Add(&observer);
  EXPECT_FALSE(HoldSessionEnd("reason"));
  std::string expected;
  // `expected` grows with each signal: after the second it is `save end save end `. The process
  // lives on, so the events must come again each time.
  for (int number : {SIGTERM, SIGINT, SIGHUP}) {
    kill(getpid(), number);
    expected += "save end ";
    EXPECT_TRUE(test::Becomes([&] { return observer.seen; }, expected));
  }
  SessionObservers().Remove(&observer);
}

}  // namespace
}  // namespace platform
