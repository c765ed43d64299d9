/*
 * Fires account, import and date events at the notification lists and checks which delegate
 * callbacks run, how often and in what order. A delegate takes part from its construction to its
 * destruction; callbacks that are deferred or timed need the fixture's loop to run, which happens
 * inside Becomes() and RunUntil().
 */
#include "model/notify/notification_center.h"

#include <gtest/gtest.h>

#include "model/notify/delegates.h"
#include "platform/base/run_loop.h"
#include "platform/base/time.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace notify {
namespace {

class NotificationCenterTest : public testing::Test {
 protected:
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
};

TEST_F(NotificationCenterTest, EachAccountEventReachesItsCallback) {
  std::vector<std::pair<int, int64_t>> calls;
  auto delegate = std::make_unique<AccountNotificationDelegate>();
  delegate->OnAccountAdded = [&](const entity::AccountMeta& account) { calls.emplace_back(1, account.id); };
  delegate->OnAccountRemoved = [&](const entity::AccountMeta& account) {
    calls.emplace_back(2, account.id);
    // Destroys the delegate inside its own callback. The list must survive that, and the kAdded
    // that follows reaches nobody.
    delegate.reset();  // a window closes with its account
  };
  entity::AccountMeta account;
  account.id = 7;
  auto* list = AccountNotification::GetList();
  // -1 and 7 lead to no callback, and kVerified has none set here, so all three must pass without
  // effect.
  for (const int kind : std::initializer_list<int>{AccountNotification::kAdded, -1, 7, AccountNotification::kVerified,
                                                   AccountNotification::kRemoved, AccountNotification::kAdded}) {
    list->Invoke(kind, account);
  }
  EXPECT_EQ(calls, (std::vector<std::pair<int, int64_t>>{{1, 7}, {2, 7}}));
}

TEST_F(NotificationCenterTest, TheEndOfAnImportIsMarkedAfterItsObservers) {
  std::string order;
  MigrateNotificationDelegate delegate;
  delegate.OnMigrateProgress = [&](int state, const std::string&, double) { order += std::to_string(state); };
  MigrateNotification::GetList()->clear_running = [&] { order += "c"; };
  MigrateNotification::GetList()->InvokeMigrateProgress(6, "", 1);
  // State 5 ends the import and 6 does not. The observers run at once, hence "65"; the "c" follows
  // only when the loop runs.
  MigrateNotification::GetList()->InvokeMigrateProgress(5, "", 1);
  EXPECT_EQ(order, "65");
  EXPECT_TRUE(test::Becomes([&] { return order; }, "65c"));
}

TEST_F(NotificationCenterTest, ANewDayIsToldOnce) {
  int days = 0;
  TimeChangedNotificationDelegate delegate;
  delegate.OnDateChanged = [&] { ++days; };
  const int64_t midnight = platform::FromLocal({.year = 2026, .month = 3, .day = 29});
  // The checker starts 20 ms before midnight, so its wait is short; the clock then jumps past
  // midnight before the loop has run.
  platform::SetClockForTests(midnight - 20);
  TimeChangedNotification::GetList()->StartDateChangedChecker();
  platform::SetClockForTests(midnight + 1500);
  EXPECT_TRUE(test::Becomes([&] { return days; }, 1));
  EXPECT_FALSE(test::RunUntil([&] { return days > 1; }, 50));
  // The clock is set for the whole process and would otherwise outlast this test.
  platform::SetClockForTests({});
}

}  // namespace
}  // namespace notify
