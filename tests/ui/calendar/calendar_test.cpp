#include <gmock/gmock.h>

#include "entity/ical_merge.h"
#include "model/cache/accounts.h"
#include "platform/sql/connection.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/application/data_file.h"
#include "ui/calendar/calendar_controller.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/calendar/calendar_look_window.h"
#include "ui/calendar/calendar_page.h"
#include "ui/calendar/event_changes.h"
#include "ui/calendar/reminder_window.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/event_draft.h"
#include "ui/fields/time_box.h"
#include "ui/framework/list_box.h"
#include "ui/framework/rich_edit.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

using shared::Json;
using namespace ui::CalendarUtil;

int64_t At(int month, int day, int hour = 0, int minute = 0) {
  return LocalTime(2026, month, day, hour, minute, 0);
}

class CalendarTest : public WindowTest {
 protected:
  CalendarTest() {
    setenv("TZ", "America/Santiago", 1);  // west of Greenwich, and some days begin at one
    tzset();
    EXPECT_TRUE(client_.OnDb([this] {
      ical::CalendarMeta calendar;
      calendar.DisplayName = "书店排班";
      calendar.AccountType = 2;
      calendar.Privileges = storage::kLocalCalendar;
      calendar.Color = 0xFF0B7069;
      const bool added = provider()->AddCalendar(&calendar);
      calendar_ = calendar.Id;
      return added;
    }));
    ReloadCalendars();
    EXPECT_TRUE(RunUntil([this] { return ui::CalendarCacheUtil::GetCalendar(calendar_) != nullptr; }));
  }

  static storage::CalendarProvider* provider() { return storage::GetCalendarProvider(); }
  int64_t AddEvent(const std::string& title, int64_t start, int64_t end, const std::string& rule = "") {
    ical::Event event;
    event.CalendarId = calendar_;
    event.Summary = title;
    event.DTStart = start;
    event.DTEnd = end;
    event.RRule = rule;
    EXPECT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
    return event.Id;
  }
  ical::Event GetEvent(int64_t id) {
    ical::Event event{.Id = id};
    client_.OnDb([&] { return provider()->GetEvent(&event); });
    return event;
  }
  // "<title> <day> <hour>:<minute>-<hour>:<minute>" of what the calendar shows in May.
  std::string Describe() {
    std::map<int64_t, std::string> lines;
    for (const auto& [event, instances] : client_.OnDb([] {
           return shared::GetEventInstances({At(5, 1), At(6, 1)});
         })) {
      for (const shared::EventInstance& one : instances) {
        const Time from = ToLocalExploded(one.start), to = ToLocalExploded(one.end);
        lines[one.start] += event->Summary + " " + std::to_string(from.day) + " " +
                            FormatHourMinuteShort(from.hour, from.minute) + "-" +
                            FormatHourMinuteShort(to.hour, to.minute) + "\n";
      }
    }
    std::string text;
    for (const auto& [start, line] : lines) text += line;
    return text;
  }
  // Opens the dialog for the occurrence of that day.
  ui::CalendarEditWindow* Edit(int64_t event, int64_t start, int64_t end) {
    ui::GetOrCreateMainWindow()->ShowWindow();
    ui::ShowEventEditWindowEx(event, start, end);
    EXPECT_TRUE(RunUntil([] { return FindOpen<ui::CalendarEditWindow>() != nullptr; }));
    act::Settle();
    return FindOpen<ui::CalendarEditWindow>();
  }
  static bool IsClosed() {
    return RunUntil([] { return !FindOpen<ui::CalendarEditWindow>(); });
  }

  int64_t calendar_ = 0;
};

