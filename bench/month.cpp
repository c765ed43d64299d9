// From a click on "next month" until its 1,000 events are painted, against the same page whose events are given to it.
// Links: window_support platform_browser
#include "bench/page_bench.h"
#include "engine/pages/js_ui_module.h"
#include "entity/calendar_json.h"
#include "platform/web/script_query.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"
#include "ui/calendar/calendar_controller.h"
#include "ui/fields/calendar_util.h"

namespace {

// The 25 weekly series add about 100 occurrences in four weeks to the 900 single events, which
// makes the 1,000 of a month.
constexpr int kMonths = 20, kEvents = 900, kSeries = 25, kCalendars = 10;
constexpr double kGoal = 1.3;
constexpr ui::Rect kPlace{0, 0, 1300, 740};

// The page, whose requests are answered with what was worked out before.
class GivenCalendar {
 public:
  GivenCalendar(ui::CefWebView* view, std::string setting, std::string calendars, std::vector<std::string> months)
      : view_(view), setting_(std::move(setting)), calendars_(std::move(calendars)), months_(std::move(months)) {
    const auto module = std::make_shared<qx::JsUIModule>();
    // The callback holds `this` and reads `month` only when a request comes, so the object must
    // stay where it is for as long as the page may ask. Requests are told apart by the name they
    // contain; an unknown one gets an empty object.
    module->SetCalendarEventCallback([this](const std::string& request, const qx::JsQueryPtr& query) {
      if (request.find("queryCalendarEvents") != std::string::npos) return query->Success(months_[month]);
      if (request.find("queryCalendarSetting") != std::string::npos) return query->Success(setting_);
      query->Success(request.find("queryCalendars") != std::string::npos ? calendars_ : "{}");
    });
    const auto host = std::make_shared<qx::AppHost>();
    host->RegisterModule(module);
    view_->CreateBrowser({.app_host = host});
    view_->LoadString(ui::HtmlLoader::GetInstance()->GetCalendarPage(), qx::MakePageUrl(qx::WebUiPage::kCalendar));
  }

  // Index into months_, counted from the present month at 0. It must be set before the click that
  // makes the page ask.
  int month = 0;

 private:
  ui::CefWebView* const view_;
  const std::string setting_, calendars_;
  const std::vector<std::string> months_;
};

// Runs the calendar with its own storage beside a bare view that shows the same page with prepared
// answers, so the difference between them is the cost of working out the events.
class MonthBench : public bench::PageBench {
 protected:
  void TestBody() override {
    std::vector<std::string> months = client_.OnDb([] { return MakeEvents(); });
    ui::CalendarUtil::ReloadCalendars();
    // Equality works here because MakeEvents has deleted the calendars that were there before.
    test::RunUntil([] { return ui::CalendarCacheUtil::GetAllCalendars().size() == kCalendars; });

    auto* const ours = AddView<ui::CalendarView>(kPlace);
    ours->Start({});
    auto* const bare = AddView<ui::CefWebView>(kPlace);
    // Settings and calendars are taken from our own controller, so both pages are told the same.
    // This needs the calendar view to be started already.
    GivenCalendar given(bare, ours->GetController()->QueryCalendarSetting(), ours->GetController()->QueryCalendars(),
                        std::move(months));
    // Loading the pages is over before the comparison begins, so that only the change of month is
    // measured.
    AwaitPaint(ours, 0), AwaitPaint(bare, 0);
    int month = 0;
    const bench::Times times = bench::Compare(
        kMonths, [&] { GoOn(ours, ++month); },
        [&] {
          ++given.month;
          GoOn(bare, given.month);
        });
    bench::Report("month", kGoal, times, 1000, "ms");
  }

