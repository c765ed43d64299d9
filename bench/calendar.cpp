// A CalDAV calendar with 5,000 events on a local Radicale, from the first look at the server until the month is painted
// in its page, against `vdirsyncer sync` of the same calendar.
// Links: window_support platform_browser
#include <stdlib.h>

#include "bench/page_bench.h"
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "entity/ical_event_text.h"
#include "model/cache/accounts.h"
#include "tests/peers/radicale.h"
#include "ui/calendar/calendar_controller.h"
#include "ui/fields/calendar_util.h"

namespace {

// Started without arguments, this program fills a Radicale server and runs the rounds; started
// with a server address, it is the client that gets measured. MeasureOurs starts it the second
// way, once a round, and CalendarBench then synchronises, waits for the full month and prints its
// seconds. The two processes share nothing but the address on the command line and the log, in
// which kPainted marks the number. OtherClient does the same download with vdirsyncer into a new
// folder, and the medians of both are reported.
constexpr int kEvents = 5000, kRounds = 3;
constexpr int64_t kHour = 3600, kBefore = 60 * 24 * kHour;  // so that all days of this month are full
constexpr char kPainted[] = "Painted after ";

using bench::Expect;

// As they come from a calendar that was used for years: one in twenty repeats, one in five rings.
std::string MakeFile(int number) {
  // Static, so that all files count from the same full hour even if the clock passes into the next
  // one while they are made.
  static const int64_t first = platform::NowSeconds() / kHour * kHour - kBefore;
  // One event every two hours makes twelve a day. Event 0 starts 60 days ago, event 720 in the
  // present hour (720 * 2 = 1,440 hours = 60 days), and the last one about 356 days from now.
  const int64_t start = first + number * 2 * kHour;
  std::string text = "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:-//Other//Client\r\nBEGIN:VEVENT\r\nUID:event" +
                     std::to_string(number) + "\r\nDTSTAMP:20290101T000000Z\r\nDTSTART:" + ical::FormatUtc(start) +
                     "\r\nDTEND:" + ical::FormatUtc(start + kHour) + "\r\nSUMMARY:Meeting " + std::to_string(number) +
                     "\r\nLOCATION:Room 12\r\nDESCRIPTION:What we have to talk about\\, and who brings what along.\r\n";
  // Each multiple of 20 is also one of 5, so the 250 repeating events are among the 1,000 that
  // ring.
  if (number % 20 == 0) text += "RRULE:FREQ=WEEKLY;COUNT=10\r\n";
  if (number % 5 == 0) {
    text += "BEGIN:VALARM\r\nACTION:DISPLAY\r\nDESCRIPTION:Meeting\r\nTRIGGER:-PT10M\r\nEND:VALARM\r\n";
  }
  return text + "END:VEVENT\r\nEND:VCALENDAR\r\n";
}

// One client, whose user looks at the calendar while it comes for the first time.
class CalendarBench : public bench::PageBench {
 public:
  static inline std::string server;