TEST_F(CalendarTest, EveryUsualReminderIsKnownByItsText) {
  const std::tuple<int, int64_t, int, const char*> cases[] = {
      {0, 0, kOnTime, "日程开始"},           {0, -600, k10Minutes, "10分钟前"},
      {0, -1800, k30Minutes, "30分钟前"},    {0, -3600, k1Hour, "1小时前"},
      {0, -86'400, k1Day, "1天前"},          {0, -604'800, k1Week, "1周前"},
      {0, -90, kOwnDesign, "1分钟前"},       {1, 600, kOwnDesign, "日程结束10分钟后"},
      {0, -5400, kOwnDesign, "90分钟前"},    {1, -93'600, kOwnDesign, "日程结束26小时前"},
      {0, -6 * 86'400, kOwnDesign, "6天前"}, {2, At(5, 14, 9, 5), kOwnDesign, "2026年5月14日 9:05"},
  };
  for (const auto& [kind, value, expected, text] : cases) {
    ReminderPreset preset;
    EXPECT_EQ(ReminderToText({.Timestamp = value, .TriggerType = kind}, &preset), text);
    EXPECT_EQ(preset, expected) << text;
  }
}

TEST_F(CalendarTest, RulesHaveShortTexts) {
  const std::tuple<const char*, bool, int, const char*> cases[] = {
      {"FREQ=DAILY;UNTIL=20260601T000000Z;WKST=MO", true, kDaily, "每天"},
      {"FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR", true, kWorkdays, "每个工作日"},
      {"FREQ=WEEKLY", true, kWeekly, "每周四"},
      {"FREQ=MONTHLY;BYMONTHDAY=14", true, kMonthly, "每月14日"},
      {"FREQ=YEARLY", true, kYearly, "每年5月14日"},
      {"FREQ=WEEKLY;INTERVAL=2", false, 0, ""},
      {"FREQ=MONTHLY;BYDAY=2TH", false, 0, ""},
  };
  for (const auto& [rule, known, kind, expected] : cases) {
    std::string text, until;
    RepeatKind found = kOwnRule;
    EXPECT_EQ(GetRRuleText(rule, ToLocalExploded(At(5, 14)), &text, &until, &found), known) << rule;
    EXPECT_EQ(text, expected);
    EXPECT_EQ(found, kind) << rule;
    EXPECT_EQ(until, found == kDaily ? "20260601T000000Z" : "");
  }
}

TEST_F(CalendarTest, DaysAreCountedByTheCalendar) {
  const std::tuple<int, int, int> slots[] = {{9, 0, 18}, {9, 30, 19}, {9, 31, 20}, {23, 45, 50}};
  for (const auto& [hour, minute, slot] : slots) EXPECT_EQ(TimeToSlot(hour, minute), slot);
  EXPECT_EQ(FormatSpan(At(5, 14), At(5, 15), true), "2026年5月14日 全天");
  EXPECT_EQ(FormatSpan(At(5, 14), At(5, 17), true), "2026年5月14日 至 5月16日");
  EXPECT_EQ(FormatSpan(At(5, 14, 9, 5), At(5, 14, 10, 30), false), "2026年5月14日 9:05 至 10:30");
  EXPECT_EQ(FormatSpan(At(12, 31, 22), LocalTime(2027, 1, 1, 1, 0, 0), false),
            "2026年12月31日 22:00 至 2027年1月1日 1:00");
}

// What the page asks, and hears.
TEST_F(CalendarTest, ThePageIsAnsweredOnceAndNonsenseIsRefused) {
  ui::CalendarView view;
  ui::CalendarController controller(&view);
  const auto ask = [&](const std::string& request) {
    const auto answer = std::make_shared<std::string>();
    {
      const auto query = std::make_shared<platform::web::ScriptQuery>(
          [answer](int state, int, const std::string& text) { *answer += std::to_string(state) + text; });
      controller.OnJsEventHandler(request, query);
    }
    EXPECT_TRUE(RunUntil([&] { return !answer->empty(); })) << request;
    return *answer;
  };
  const std::string id = std::to_string(calendar_);
  const std::pair<std::string, std::string> cases[] = {
      {"", "1Params is null."},
      {"[]", "1invalid params."},
      {R"({"dance": {}})", "1Unknown method"},
      {R"({"queryCalendarEvents": {"startDate": "9", "endDate": "9"}})", "1invalid params."},
      {R"({"queryCalendarEvents": {"startDate": 5, "endDate": "9"}})", "1invalid params."},
      {R"({"createCalendar": {"accountId": 0, "name": "x", "color": {"a": 255}}})", "1invalid params."},
      {R"({"createCalendar": {"accountId": -1, "name": "x", "color": {"a": 0}}})", "1invalid params."},
      {R"({"createCalendar": {"accountId": -1, "name": "x", "color": {"a": 255}}})", R"(0{"action":"add"})"},
      {R"({"modifyCalendar": {"calendarId": )" + id + "}}", "1What do you want to modify?"},
      {R"({"modifyCalendar": {"calendarId": 99, "select": true}})", "1Calendar not found."},
      {R"({"modifyCalendar": {"calendarId": )" + id + R"(, "name": "排班"}})", R"(0{"action":"modify"})"},
      {R"({"newEvent": {"calendarId": 99, "date": "9"}})", "1Calendar not exist."},
      {R"({"removeCalendar": {"calendarId": 99}})", R"(0{"action":"remove"})"},
      {R"({"updateViewType": {"viewType": "week"}})", "2"},  // it wants no answer, and is let go
  };
  for (const auto& [request, expected] : cases) {
    EXPECT_EQ(ask(request), expected) << request;
  }
  EXPECT_EQ(ask(R"({"queryCalendarViewType": {}})"), R"(0{"viewType":"week"})");
  EXPECT_EQ(ui::CalendarCacheUtil::GetCalendar(calendar_)->DisplayName, "排班");

  const std::string title = "<img src=x>\"";
  AddEvent(title, At(5, 14, 9), At(5, 14, 10));
  const Json events = shared::JsonRead(ask(R"({"queryCalendarEvents": {"startDate": ")" + std::to_string(At(5, 1)) +
                                           R"(", "endDate": ")" + std::to_string(At(6, 1)) + "\"}}")
                                           .substr(1));
  ASSERT_EQ(events.Find("normal")->items().size(), 1u);
  EXPECT_EQ(events.Find("normal")->items()[0].Get("subject", std::string()), title);

  const int64_t moved = AddEvent("开会", At(5, 20, 9), At(5, 20, 10));
  ask(R"({"offsetEvent": {"eventId": )" + std::to_string(moved) + R"(, "startTime": ")" +
      std::to_string(At(5, 21, 11)) + R"(", "endTime": ")" + std::to_string(At(5, 21, 13)) + "\"}}");
  EXPECT_TRUE(Becomes([&] { return GetEvent(moved).DTEnd; }, At(5, 21, 13)));

  // What the clock shows, and whole days as dates. One of a series is stretched.
  const int64_t series = AddEvent("晨会", At(5, 4, 9), At(5, 4, 10), "FREQ=DAILY;COUNT=3");
  ask(R"({"offsetEvent": {"eventId": )" + std::to_string(series) + R"(, "startTime": "2026-05-05T09:00:00", )" +
      R"("endTime": "2026-05-05T12:00:00", "originalStartTime": ")" + std::to_string(At(5, 5, 9)) + "\"}}");
  EXPECT_TRUE(RunUntil([&] { return Describe().find("晨会 5 9:00-12:00\n") != std::string::npos; })) << Describe();
  ask(R"({"offsetEvent": {"eventId": )" + std::to_string(moved) +
      R"(, "startTime": "2026-09-06", "endTime": "2026-09-07"}})");  // a day without midnight
  EXPECT_TRUE(RunUntil([&] { return GetEvent(moved).AllDay; }));
  EXPECT_EQ(GetEvent(moved).DTStart, LocalTime(2026, 9, 6, 1, 0, 0));
}