 private:
  // Answers what the page would be told of each month.
  static std::vector<std::string> MakeEvents() {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    std::vector<ical::CalendarMetaPtr> old;
    provider->GetCalendars(storage::RowScope::kLive, &old);
    // Without this, calendars from the start would add to the ten that the test waits for.
    for (const ical::CalendarMetaPtr& calendar : old) provider->DeleteCalendar(calendar->Id);
    std::vector<int64_t> ids;
    for (int i = 0; i < kCalendars; ++i) {
      ical::CalendarMeta calendar;
      calendar.DisplayName = "Calendar " + std::to_string(i);
      calendar.AccountType = 2;
      calendar.Privileges = storage::kLocalCalendar;
      calendar.Color = 0xFF0B7069;
      provider->AddCalendar(&calendar);
      ids.push_back(calendar.Id);
    }
    const platform::CalendarTime now = platform::ToLocal(platform::NowMs());
    // Counts months through from year 0, so that an offset may cross a year: from November 2025,
    // three months on is 2025 * 12 + 10 + 3 = 24313, which gives year 2026, remainder 1, so
    // February.
    const auto at = [&](int month, int day, int hour) {
      const int months = now.year * 12 + now.month - 1 + month;
      return ui::CalendarUtil::LocalTime(months / 12, months % 12 + 1, day, hour, 0, 0);
    };
    // `start` is in seconds, so an event lasts one hour. `number` spreads the events evenly over
    // the calendars; an empty rule means a single event.
    const auto add = [&](int number, const std::string& title, int64_t start, const char* rule) {
      ical::Event event;
      event.CalendarId = ids[number % kCalendars];
      event.Summary = title;
      event.DTStart = start;
      event.DTEnd = start + 3600;
      event.RRule = rule;
      provider->SaveEvent(&event, false);
    };
    // One transaction takes all 19,825 saves: 25 series and 900 events for each of 22 months.
    storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
      for (int i = 0; i < kSeries; ++i)
        add(i, "Weekly " + std::to_string(i), at(0, 1 + i % 7, 8 + i % 9), "FREQ=WEEKLY");
      for (int month = 0; month <= kMonths + 1; ++month) {
        // Days stay within 1 to 28, which every month has.
        for (int i = 0; i < kEvents; ++i) {
          add(i, "Month " + std::to_string(month) + ".", at(month, 1 + i % 28, i % 7), "");
        }
      }
      return true;
    });
    std::vector<std::string> months;
    for (int month = 0; month <= kMonths + 1; ++month) {
      const auto monday_before = [&](int64_t day) {  // or that day itself
        const platform::CalendarTime time = platform::ToLocal(day * 1000);
        // With Sunday as 0, this takes off the days since Monday: 0 for a Monday, 2 for a
        // Wednesday, 6 for a Sunday. The day may fall below 1, as when the 1st is a Wednesday and
        // gives -1, so LocalTime has to carry it into the month before.
        return ui::CalendarUtil::LocalTime(time.year, time.month, time.day - (time.weekday + 6) % 7, 0, 0, 0);
      };
      // The Monday on or before the 7th is the first Monday of the next month, so the window runs
      // over whole weeks and contains the entire month. If the next month begins on a Monday, the
      // window ends on that 1st.
      const shared::TimeWindow weeks{monday_before(at(month, 1, 0)), monday_before(at(month + 1, 7, 0))};
      months.push_back(shared::JsonWrite(shared::CalendarInstancesToJson(shared::GetEventInstances(weeks), "")));
    }
    return months;
  }

  static void GoOn(ui::CefWebView* view, int month) {
    view->ExecuteJavaScript("document.querySelector('[aria-label=\"往后\"]').click()");
    AwaitPaint(view, month);
  }

  static void AwaitPaint(ui::CefWebView* view, int month) {  // of its events
    // The quoted title is both what is searched for and the value given to PageBench::AwaitPaint,
    // which needs a new one for each wait on the same page.
    const std::string title = "'Month " + std::to_string(month) + ".'";
    PageBench::AwaitPaint(view, "[...document.querySelectorAll('.fc-event')].some(one => one.title.endsWith(" + title +
                                    ")) ? " + title + " : null");
  }
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<MonthBench>(argc, argv);
}
