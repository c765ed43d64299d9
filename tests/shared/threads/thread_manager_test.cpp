/*
 * Checks that tasks reach the thread they were posted to, that replies return to the thread that
 * asked, and what starting and stopping do to waiting tasks.
 */
#include "shared/thread_manager.h"

#include <gtest/gtest.h>

#include "platform/base/run_loop.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

class ThreadManagerTest : public testing::Test {
 protected:
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  ThreadManager* const manager_ = ThreadManager::GetInstance();
};

TEST_F(ThreadManagerTest, TasksRunOnTheThreadOfTheirIndex) {
  EXPECT_FALSE(PostTaskToDb([] { ADD_FAILURE(); }));  // not started yet
  ASSERT_TRUE(manager_->Start());
  std::vector<int> seen;
  for (int i = 0; i < kThreadCount; ++i) {
    if (i == QX_MAIN) continue;
    // The index is read on the worker, but the callback runs on the main thread, so the vector
    // needs no lock.
    EXPECT_TRUE(PostTaskForResult(i, GetCurrentThreadIndex, [&](int index) {
      EXPECT_TRUE(IsOnThread(QX_MAIN));
      seen.push_back(index);
    }));
  }
  ASSERT_TRUE(test::Becomes([&] { return seen.size(); }, 6));
  // The workers answer in no fixed order.
  std::sort(seen.begin(), seen.end());
  EXPECT_EQ(seen, (std::vector<int>{1, 2, 3, 4, 5, 6}));
  for (int index : {-1, 7}) {
    EXPECT_FALSE(IsOnThread(index));
    EXPECT_EQ(GetTaskRunner(index), nullptr);
  }
}

TEST_F(ThreadManagerTest, AReplyBetweenWorkersAndAStop) {
  ASSERT_TRUE(manager_->Start());
  std::atomic<int> replied_on = -1;
  // The question is asked on one worker and answered by another, so the reply has to find its way
  // back without the main thread.
  PostTaskToDb([&] {
    PostTaskAndReply(
        QX_FILE, [] { EXPECT_TRUE(IsOnThread(QX_FILE)); }, [&] { replied_on = GetCurrentThreadIndex(); });
  });
  ASSERT_TRUE(test::RunUntil([&] { return replied_on != -1; }));
  EXPECT_EQ(replied_on, QX_DB);

  std::atomic<int> finished = 0;
  // The indexes run through the six workers, 1 to 6. Stop must let them finish what is queued, or
  // the count stays below 1000.
  for (int i = 0; i < 1000; ++i) PostTask(1 + i % 6, [&] { ++finished; });
  manager_->Stop();
  EXPECT_EQ(finished, 1000);
  EXPECT_FALSE(PostTaskToCloud([] { ADD_FAILURE(); }));
  EXPECT_EQ(GetCurrentThreadIndex(), QX_MAIN);
  bool ran = false;
  // The main thread is not stopped with the workers and still takes tasks.
  EXPECT_TRUE(PostTaskToMain([&] { ran = true; }));
  EXPECT_TRUE(test::RunUntil([&] { return ran; }));
  EXPECT_TRUE(manager_->Start());  // threads anew
}

}  // namespace
}  // namespace shared