// On a phone, too, unless the user wants it otherwise.
TEST_F(CalendarTest, ANewEventGoesWhereTheLastOneWentAndFirstToAServer) {
  const int64_t account = AddAccount("lin@example.com");
  entity::CalendarConfig server;
  server.host = "dav.example.com";
  cache::SetCalendarConfig(account, &server);
  ical::CalendarMeta shared_one{.AccountId = account, .DisplayName = "Office", .Privileges = 0xFFFF};
  ASSERT_TRUE(client_.OnDb([&] { return provider()->AddCalendar(&shared_one); }));
  ReloadCalendars();
  EXPECT_TRUE(Becomes(GetCalendarForNewEvents, shared_one.Id));
  std::optional<bool> saved;
  ui::SaveEvent({.Summary = "游泳", .DTStart = At(5, 5, 20), .DTEnd = At(5, 5, 21)}, calendar_,
                [&](bool stored) { saved = stored; });
  EXPECT_TRUE(RunUntil([&] { return saved.has_value(); }));
  EXPECT_EQ(GetCalendarForNewEvents(), calendar_);
}

// A calendar that could not be changed looks as before.
TEST_F(CalendarTest, AFailedChangeOfACalendarIsTakenBack) {
  ui::CalendarView view;
  ui::CalendarController controller(&view);
  platform::sql::Connection database;
  ASSERT_TRUE(database.Open(profile_ / "calendar.db"));
  ASSERT_TRUE(database.Execute("CREATE TRIGGER stop UPDATE ON Calendars BEGIN SELECT RAISE(ABORT, 'no'); END"));
  const auto query = std::make_shared<platform::web::ScriptQuery>([](int, int, const std::string&) {});
  controller.ModifyCalendar(calendar_, ui::CalendarController::kName, 0, "x", false, query);
  EXPECT_TRUE(Becomes([this] { return ui::CalendarCacheUtil::GetCalendar(calendar_)->DisplayName; }, "书店排班"));
}

// An unusual rule, and what was excluded from it, survive an edit that does not touch them.
TEST_F(CalendarTest, OneOccurrenceOrTheWholeSeriesChanges) {
  const int64_t series = AddEvent("晨会", At(5, 4, 9), At(5, 4, 10), "FREQ=DAILY;COUNT=5");
  client_.OnDb([&] { return shared::DeleteEventInstance(series, 1, At(5, 6, 9)); });
  ASSERT_EQ(Describe(), "晨会 4 9:00-10:00\n晨会 5 9:00-10:00\n晨会 7 9:00-10:00\n晨会 8 9:00-10:00\n");

  ui::CalendarEditWindow* window = Edit(series, At(5, 5, 9), At(5, 5, 10));
  SavePicture(window->GetHandle(), "event_edit");
  const ui::Rect place = window->GetPos(), owner = ui::GetMainWindow()->GetPos();
  EXPECT_NEAR(place.left + place.right, owner.left + owner.right, 4) << "it stands in the middle";
  window->FindControl<ui::RichEdit>("re_job")->SetText("长会");
  Click(window, "btn_edit_event");
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Describe(), "晨会 4 9:00-10:00\n长会 5 9:00-10:00\n晨会 7 9:00-10:00\n晨会 8 9:00-10:00\n");

  window = Edit(series, At(5, 7, 9), At(5, 7, 10));
  auto* const begin = window->FindControl<ui::TimeBox>("begin_time");
  Click(begin->FindSubControl("re_time"));
  act::Press(platform::kKeyEscape);
  begin->FindSubControl("re_time")->SetFocus();
  static_cast<ui::RichEdit*>(begin->FindSubControl("re_time"))->SetText("11:30");
  window->FindControl("re_note")->SetFocus();
  Click(window, "btn_edit_event");
  Click(FindOpen<ui::MsgBox>(), "btn_no");
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Describe(), "晨会 4 11:30-12:30\n长会 5 9:00-10:00\n晨会 7 11:30-12:30\n晨会 8 11:30-12:30\n");
}

