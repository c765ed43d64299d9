/*
 * Tests when reminders ring, with a clock that the tests set themselves. AddEvent stores events
 * with an alarm, GenerateAlerts works out the alerts ahead, and Ring starts the flow and waits for
 * the delegate to report what is due. Results are hours counted from kNow, so 72 means the event
 * that begins three days later.
 */
#include "engine/calendar/reminder_flow.h"

#include "engine/frame/flow_manager.h"
#include "model/notify/delegates.h"
#include "platform/base/time.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr int64_t kHour = 3600, kDay = 24 * kHour;
// Event times are in seconds, while the clock is set in milliseconds, which SetNow converts.
constexpr int64_t kNow = 1'900'000'000;

class ReminderFlowTest : public testing::Test {
 protected:
  ReminderFlowTest() {
    SetNow(kNow);
    delegate_.emplace();
    delegate_->OnAlertsDue = [this](const std::vector<ical::Alert>& alerts) {
      rung_.clear();
      for (const ical::Alert& alert : alerts) rung_.push_back((alert.Begin - kNow) / kHour);
      ++count_;
    };
  }
  // The clock is shared by the whole process, so it has to be given back before other tests run.
  ~ReminderFlowTest() override { platform::SetClockForTests(std::nullopt); }
  static void SetNow(int64_t seconds) { platform::SetClockForTests(seconds * 1000); }

  // Rings an hour before it starts, and takes one.
  void AddEvent(int64_t start, const std::string& rule = "") {
    ASSERT_TRUE(client_.OnDb([&] {
      storage::CalendarProvider* const provider = storage::GetCalendarProvider();
      // The first event makes the calendar; later ones of the same test go into it too.
      if (calendar_ == 0) {
        ical::CalendarMeta calendar{.Privileges = storage::kLocalCalendar};
        if (!provider->AddCalendar(&calendar)) return false;
        calendar_ = calendar.Id;
      }
      ical::Event event{
          .CalendarId = calendar_, .DTStart = start, .DTEnd = start + kHour, .TimeZone = "UTC", .RRule = rule};
      event.AddAlarm(-kHour);
      return provider->SaveEvent(&event, false);
    }));
  }
  // The hours from kNow at which the events begin that ring now.
  std::vector<int64_t> Ring() {
    const int before = count_;
    flow()->Start();
    // The delegate must also be called with an empty list, as some tests expect nothing to ring;
    // the counter shows that a new report has come.
    EXPECT_TRUE(test::Becomes([&] { return count_; }, testing::Gt(before)));
    return rung_;
  }
  static ReminderFlow* flow() { return FlowManager::GetInstance()->Get<ReminderFlow>(); }
  int64_t GeneratedUntil() {
    return client_.OnDb([] { return storage::GetAppConfigProvider()->GetGenerateAlertsDate(); });
  }

  const test::TemporaryFolder profile_;
  test::Client client_{profile_.path()};
  std::optional<notify::CalendarNotificationDelegate> delegate_;
  int64_t calendar_ = 0;
  std::vector<int64_t> rung_;
  int count_ = 0;
};

TEST_F(ReminderFlowTest, RingsWhenItIsTimeAndForWhatIsNotOver) {
  AddEvent(kNow + 2 * kHour);
  AddEvent(kNow + 5 * kHour);
  AddEvent(kNow + 3 * kDay);
  flow()->GenerateAlerts(false);
  // The first event begins at hour 2 and rings at hour 1, so nothing is due yet.
  EXPECT_EQ(Ring(), std::vector<int64_t>{});
  SetNow(kNow + kHour);
  EXPECT_EQ(Ring(), std::vector<int64_t>{2});
  SetNow(kNow + 4 * kHour);
  EXPECT_EQ(Ring(), (std::vector<int64_t>{2, 5}));  // the user may come back from a long lunch

  // The computer slept over the last event, but for its end.
  SetNow(kNow + 3 * kDay + kHour / 2);
  // These are the first two alerts, which would otherwise ring again along with the third.
  client_.OnDb([] { return storage::GetCalendarProvider()->DeleteAlerts({1, 2}); });  // closed
  flow()->GenerateAlerts(true);
  // The event began at hour 72 and lasts until 73; the clock stands at 72.5.
  EXPECT_EQ(Ring(), std::vector<int64_t>{72});
}

TEST_F(ReminderFlowTest, WhatIsOverStaysSilentAfterSleep) {
  AddEvent(kNow + 2 * kHour, "FREQ=DAILY");
  flow()->GenerateAlerts(false);
  Ring();
  EXPECT_EQ(GeneratedUntil(), kNow + 20 * kDay);
  SetNow(kNow + 25 * kDay + kHour);  // and nobody has worked out the last days yet
  flow()->GenerateAlerts(false);
  // It is hour 601. The event of hour 602 rings just now, while that of the day before was over at
  // hour 579.
  EXPECT_EQ(Ring(), std::vector<int64_t>{25 * 24 + 2});
  // The new limit is 20 days from the present time, 25 days and an hour, and the last call does
  // not move it further.
  EXPECT_EQ(GeneratedUntil(), kNow + 45 * kDay + kHour);
  flow()->GenerateAlerts(false);
  Ring();
  EXPECT_EQ(GeneratedUntil(), kNow + 45 * kDay + kHour);  // enough
}

}  // namespace
}  // namespace qx
