/*
 * Checks the probe that tells whether the network is down, how international host names are
 * displayed, and whether a host belongs to a domain. The probe gets a replaced look-up function
 * that runs off the test thread, while its answer arrives through the loop of the test.
 */
#include "shared/net_util.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/base/worker_pool.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

class NetProbeTest : public testing::Test {
 protected:
  // Old answers are dropped first, so that the wait ends with the answer to this question.
  void Ask() {
    answers_.clear();
    IsNetDisconnection([this](bool down) { answers_.push_back(down); });
    EXPECT_TRUE(test::RunUntil([this] { return !answers_.empty(); }));
  }

  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
  std::vector<bool> answers_;
};

TEST_F(NetProbeTest, DownOnlyWhenBothNamesFail) {
  for (const int failures : {0, 1, 2}) {
    std::atomic<int> asked = 0;
    // With one failure the first look-up fails and the second succeeds, which is enough to count
    // as connected.
    SetNetProbeForTests({.look_up = [&](const std::string&) { return ++asked > failures; }});
    Ask();
    EXPECT_EQ(answers_, std::vector{failures == 2});
  }
}

TEST_F(NetProbeTest, ALookUpThatHangsIsAnsweredOnce) {
  std::counting_semaphore<2> may_fail(0);
  // Both look-ups block on the empty semaphore, so only the patience of 10 ms can bring the first
  // answer.
  SetNetProbeForTests({.look_up = [&](const std::string&) { return may_fail.acquire(), false; }, .patience_ms = 10});
  Ask();
  may_fail.release(2);
  // Once the workers have stopped, the late failures have been delivered. The task posted next
  // queues behind them, so a second answer would be seen by the time it runs.
  ASSERT_TRUE(platform::WorkerPool::Stop(10000));
  bool after_its_reply = false;
  platform::TaskRunner::Current()->Post([&] { after_its_reply = true; });
  ASSERT_TRUE(test::RunUntil([&] { return after_its_reply; }));
  EXPECT_EQ(answers_, std::vector{false});
}

TEST(NetUtilTest, HostsAreShownInUnicodeUnlessTheyDeceive) {
  const std::pair<const char*, const char*> cases[] = {
      {"mail.xn--bcher-kva.example.", "mail.bücher.example."},
      {"xn--fsqu00a.xn--fiqs8s", "例子.中国"},
      {"xn--pple-43d.example", "xn--pple-43d.example"},  // a Cyrillic letter among Latin ones
      {"xn--e1argc3h.example", "xn--e1argc3h.example"},  // all Cyrillic, but it reads "scope"
      {"xn--.xn--!.example", "xn--.xn--!.example"},
      {"", ""}};
  for (const auto& [host, shown] : cases) EXPECT_EQ(IdnToUnicode(host), shown);
}

TEST(NetUtilTest, ANameThatEndsAlikeIsAnotherDomain) {
  for (const char* host : {"corp.example", "Mail.CORP.example"}) EXPECT_TRUE(IsHostOf(host, "corp.example")) << host;
  // The match must begin at a dot or at the start of the host, so a shared ending of letters is
  // not enough.
  for (const char* host : {"evilcorp.example", "example", "corp.example.evil.test", ""}) {
    EXPECT_FALSE(IsHostOf(host, "corp.example")) << host;
  }
  EXPECT_FALSE(IsHostOf("corp.example", ""));
}

}  // namespace
}  // namespace shared