// Three hours stay three hours, whatever begins another day; and its own reminder goes along.
TEST_F(CalendarTest, TheLengthStaysWhenTheBeginIsMoved) {
  ical::Event event{.CalendarId = calendar_, .Summary = "读书", .DTStart = At(5, 14, 9), .DTEnd = At(5, 14, 12)};
  event.alarms = {{.Timestamp = At(5, 13, 20), .TriggerType = 2}};
  ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
  ui::EventDraft draft;
  draft.Load(event);
  draft.ChangeTime(true, false, 14, 0);
  draft.ChangeDate(true, {.year = 2026, .month = 5, .day = 25});
  ical::Event moved = event;
  draft.Write(false, &moved);
  EXPECT_EQ(std::pair(moved.DTStart, moved.DTEnd), std::pair(At(5, 25, 14), At(5, 25, 17)));
  draft.ChangeTime(true, false, 23, 0);
  EXPECT_EQ(std::pair(draft.end().hour, draft.end().minute), std::pair(23, 59)) << "it was on one day";
  draft.ChangeTime(true, false, 8, 0);
  EXPECT_EQ(draft.end().hour, 11);
  draft.ChangeDate(false, {.year = 2026, .month = 5, .day = 27});
  draft.ChangeDate(true, {.year = 2026, .month = 5, .day = 20});
  EXPECT_EQ(std::pair(draft.end().day, draft.end().hour), std::pair(22, 11));

  // A change for all days behind one was opened a week later.
  ical::Event following = event;
  following.and_following = true;
  draft.Load(following, At(5, 21, 9), At(5, 21, 12));
  draft.ChangeTime(true, false, 10, 0);
  draft.Write(true, &following);
  EXPECT_EQ(std::pair(following.DTStart, following.DTEnd), std::pair(At(5, 14, 10), At(5, 14, 13)));

  ui::CalendarEditWindow* const window = Edit(event.Id, 0, 0);
  auto* const begin = window->FindControl<ui::TimeBox>("begin_time");
  begin->FindSubControl("re_time")->SetFocus();
  static_cast<ui::RichEdit*>(begin->FindSubControl("re_time"))->SetText("10:30");
  window->FindControl("re_note")->SetFocus();
  Click(window, "btn_edit_event");
  ASSERT_TRUE(IsClosed());
  event = GetEvent(event.Id);
  EXPECT_EQ(std::pair(event.DTStart, event.DTEnd), std::pair(At(5, 14, 10, 30), At(5, 14, 13, 30)));
  EXPECT_EQ(event.alarms.at(0).Timestamp, At(5, 13, 21, 30));
}

// One of today, made in the afternoon, has none as long as it is a whole day.
TEST_F(CalendarTest, ANewEventHasTheUsualReminderUntilTheUserChooses) {
  ui::GetOrCreateMainWindow()->ShowWindow();
  for (const bool wants_none : {false, true}) {
    ui::ShowEventEditWindow({.CalendarId = calendar_, .DTStart = At(5, 14), .DTEnd = At(5, 15), .AllDay = true}, 0, 0);
    auto* const window = FindOpen<ui::CalendarEditWindow>();
    ASSERT_TRUE(window);
    if (wants_none) window->FindControl<ui::ComboBox>("notify")->SelectItemByKey(std::to_string(kNoReminder));
    auto* const time = window->FindControl<ui::TimeBox>("begin_time")->FindSubControl("re_time");
    time->SetFocus();
    static_cast<ui::RichEdit*>(time)->SetText("16:00");
    window->FindControl("re_note")->SetFocus();
    Click(window, "btn_edit_event");
    ASSERT_TRUE(IsClosed());
    const int64_t id = client_.OnDb([] { return shared::GetEventInstances({At(5, 1), At(6, 1)}).at(0).event->Id; });
    const ical::Event event = GetEvent(id);
    EXPECT_EQ(event.DTStart, At(5, 14, 16));
    EXPECT_EQ(event.alarms.size(), wants_none ? 0u : 1u);
    client_.OnDb([&] { return provider()->DeleteEvent(id); });
  }
}

