/*
 * Tests threads, their loops, timers, weak callbacks and the worker pool. LoopTest runs its cases
 * once for each of two kinds of thread, which must behave alike; the other tests mostly use a
 * PlainLoop on the test's own thread. Tasks refer to locals of the test, so a test waits with a
 * semaphore, a loop, a join or a counter until they are done, and reads plain variables after
 * that.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <semaphore>
#include <vector>

#include "platform/base/check_stack.h"
#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "platform/base/worker_pool.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

class LoopTest : public testing::TestWithParam<Thread::Kind> {
 protected:
  // Runs `task` on the thread and waits for it.
  void OnThread(Task task) {
    // `task` and `done` are taken by reference, which holds because this waits until the task has
    // run. A refused task returns at the ASSERT instead of waiting forever. The thread must have
    // been started.
    std::binary_semaphore done(0);
    ASSERT_TRUE(thread_.runner()->Post([&] {
      task();
      done.release();
    }));
    done.acquire();
  }
  // The fixture outlives the locals of a test body, so the end of this thread comes too late to
  // protect what tasks refer to.
  Thread thread_{"loop", GetParam()};
};

TEST_P(LoopTest, RunsTasksInOrderAndDelayedOnesByDueTime) {
  ASSERT_TRUE(thread_.Start());
  std::vector<int> order;
  std::binary_semaphore last(0);
  const int64_t start = TicksMs();
  OnThread([&] {
    auto runner = TaskRunner::Current();
    // Posted first and due last: the due time decides, not the order of posting. It also releases
    // the test, as the last task to run.
    runner->PostDelayed(600, [&] {
      order.push_back(5);
      last.release();
    });
    runner->PostDelayed(300, [&] { order.push_back(4); });  // long after all are posted
    for (int i = 0; i < 4; ++i) runner->Post([&order, i] { order.push_back(i); });
  });
  last.acquire();
  EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4, 5}));
  EXPECT_GE(TicksMs() - start, 600);
}

// Fills the queue with 300 tasks of more than 1 ms each, at least 300 ms of work, and sets a timer
// for 20 ms. A loop that emptied its queue before looking at timers would count hundreds of
// overtaking tasks; one is allowed, since the timer may fall due just as a task is picked.
TEST_P(LoopTest, TimersKeepTimeDuringALongQueue) {
  ASSERT_TRUE(thread_.Start());
  bool has_run = false;
  int overtaking = 0;  // tasks that began when the timer was due already
  OnThread([&] {
    auto runner = TaskRunner::Current();
    const int64_t due = TicksMs() + 20;
    runner->PostDelayed(20, [&] { has_run = true; });
    for (int i = 0; i < 300; ++i) {
      runner->Post([&, due] {
        overtaking += !has_run && TicksMs() > due;
        // Spins until the clock is past the next tick, which takes between one and two
        // milliseconds.
        for (const int64_t until = TicksMs() + 1; TicksMs() <= until;) {
        }
      });
    }
  });
  OnThread([] {});  // after all of them
  EXPECT_TRUE(has_run);
  EXPECT_LE(overtaking, 1);
}

TEST_P(LoopTest, RunsWhatItAcceptedAndRefusesTheRest) {
  std::atomic<int> ran = 0;
  bool last_ran = false;
  // The second function runs on the thread at its very end, when its loop takes no more tasks.
  ASSERT_TRUE(thread_.Start({}, [&] {
    EXPECT_FALSE(TaskRunner::Current()->Post([] { ADD_FAILURE(); }));
    last_ran = true;
  }));
  auto runner = thread_.runner();
  // Accepted, but not due when the thread stops: delayed tasks are dropped, and Join doesn't wait
  // a minute.
  runner->PostDelayed(60000, [] { ADD_FAILURE(); });
  for (int i = 0; i < 100; ++i) {
    // The inner tasks are mostly posted after StopSoon. They still count as accepted, because they
    // come from tasks that were, so all 100 run.
    runner->Post([&, runner] { runner->Post([&] { ++ran; }); });
  }
  thread_.StopSoon();
  thread_.Join();
  EXPECT_EQ(ran, 100);
  EXPECT_TRUE(last_ran);
  EXPECT_EQ(thread_.runner(), nullptr);

  auto held = std::make_shared<int>();
  EXPECT_FALSE(runner->Post([held] { ADD_FAILURE(); }));
  // A refused task is destroyed at once and lets go of what it holds, so the count is back at 1.
  EXPECT_EQ(held.use_count(), 1);
  // A new start makes a new loop.
  ASSERT_TRUE(thread_.Start());
  OnThread([&] { ++ran; });
  EXPECT_EQ(ran, 101);
}

TEST_P(LoopTest, RepliesComeToTheThreadThatAsked) {
  PlainLoop plain;
  ASSERT_TRUE(thread_.Start());
  const auto here = std::this_thread::get_id();
  RunLoop loop;
  int answer = 0;
  // The result is a unique_ptr, so it has to be moved through both threads without a copy. The
  // reply runs inside loop.Run() here, which is why `answer` needs no lock.
  ASSERT_TRUE(thread_.runner()->PostForResult(
      [&] {
        EXPECT_NE(std::this_thread::get_id(), here);
        return std::make_unique<int>(42);
      },
      [&](std::unique_ptr<int> result) {
        EXPECT_EQ(std::this_thread::get_id(), here);
        answer = *result;
        loop.Quit();
      }));
  loop.Run();
  EXPECT_EQ(answer, 42);
}

// Sends 40 chains of tasks across four threads of both kinds. A chain counts from 100 down to 0,
// which makes 101 hops and 4040 in all; a lost task ends its chain and leaves the sum short.
TEST_P(LoopTest, StormBetweenThreads) {
  Thread others[] = {{"a", Thread::kQueue}, {"b", Thread::kIo}, {"c", Thread::kQueue}};
  ASSERT_TRUE(thread_.Start());
  std::vector<std::shared_ptr<TaskRunner>> runners = {thread_.runner()};
  for (Thread& other : others) {
    ASSERT_TRUE(other.Start());
    runners.push_back(other.runner());
  }
  std::atomic<int> hops = 0;
  std::function<void(int)> hop = [&](int left) {
    ++hops;
    if (left == 0) return;
    // Every third hop asks for a reply, every fifth is delayed.
    auto& next = runners[(hops + left) % runners.size()];
    if (left % 3 == 0) {
      next->PostAndReply([] {}, [&, left] { hop(left - 1); });
    } else {
      next->PostDelayed(left % 5 == 0 ? 1 : 0, [&, left] { hop(left - 1); });
    }
  };
  for (int i = 0; i < 40; ++i) runners[i % runners.size()]->Post([&] { hop(100); });
  // Waits on the counter for up to 30 seconds, as no single task is the last one.
  for (int64_t end = TicksMs() + 30000; hops < 40 * 101 && TicksMs() < end;) std::this_thread::yield();
  EXPECT_EQ(hops, 40 * 101);
}

INSTANTIATE_TEST_SUITE_P(Kinds, LoopTest, testing::Values(Thread::kQueue, Thread::kIo),
                         [](const auto& info) { return info.param == Thread::kIo ? "Io" : "Queue"; });

// Quits the outer loop while the inner one runs inside it. The inner one goes on, notes 1 and
// quits, which leaves the task for 3 in the queue; then 2 is noted and the outer loop returns
// without taking up the 3.
TEST(RunLoopTest, InnerLoopKeepsAQuitOuterOneUntilItEnds) {
  PlainLoop plain;
  auto runner = TaskRunner::Current();
  std::vector<int> order;
  RunLoop outer;
  runner->Post([&] {
    RunLoop inner;
    runner->Post([&] { outer.Quit(); });
    runner->Post([&] {
      order.push_back(1);  // the inner loop still runs
      inner.Quit();
    });
    runner->Post([&] { order.push_back(3); });
    inner.Run();
    order.push_back(2);
  });
  outer.Run();
  EXPECT_EQ(order, (std::vector<int>{1, 2}));  // a loop that was told to quit runs no further task

  RunLoop::QuitAll(7);
  // Begun after QuitAll, this loop has to return by itself; otherwise the test would hang here.
  RunLoop().Run();
  EXPECT_EQ(RunLoop::exit_code(), 7);
}

// Run may return while the other thread is still inside Quit, and the loop is destroyed right
// then. There is nothing to compare: a crash or a hang in one of the 2000 rounds is the failure.
TEST(RunLoopTest, QuitFromAnotherThreadWhileTheLoopGoesAway) {
  PlainLoop plain;
  Thread thread("quitter", Thread::kQueue);
  ASSERT_TRUE(thread.Start());
  for (int i = 0; i < 2000; ++i) {
    RunLoop loop;
    thread.runner()->Post([&loop] { loop.Quit(); });
    loop.Run();
  }
}

TEST(TimerTest, TaskMayDeleteItsTimerOrStartItAgain) {
  PlainLoop plain;
  auto timer = std::make_unique<Timer>();
  // Deletes the timer, and with it the owner of this very task, while the task runs.
  timer->Start(1, [&] { timer.reset(); });
  EXPECT_TRUE(timer->IsRunning());
  EXPECT_TRUE(test::RunUntil([&] { return !timer; }));

  Timer repeating;
  int runs = 0;
  repeating.StartRepeating(0, [&] {
    // The third run turns the repeating timer into a single shot, which adds 100: 3 + 100 = 103.
    // Another repetition would spoil the sum.
    if (++runs == 3) repeating.Start(1, [&] { runs += 100; });
  });
  EXPECT_TRUE(test::Becomes([&] { return runs; }, testing::Gt(3)));
  EXPECT_EQ(runs, 103);
  EXPECT_FALSE(repeating.IsRunning());
}

TEST(TimerTest, StartedAgainItCountsFromThen) {
  PlainLoop plain;
  Timer timer;
  int64_t fired = 0;
  // Must not fire: the Start below replaces it, and the 80 ms count from there.
  timer.Start(20, [] { ADD_FAILURE(); });
  const int64_t start = TicksMs();
  timer.Start(80, [&] { fired = TicksMs(); });
  EXPECT_TRUE(test::RunUntil([&] { return fired != 0; }));
  EXPECT_GE(fired - start, 80);

  timer.Start(60000, [] { ADD_FAILURE(); });
  // A shorter time after a longer one: the loop must not sleep on towards the old due time.
  timer.Start(5, [&] { fired = 1; });
  EXPECT_TRUE(test::Becomes([&] { return fired; }, 1));
}

TEST(WeakBinderTest, BoundCallbacksDieWithTheirObject) {
  auto binder = std::make_unique<WeakBinder>();
  EXPECT_FALSE(binder->in_use());
  std::function<int(int)> twice = binder->Bind([](int value) { return 2 * value; });
  EXPECT_TRUE(binder->in_use());
  EXPECT_EQ(twice(4), 8);
  // Cuts off what was bound so far, which from now on returns int(), 0. The binder itself stays
  // usable for new callbacks.
  binder->Invalidate();
  EXPECT_FALSE(binder->in_use());
  EXPECT_EQ(twice(4), 0);
  std::function<int(int)> later = binder->Bind([](int value) { return value; });
  EXPECT_EQ(later(4), 4);
  binder.reset();
  EXPECT_EQ(later(4), 0);
}

TEST(WeakBinderTest, BelongsToOneThreadWhileThatRuns) {
  if (!kChecked) GTEST_SKIP() << "the release build";
  ends_with_stack = false;
  // `binder` must stay before `callback`, whose initializer uses it.
  struct Object {
    std::unique_ptr<WeakBinder> binder = std::make_unique<WeakBinder>();
    std::function<void()> callback = binder->Bind([] {});
  };
  const auto run_elsewhere = [](Task task) {
    Thread other("other", Thread::kQueue);
    ASSERT_TRUE(other.Start(std::move(task)));
  };
  Object object;
  const std::pair<std::function<void()>, const char*> breaches[] = {
      {object.callback,
       "(loop_test.cpp|WeakBinderTest).*belongs to the main thread, called on other"},  // where it was bound
      {[&] { object.binder->Bind([] {}); }, "belongs to the main thread, called on other"},
      {[&] { object.binder.reset(); }, "~WeakBinder.*belongs to the main thread, called on other"},
  };
  // EXPECT_DEATH runs the breach in a child process, so `object` is still whole here for the next
  // one.
  for (const auto& [breach, message] : breaches) EXPECT_DEATH(run_elsewhere(breach), message);

  object.binder.reset();
  // With its binder gone the callback does nothing, so the thread no longer matters.
  run_elsewhere(object.callback);  // dead
  std::unique_ptr<Object> left;
  run_elsewhere([&] { left = std::make_unique<Object>(); });
  // The binder was made on a thread that is gone, so this one may call it and later destroy it.
  left->callback();  // its thread has ended
}

TEST(WorkerPoolTest, WorksSideBySideAndStops) {
  PlainLoop plain;
  // Each waits for the other: they cannot run one after the other.
  std::binary_semaphore first(0), second(0);
  std::atomic<int> done = 0;
  WorkerPool::Post([&] {
    first.release();
    second.acquire();
    ++done;
  });
  WorkerPool::Post([&] {
    second.release();
    first.acquire();
    ++done;
  });
  int answer = 0;
  EXPECT_TRUE(WorkerPool::PostForResult(
      [] {
        // Workers have no loop of their own; the reply goes to the thread that asked, in RunUntil.
        EXPECT_EQ(TaskRunner::Current(), nullptr);
        return 7;
      },
      [&](int result) { answer = result; }));
  EXPECT_TRUE(test::RunUntil([&] { return answer == 7 && done == 2; }));

  std::vector<std::atomic<int>> times(1000);
  const auto work = [&](size_t i) { ++times[i]; };
  WorkerPool::ForEach(times.size(), work);
  EXPECT_TRUE(WorkerPool::WaitUntilIdle(10000));
  std::binary_semaphore blocked(0);
  // Keeps one worker busy, so that both WaitUntilIdle and Stop run out of their 20 ms. Even a Stop
  // that gave up closes the pool for new tasks.
  WorkerPool::Post([&] { blocked.acquire(); });
  EXPECT_FALSE(WorkerPool::WaitUntilIdle(20));
  EXPECT_FALSE(WorkerPool::Stop(20));
  EXPECT_FALSE(WorkerPool::Post([] { ADD_FAILURE(); }));
  // The calling thread does all the work itself now, which brings every count from 1 to 2.
  WorkerPool::ForEach(times.size(), work);  // also without another thread
  EXPECT_TRUE(std::ranges::all_of(times, [](const auto& count) { return count == 2; }));
  // Has to come before the last Stop, which waits for this worker, and before `blocked` goes out
  // of scope.
  blocked.release();
  EXPECT_TRUE(WorkerPool::Stop(10000));
}

}  // namespace
}  // namespace platform
