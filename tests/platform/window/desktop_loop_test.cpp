/*
 * Checks the loop that runs a desktop thread's tasks: their order, delays, answers from other
 * threads, nested loops and the end. Tasks note what they did in locals of the test, which then
 * compares them after Run has returned. The last test makes a loop without the fixture, because it
 * has to destroy it halfway.
 */
#include "platform/window/desktop_loop.h"

#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/becomes.h"

namespace test {
namespace {

using namespace platform;

class DesktopLoopTest : public WindowTest {};

TEST_F(DesktopLoopTest, RunsTasksInOrderAndDelayedOnesByDueTime) {
  const auto runner = TaskRunner::Current();
  ASSERT_TRUE(runner);
  RunLoop loop;
  std::vector<int> order;
  const int64_t start = TicksMs();
  // Posted first and due last, so posting order alone would give the wrong result.
  runner->PostDelayed(600, [&] {
    order.push_back(5);
    loop.Quit();
  });
  runner->PostDelayed(300, [&] { order.push_back(4); });  // long after all are posted
  for (int i = 0; i < 4; ++i) runner->Post([&, i] { order.push_back(i); });
  loop.Run();
  EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4, 5}));
  // One millisecond of room, since both times are rounded.
  EXPECT_GE(TicksMs() - start, 599);
}

TEST_F(DesktopLoopTest, AnswersOtherThreadsAtOnce) {
  Thread other("other", Thread::kQueue);
  ASSERT_TRUE(other.Start());
  RunLoop loop;
  int left = 2000;
  // One round trip per call: an empty task goes to the other thread and its reply calls this again
  // here. The 2000th call ends the loop.
  std::function<void()> hop = [&] {
    if (--left == 0) return loop.Quit();
    other.runner()->PostAndReply([] {}, [&] { hop(); });
  };
  const int64_t start = TicksMs();
  hop();
  loop.Run();
  EXPECT_EQ(left, 0);
  EXPECT_LT(TicksMs() - start, 2000);  // each waits for a wake-up, none for a timer
}

// The outer one was told to quit first, but can only end when the inner one has; and no task runs in between.
TEST_F(DesktopLoopTest, LoopsNest) {
  const auto runner = TaskRunner::Current();
  std::vector<std::string> order;
  RunLoop outer, inner;
  runner->Post([&] {
    // Runs inside inner, as that is the loop now turning. By the time inner ends, "left over" is
    // already in the queue, and still it has to wait until both loops have returned.
    runner->Post([&] {
      outer.Quit();
      runner->Post([&] {
        order.push_back("task");
        inner.Quit();
      });
      runner->Post([&] { order.push_back("left over"); });
    });
    inner.Run();
    order.push_back("inner");
  });
  outer.Run();
  order.push_back("outer");
  EXPECT_EQ(order, (std::vector<std::string>{"task", "inner", "outer"}));
  // The rest runs with the next loop.
  EXPECT_TRUE(Becomes([&] { return order.size(); }, 4));
}

TEST_F(DesktopLoopTest, QuitAllEndsEveryLoopAndLaterOnes) {
  const auto runner = TaskRunner::Current();
  bool late = false;
  RunLoop outer;
  runner->Post([&] {
    runner->Post([&] {
      RunLoop::QuitAll(3);
      runner->Post([&] { late = true; });
    });
    // QuitAll comes while the first of these runs. The second starts afterwards and must return at
    // once, or the test would hang.
    RunLoop().Run();
    RunLoop().Run();
  });
  outer.Run();
  RunLoop().Run();
  EXPECT_EQ(RunLoop::exit_code(), 3);
  EXPECT_FALSE(late);
}

TEST(DesktopLoopEndTest, RefusesTasksAndDestroysWhatWaits) {
  ExitManager exit_manager;
  auto loop = std::make_unique<DesktopLoop>();
  const auto runner = TaskRunner::Current();
  const auto held = std::make_shared<int>();
  runner->Post([held] { ADD_FAILURE(); });
  loop.reset();
  // The waiting task held a copy. A count of 1 means that the task was destroyed with the loop,
  // and not run.
  EXPECT_EQ(held.use_count(), 1);
  // A runner may outlive its loop; it then says no instead of keeping the task.
  EXPECT_FALSE(runner->Post([held] { ADD_FAILURE(); }));
}

}  // namespace
}  // namespace test