// "Change all": the rule, what was taken out of the series and what was changed in it go along.
TEST_F(CalendarTest, AWholeSeriesMovesToAnotherDayOfTheWeek) {
  const int64_t series = AddEvent("游泳", At(5, 5, 20), At(5, 5, 21), "FREQ=WEEKLY;BYDAY=TU;COUNT=4");
  client_.OnDb([&] {
    return shared::DeleteEventInstance(series, 1, At(5, 12, 20)) &&
           shared::ModifyEventInstance(series, {At(5, 19, 20), At(5, 19, 21)}, {At(5, 19, 20), At(5, 19, 23)});
  });
  ASSERT_EQ(Describe(), "游泳 5 20:00-21:00\n游泳 19 20:00-23:00\n游泳 26 20:00-21:00\n");
  const auto save = [&](const auto& change) {
    ical::Event event = GetEvent(series);
    ui::EventDraft draft;
    draft.Load(event, At(5, 26, 20), At(5, 26, 21));
    change(&draft);
    draft.Write(true, &event);
    std::optional<bool> saved;
    ui::SaveEvent(event, calendar_, [&](bool stored) { saved = stored; });
    EXPECT_TRUE(RunUntil([&] { return saved.has_value(); }));
  };
  save([](ui::EventDraft* draft) { draft->ChangeDate(true, {.year = 2026, .month = 5, .day = 27}); });
  EXPECT_EQ(Describe(), "游泳 6 20:00-21:00\n游泳 19 20:00-23:00\n游泳 27 20:00-21:00\n");
  EXPECT_EQ(GetEvent(series).RRule, "FREQ=WEEKLY;BYDAY=WE;COUNT=4");
  save([](ui::EventDraft* draft) { draft->ChooseRepeat(kNoRepeat); });
  EXPECT_EQ(Describe(), "游泳 26 20:00-21:00\n") << "the day that was open, and nothing of the others";
}

// Who keeps a daily series for years and often moves a day of it saves it as fast as any other.
TEST_F(CalendarTest, ASeriesWithThousandsOfMovedDaysIsSavedAtOnce) {
  constexpr int kDays = 2000;
  ical::Event series{.CalendarId = calendar_,
                     .HRef = "/c/u.ics",
                     .Summary = "晨会",
                     .DTStart = At(5, 4, 9),
                     .DTEnd = At(5, 4, 10),
                     .TimeZone = "UTC",
                     .RRule = "FREQ=DAILY"};
  const auto store = [&] {
    if (!provider()->SaveEvent(&series, false)) return false;
    for (int day = 0; day < kDays; ++day) {
      ical::Event moved{.CalendarId = calendar_, .Uid = series.Uid, .Summary = "长会", .OriginalID = series.Id};
      moved.RecurrenceID = series.DTStart + day * int64_t{86'400};
      moved.DTStart = moved.RecurrenceID + 7200;
      moved.DTEnd = moved.DTStart + 3600;
      if (!provider()->SaveEvent(&moved, false)) return false;
    }
    return true;
  };
  ASSERT_TRUE(client_.OnDb([&] { return storage::CalendarStorage::GetInstance()->ExecuteInTransaction(store); }));
  series.DTStart += 3600;
  series.DTEnd += 3600;
  std::optional<bool> saved;
  ui::SaveEvent(series, calendar_, [&](bool stored) { saved = stored; });
  constexpr int kMostMs = 10'000;  // also under the sanitizers; where each day reads all the others it is minutes
  ASSERT_TRUE(RunUntil([&] { return saved.has_value(); }, kMostMs));
  std::vector<int64_t> replaced;
  ASSERT_TRUE(client_.OnDb([&] { return provider()->GetRecurrenceIds(series.Id, &replaced); }));
  EXPECT_EQ(replaced.size(), kDays);
  EXPECT_EQ(std::ranges::max(replaced), series.DTStart + (kDays - 1) * int64_t{86'400});
}

// A deleted day waits some seconds for a change of mind: not until it is another one.
TEST_F(CalendarTest, ADeletedDayIsGoneBeforeItsSeriesMoves) {
  const int64_t series = AddEvent("晨会", At(5, 4, 9), At(5, 4, 10), "FREQ=DAILY;COUNT=3");
  ui::GetOrCreateMainWindow()->ShowWindow();
  ui::GetMainWindow()->SwitchToTab(ui::kTabCalendar);
  auto* const page = dynamic_cast<ui::CalendarPage*>(ui::GetMainWindow()->GetPage(ui::kTabCalendar));
  ASSERT_TRUE(page && page->GetView());
  page->GetView()->GetController()->SetWaitingRemoval(series, At(5, 5, 9));
  ical::Event event = GetEvent(series);
  event.DTStart = At(5, 4, 11);
  event.DTEnd = At(5, 4, 12);
  ui::SaveEvent(event, calendar_, [](bool) {});
  EXPECT_TRUE(Becomes([&] { return Describe(); }, "晨会 4 11:00-12:00\n晨会 6 11:00-12:00\n"));
}

TEST_F(CalendarTest, WhatOthersChangeWhileTheDialogIsOpenStays) {
  for (const bool is_series : {false, true}) {
    const int64_t id = AddEvent("读书会", At(5, 14, 13), At(5, 14, 15), is_series ? "FREQ=DAILY;COUNT=2" : "");
    const int64_t start = At(5, is_series ? 15 : 14, 13);
    ui::CalendarEditWindow* const window = Edit(id, start, start + 7200);
    ical::Event event = is_series ? ical::MakeOccurrence(GetEvent(id), start) : GetEvent(id);
    if (is_series) std::tie(event.Id, event.OriginalID) = std::pair(0, id);
    event.Location = "二楼";
    event.DTStart += 3600;
    ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, false); }));
    window->FindControl<ui::RichEdit>("re_job")->SetText("诗会");
    Click(window, "btn_edit_event");
    if (is_series) Click(FindOpen<ui::MsgBox>(), "btn_yes");
    ASSERT_TRUE(IsClosed());
    EXPECT_EQ(Describe(), is_series ? "读书会 14 13:00-15:00\n诗会 15 14:00-15:00\n" : "诗会 14 14:00-15:00\n");
    EXPECT_EQ(GetEvent(event.Id).Location, "二楼");
    client_.OnDb([&] { return provider()->DeleteEvent(id); });
  }
}

