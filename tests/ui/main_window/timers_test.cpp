/*
 * Checks two timing helpers without opening a window: knocks that count only in quick pairs, and a
 * periodic check that remembers time spent stopped. Long spans are faked by setting the clock,
 * short ones really pass on the loop.
 */
#include <gtest/gtest.h>

#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"
#include "ui/main_window/active_check.h"
#include "ui/main_window/mouse_wheel_helper.h"

namespace ui {
namespace {

class MainWindowTimersTest : public testing::Test {
 protected:
  // Takes the faked clock away even after a failed test, so that later tests do not inherit it.
  ~MainWindowTimersTest() override { platform::SetClockForTests({}); }

  // Timers that are due earlier have run by then.
  static void Pass(int64_t ms) {
    platform::Timer timer;
    timer.Start(ms, [] {});
    EXPECT_TRUE(test::RunUntil([&] { return !timer.IsRunning(); }));
  }

  // Outlives the timers inside each test body.
  platform::PlainLoop loop_;
  int runs_ = 0;
};

TEST_F(MainWindowTimersTest, TwoQuickKnocksCount) {
  MouseWheelHelper wheel;
  wheel.SetCallback([this] { ++runs_; });
  // Knocks one and two make a pair and run the callback; the third begins a new pair.
  for (int i = 0; i < 3; ++i) wheel.Knock();
  EXPECT_EQ(runs_, 1);
  Pass(80);  // the third is forgotten
  wheel.Knock();
  EXPECT_EQ(runs_, 1);
}

TEST_F(MainWindowTimersTest, ThePauseCountsTowardsTheNextCheck) {
  constexpr int64_t kBegin = 1'800'000'000'000, kPeriod = 180'000;
  platform::SetClockForTests(kBegin);
  ActiveCheck check;
  check.SetCallback([this] { ++runs_; });

  // 20 ms short of a full period, so Pass(40) is enough for the check to fall due.
  platform::SetClockForTests(kBegin + kPeriod - 20);
  check.Start();
  check.Stop();
  Pass(40);
  EXPECT_EQ(runs_, 0);
  check.Start();
  check.Start();
  Pass(40);
  EXPECT_EQ(runs_, 1);

  // Four missed periods give one run, not four, and it comes within Start itself.
  for (const int64_t now : {kBegin + 4 * kPeriod, kBegin - 20 * kPeriod}) {  // a long pause; a clock that was set back
    platform::SetClockForTests(now);
    const int before = runs_;
    check.Start();
    check.Start();
    EXPECT_EQ(runs_, before + 1);
  }
}

TEST_F(MainWindowTimersTest, TheCheckRepeats) {
  ActiveCheck check(5);
  check.SetCallback([this] { ++runs_; });
  check.Start();
  EXPECT_TRUE(test::Becomes([this] { return runs_; }, testing::Ge(3)));
}

}  // namespace
}  // namespace ui