 protected:
  // The view is started and its empty month painted before the clock runs, so the time holds the
  // synchronisation, the reload and the second painting, but not the start of the page.
  void TestBody() override {
    auto* const view = AddView<ui::CalendarView>({0, 0, 1300, 740});
    view->Start({});
    AwaitPaint(view, "document.querySelector('.fc-daygrid-day') ? 'an empty month' : null");
    const int64_t account = AddAccount("anna");
    // Counted before the account gets its server, as the wait below knows the new calendar by the
    // growth of this list.
    const size_t before = ui::CalendarCacheUtil::GetAllCalendars().size();
    const double seconds = bench::Measure([&] {
      entity::CalendarConfig config;
      config.host = server;
      cache::SetCalendarConfig(account, &config);
      const auto done = client_.Expect<qx::SyncCalendarCallback>();
      qx::FlowManager::GetInstance()->Get<qx::SyncCalendarFlowScheduler>()->Sync(account, done);
      Expect(!std::get<0>(done.Wait()), "Synchronising");
      // What the main window does when it hears of the end.
      ui::CalendarUtil::ReloadCalendars();
      // The page is asked to query again after the new calendar is in the list; asked earlier, it
      // could paint the month without it.
      Expect(test::RunUntil([&] { return ui::CalendarCacheUtil::GetAllCalendars().size() > before; }), "Listing");
      view->GetController()->NotifyQueryCalendars();
      // In JavaScript every() also holds for an empty list. That there are day cells at all was
      // established by the first AwaitPaint.
      AwaitPaint(view,
                 "[...document.querySelectorAll('.fc-daygrid-day')].every(day => day.querySelector('.fc-event')) ? 'a "
                 "full month' : null");
    });
    // The condition cannot come true, so this just lets the loop run for the given time. It stands
    // outside Measure and does not count.
    test::RunUntil([] { return false; }, 500);  // the picture comes a frame later
    test::SavePicture(view->GetWindow()->GetHandle(), "calendar");
    printf("%s%f\n", kPainted, seconds);
  }
};

// A new process for each round, so that nothing the client holds in memory helps the next one.
double MeasureOurs(const test::Radicale& server) {
  const test::TemporaryFolder folder;
  const std::string log = folder / "log";
  Expect(system((platform::GetProgramFile() + " " + server.address() + " >" + log).c_str()) == 0, "Our calendar");
  const std::string text = test::ReadText(log);
  const size_t found = text.find(kPainted);
  Expect(found != text.npos, "Measuring");
  // atof stops at the first character that is no part of a number, so whatever follows in the log
  // does no harm: "Painted after 1.250000" gives 1.25.
  return atof(text.c_str() + found + strlen(kPainted));
}

// The constructor writes the configuration and runs "discover", which has to come before Sync.
// Status and events lie in a folder of this object, so a new object downloads the whole calendar
// again.
class OtherClient {
 public:
  explicit OtherClient(const test::Radicale& server) {
    test::WriteText(folder_ / "config",
                    "[general]\nstatus_path = \"" + folder_ / "status" +
                        "\"\n[pair c]\na = \"far\"\nb = \"near\"\ncollections = null\n[storage far]\ntype = "
                        "\"caldav\"\nurl = \"http://" +
                        server.address() +
                        "/anna/office/\"\nusername = \"anna\"\npassword = \"secret\"\n[storage near]\ntype = "
                        "\"filesystem\"\nfileext = \".ics\"\npath = \"" +
                        folder_ / "events" + "\"\n");
    std::filesystem::create_directories(folder_ / "events");
    Run("discover");
  }
  void Sync() {
    Run("sync");
    Expect(std::distance(std::filesystem::directory_iterator(folder_ / "events"), {}) == kEvents, "vdirsyncer's copy");
  }

 private:
  void Run(const char* command) {
    // "yes" answers the questions of vdirsyncer. The shell returns the status of the last command
    // in a pipe, so the check sees that of vdirsyncer. The redirection of errors is simply part of
    // the string joined to the folder.
    const std::string text = "yes | vdirsyncer -c " + folder_ / "config" + " " + command + " >" + folder_ / "log 2>&1";
    Expect(system(text.c_str()) == 0, command);
  }

  const test::TemporaryFolder folder_;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc == 2) {
    // Set before the windows run, because TestBody reads it for the account.
    CalendarBench::server = argv[1];
    return bench::RunInWindows<CalendarBench>(argc, argv);
  }
  test::Radicale server;
  server.AddUser("anna", "secret");
  server.AddCalendar("/anna/office/");
  std::vector<std::pair<std::string, std::string>> files;
  for (int i = 0; i < kEvents; ++i) files.emplace_back("event" + std::to_string(i) + ".ics", MakeFile(i));
  server.Fill("/anna/office/", files);
  // This also checks the filling, as Sync expects 5,000 files.
  OtherClient(server).Sync();  // the server reads its files once

  std::vector<double> ours, other;
  for (int i = 0; i < kRounds; ++i) {
    ours.push_back(MeasureOurs(server));
    // Made outside Measure, so that writing the configuration and "discover" are not counted.
    OtherClient program(server);
    other.push_back(bench::Measure([&] { program.Sync(); }));
  }
  bench::Report("calendar", 0.3, {bench::Median(ours), bench::Median(other)}, 1, "s");
}