// Whatever has its number by then.
TEST_F(CalendarTest, WhatIsDeletedElsewhereWhileTheDialogIsOpenIsThereAnew) {
  for (const bool is_series : {false, true}) {
    const int64_t id = AddEvent("读书会", At(5, 14, 13), At(5, 14, 15), is_series ? "FREQ=DAILY;COUNT=2" : "");
    const int64_t start = At(5, is_series ? 15 : 14, 13);
    ui::CalendarEditWindow* const window = Edit(id, start, start + 7200);
    client_.OnDb([&] { return provider()->DeleteEvent(id); });
    ASSERT_EQ(AddEvent("晨会", At(5, 4, 9), At(5, 4, 10)), id);
    window->FindControl<ui::RichEdit>("re_job")->SetText("诗会");
    Click(window, "btn_edit_event");
    if (is_series) Click(FindOpen<ui::MsgBox>(), "btn_yes");
    ASSERT_TRUE(IsClosed());
    EXPECT_EQ(Describe(), "晨会 4 9:00-10:00\n诗会 " + std::string(is_series ? "15" : "14") + " 13:00-15:00\n");
    client_.OnDb([&] { return provider()->DeleteEvent(id) && provider()->DeleteEvent(id + 1); });
  }
}

// Its clock is changed on other days than ours.
TEST_F(CalendarTest, ASeriesOfAnotherZoneKeepsItsHourWhenOnlyItsTitleChanges) {
  constexpr int64_t kHour = 3600, kInWinter = 1767621600, kInSummer = 1783342800;  // 9:00 there
  ical::Event event;
  event.CalendarId = calendar_;
  event.Summary = "电话会";
  event.TimeZone = "America/New_York";
  event.DTStart = kInWinter;
  event.DTEnd = kInWinter + kHour;
  event.RRule = "FREQ=WEEKLY";
  ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
  ui::CalendarEditWindow* const window = Edit(event.Id, kInSummer, kInSummer + kHour);
  window->FindControl<ui::RichEdit>("re_job")->SetText("周会");
  Click(window, "btn_edit_event");
  Click(FindOpen<ui::MsgBox>(), "btn_no");
  ASSERT_TRUE(IsClosed());
  const ical::Event stored = GetEvent(event.Id);
  EXPECT_EQ(stored.Summary, "周会");
  EXPECT_EQ(stored.DTStart, kInWinter);
  EXPECT_EQ(stored.DTEnd, kInWinter + kHour);
}

// Other programs write lines into a place, and notes of any length.
TEST_F(CalendarTest, AnEditChangesOnlyWhatWasTyped) {
  const std::string note = std::string(40'000, 'x') + "\nend ";
  ical::Event event{.CalendarId = calendar_,
                    .Summary = "讲座",
                    .Location = "Hall 2\nHill Road 1",
                    .Description = note,
                    .DTStart = At(5, 5, 21),
                    .DTEnd = At(5, 5, 22)};
  ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
  ui::CalendarEditWindow* window = Edit(event.Id, event.DTStart, event.DTEnd);
  window->FindControl<ui::RichEdit>("re_job")->SetText("晚间讲座");
  Click(window, "btn_edit_event");
  ASSERT_TRUE(IsClosed());
  ical::Event stored = GetEvent(event.Id);
  EXPECT_EQ(stored.Summary, "晚间讲座");
  EXPECT_EQ(stored.Location, event.Location);
  EXPECT_TRUE(stored.Description == note) << stored.Description.size();

  window = Edit(event.Id, event.DTStart, event.DTEnd);
  auto* const edit = window->FindControl<ui::RichEdit>("re_note");
  edit->SetSel(0, 0);
  edit->ReplaceSel("new ", true);
  Click(window, "btn_edit_event");
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(GetEvent(event.Id).Description.size(), note.size() + 3) << "without the blank at its end";
}

TEST_F(CalendarTest, WhatRepeatsNoMoreIsOnTheDayThatWasOpen) {
  const int64_t series =
      AddEvent("体检", LocalTime(2019, 5, 5, 9, 0, 0), LocalTime(2019, 5, 5, 10, 0, 0), "FREQ=YEARLY");
  ical::Event event = GetEvent(series);
  ui::EventDraft draft;
  draft.Load(event, At(5, 5, 9), At(5, 5, 10));
  draft.ChooseRepeat(kNoRepeat);
  draft.Write(true, &event);
  EXPECT_FALSE(event.IsRecurring());
  EXPECT_EQ(event.DTStart, At(5, 5, 9));
  EXPECT_EQ(event.DTEnd, At(5, 5, 10));
}

// The form shows the series. Whatever the user changes there, the moved date stands for the one that it replaces, and
// the one that was taken out stays away.
TEST_F(CalendarTest, ASeriesOfAFileKeepsItsMovedDate) {
  const auto make = [](const std::string& lines) {
    return "BEGIN:VEVENT\r\nUID:swim\r\nSUMMARY:游泳\r\n" + lines + "END:VEVENT\r\n";
  };
  const auto open = [&](const std::string& events) {
    WriteText(profile_ / "swim.ics", "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:x\r\n" + events + "END:VCALENDAR\r\n");
    ui::OpenDataFile(storage::kNoAccount, profile_ / "swim.ics", [](int64_t) { ADD_FAILURE(); });
  };
  const std::string moved =
      make("RECURRENCE-ID:20260512T220000Z\r\nDTSTART:20260513T220000Z\r\nDTEND:20260513T230000Z\r\n");
  ui::GetOrCreateMainWindow()->ShowWindow();
  open(moved + make("DTSTART:20260505T220000Z\r\nDTEND:20260505T230000Z\r\nRRULE:FREQ=WEEKLY;COUNT=4\r\n"
                    "EXDATE:20260519T220000Z\r\n"));
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::CalendarEditWindow>() != nullptr; }));
  act::Settle();
  auto* const begin = FindOpen<ui::CalendarEditWindow>()->FindControl<ui::TimeBox>("begin_time");
  begin->FindSubControl("re_time")->SetFocus();
  static_cast<ui::RichEdit*>(begin->FindSubControl("re_time"))->SetText("19:00");
  FindOpen<ui::CalendarEditWindow>()->FindControl("re_note")->SetFocus();
  Click(FindOpen<ui::CalendarEditWindow>(), "btn_edit_event");
  ASSERT_TRUE(IsClosed());
  EXPECT_EQ(Describe(), "游泳 5 19:00-20:00\n游泳 13 18:00-19:00\n游泳 26 19:00-20:00\n");

  open(moved + make("RECURRENCE-ID:20260519T220000Z\r\nDTSTART:20260520T220000Z\r\nDTEND:20260520T230000Z\r\n"));
  EXPECT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); })) << "without their series they are several";
}

// On Tuesday evenings here it is Wednesday there.
TEST_F(CalendarTest, AChosenRepetitionNamesDaysHere) {
  ical::Event event{.CalendarId = calendar_,
                    .DTStart = At(5, 5, 21),
                    .DTEnd = At(5, 5, 22),
                    .TimeZone = "Asia/Shanghai",
                    .RRule = "FREQ=MONTHLY;BYMONTHDAY=6"};
  ui::EventDraft draft;
  draft.Load(event, event.DTStart, event.DTEnd);
  EXPECT_EQ(draft.repeat_text(), "每月5日");
  draft.ChooseRepeat(kWeekly);
  draft.Write(true, &event);
  EXPECT_EQ(event.RRule, "FREQ=WEEKLY;BYDAY=TU");
  EXPECT_EQ(event.DTStart, At(5, 5, 21));
  const auto next = shared::GetInstances(event, {At(5, 6), At(5, 14)}, {});
  ASSERT_EQ(next.size(), 1u);
  EXPECT_EQ(next.begin()->start, At(5, 12, 21));

  event = {.CalendarId = calendar_, .DTStart = At(5, 3, 9), .DTEnd = At(5, 3, 10)};  // a Sunday
  draft.Load(event);
  draft.ChooseRepeat(kWorkdays);
  draft.Write(true, &event);
  EXPECT_EQ(event.DTStart, At(5, 4, 9));
  EXPECT_EQ(event.DTEnd, At(5, 4, 10));
}

// Drawn over two hours, it lasts two hours; the bubble that looks at it can delete it.
TEST_F(CalendarTest, ADrawnEventIsMadeAndDeletedInBubbles) {
  ui::MainWindow* const main = ui::GetOrCreateMainWindow();
  main->ShowWindow();
  act::Settle();
  const ui::Rect bounds = main->GetPos(), cell{bounds.left + 400, 200, bounds.left + 500, 240};
  ical::Event drawn;
  drawn.CalendarId = calendar_;
  drawn.DTStart = At(5, 14, 13);
  drawn.DTEnd = At(5, 14, 15);
  ui::ShowEventEditBubble(cell, bounds, drawn);
  platform::ActivateWindow(main->GetHandle());  // by the second click of a double click
  ASSERT_TRUE(RunUntil([] {
    auto* const bubble = FindOpen<ui::CalendarBubble>();
    return bubble && platform::GetActiveWindow() == bubble->GetHandle();
  }));
  act::Type("读书会");
  ASSERT_TRUE(FindOpen<ui::CalendarBubble>());
  SavePicture(FindOpen<ui::CalendarBubble>()->GetHandle(), "event_bubble");
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::CalendarBubble>(); }));
  ASSERT_TRUE(Becomes([this] { return Describe(); }, "读书会 14 13:00-15:00\n"));

  const int64_t id = client_.OnDb([] { return shared::GetEventInstances({At(5, 1), At(6, 1)}).at(0).event->Id; });
  ui::ShowEventLookWindow(id, drawn.DTStart, drawn.DTEnd, cell, bounds);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::CalendarLookWindow>() != nullptr; }));
  auto* const look = FindOpen<ui::CalendarLookWindow>();
  EXPECT_EQ(TextOf(look, "cal_duration"), "2026年5月14日 13:00 至 15:00");
  SavePicture(look->GetHandle(), "event_look");
  Click(look, "btn_delete");
  EXPECT_TRUE(Becomes([this] { return Describe(); }, testing::IsEmpty()));
}

TEST_F(CalendarTest, RemindersComeTogetherAndGoOneByOne) {
  std::vector<std::string> asked;
  FakeServices::Install().calendars->other = [&](const std::string& what) { asked.push_back(what); };
  const int64_t now = platform::NowSeconds();
  std::vector<ical::Alert> alerts;
  for (const char* title : {"读书会", "接孩子"}) {
    ical::Event event;
    event.CalendarId = calendar_;
    event.Summary = title;
    event.DTStart = now + 3600;
    event.DTEnd = now + 7200;
    event.AddAlarm(-1800);
    ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
    ASSERT_TRUE(client_.OnDb([&] { return provider()->GenerateAlerts(now, now + 86'400); }));
    alerts.push_back(GetEvent(event.Id).alerts.at(0));
  }
  ui::AddAlertsToRemindWindow(alerts);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::ReminderWindow>() != nullptr; }));
  auto* const window = FindOpen<ui::ReminderWindow>();
  auto* const list = window->FindControl<ui::ListBox>("alert_list");
  SavePicture(window->GetHandle(), "reminders");
  ASSERT_EQ(list->GetCount(), 2);
  Click(static_cast<ui::Box*>(list->GetItemAt(0))->FindSubControl("bb_delay"));
  EXPECT_TRUE(RunUntil([&] { return list->GetCount() == 1 && !asked.empty(); }));
  Click(window, "btn_close_all");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::ReminderWindow>(); }));
  std::vector<int> states;
  for (const ical::Alert& alert : alerts) {
    for (const ical::Alert& left : GetEvent(alert.EventId).alerts) {
      states.push_back(left.State);
      EXPECT_GE(left.AlarmTime, now + 600);
    }
  }
  EXPECT_EQ(states, std::vector<int>{1}) << "one was put off, the other is read";
}

TEST_F(CalendarTest, AnEventHasOneReminderHoweverOftenItRings) {
  FakeServices::Install();
  const int64_t now = platform::NowSeconds();
  ical::Event event;
  event.CalendarId = calendar_;
  event.Summary = "读书会";
  event.DTStart = now + 600;
  event.DTEnd = now + 1200;
  for (int i = 1; i <= 9; ++i) event.AddAlarm(-60 * i);
  ASSERT_TRUE(client_.OnDb([&] { return provider()->SaveEvent(&event, true); }));
  ASSERT_TRUE(client_.OnDb([&] { return provider()->GenerateAlerts(now, now + 86'400); }));
  const std::vector<ical::Alert> alerts = GetEvent(event.Id).alerts;
  ASSERT_EQ(alerts.size(), 9u);
  ui::AddAlertsToRemindWindow(alerts);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::ReminderWindow>() != nullptr; }));
  auto* const window = FindOpen<ui::ReminderWindow>();
  EXPECT_EQ(window->FindControl<ui::ListBox>("alert_list")->GetCount(), 1);
  Click(window, "btn_close_all");
  EXPECT_TRUE(Becomes([&] { return GetEvent(event.Id).alerts.size(); }, 0u)) << "the others would come at once";
}

TEST_F(CalendarTest, AClosedReminderDoesNotComeBackWithTheNextSynchronisation) {
  const int64_t now = platform::NowSeconds();
  ical::Alert first{.Id = 901, .EventId = AddEvent("读书会", now, now + 3600), .Begin = now, .AlarmTime = now},
      second = first;
  second.Id = 902;
  const auto show = [](std::vector<ical::Alert> alerts) {
    ui::AddAlertsToRemindWindow(alerts);
    return RunUntil([] { return FindOpen<ui::ReminderWindow>() != nullptr; });
  };
  ASSERT_TRUE(show({first}));
  Click(FindOpen<ui::ReminderWindow>(), "closebtn");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::ReminderWindow>(); }));
  ASSERT_TRUE(show({first, second}));
  EXPECT_EQ(FindOpen<ui::ReminderWindow>()->FindControl<ui::ListBox>("alert_list")->GetCount(), 1);
}

}  // namespace
}  // namespace test
