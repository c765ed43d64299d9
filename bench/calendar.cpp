// A CalDAV calendar with 5,000 events on a local Radicale, from the first look at the server until the events of a
// month are ready for the page, against `vdirsyncer sync` of the same calendar.
// Links: engine_harness
#include <stdlib.h>

#include "bench/support.h"
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/frame/flow_manager.h"
#include "entity/ical_event_text.h"
#include "model/cache/accounts.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/event_instances.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/radicale.h"

namespace {

constexpr int kEvents = 5000, kRounds = 3;
constexpr int64_t kStart = 1'893'456'000, kHour = 3600;  // 2030

void Expect(bool right, const char* what) {
  if (right) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

// As they come from a calendar that was used for years: one in twenty repeats, one in five rings.
std::string MakeFile(int number) {
  const int64_t start = kStart + number * 2 * kHour;
  std::string text = "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:-//Other//Client\r\nBEGIN:VEVENT\r\nUID:event" +
                     std::to_string(number) + "\r\nDTSTAMP:20290101T000000Z\r\nDTSTART:" + ical::FormatUtc(start) +
                     "\r\nDTEND:" + ical::FormatUtc(start + kHour) + "\r\nSUMMARY:Meeting " + std::to_string(number) +
                     "\r\nLOCATION:Room 12\r\nDESCRIPTION:What we have to talk about\\, and who brings what along.\r\n";
  if (number % 20 == 0) text += "RRULE:FREQ=WEEKLY;COUNT=10\r\n";
  if (number % 5 == 0) {
    text += "BEGIN:VALARM\r\nACTION:DISPLAY\r\nDESCRIPTION:Meeting\r\nTRIGGER:-PT10M\r\nEND:VALARM\r\n";
  }
  return text + "END:VEVENT\r\nEND:VCALENDAR\r\n";
}

void BringHome(test::Client* client, const test::Radicale& server) {
  const int64_t account = test::AddOfflineAccount(client, "anna");
  entity::CalendarConfig config;
  config.host = server.address();
  cache::SetCalendarConfig(account, &config);
  const auto done = client->Expect<qx::SyncCalendarCallback>();
  qx::FlowManager::GetInstance()->Get<qx::SyncCalendarFlowScheduler>()->Sync(account, done);
  Expect(!std::get<0>(done.Wait()), "Synchronising");
  const auto month = client->OnDb([] {
    return shared::GetEventInstances({kStart + 60 * 24 * kHour, kStart + 102 * 24 * kHour});
  });
  Expect(month.size() > 500, "Reading the month");
}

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
    const std::string text = "yes | vdirsyncer -c " + folder_ / "config" + " " + command + " >" + folder_ / "log 2>&1";
    Expect(system(text.c_str()) == 0, command);
  }

  const test::TemporaryFolder folder_;
};

}  // namespace

int main() {
  test::Radicale server;
  server.AddUser("anna", "secret");
  server.AddCalendar("/anna/office/");
  std::vector<std::pair<std::string, std::string>> files;
  for (int i = 0; i < kEvents; ++i) files.emplace_back("event" + std::to_string(i) + ".ics", MakeFile(i));
  server.Fill("/anna/office/", files);
  OtherClient(server).Sync();  // the server reads its files once

  std::vector<double> ours, other;
  for (int i = 0; i < kRounds; ++i) {
    const test::TemporaryFolder profile;
    test::Client client(profile.path());
    ours.push_back(bench::Measure([&] { BringHome(&client, server); }));
    OtherClient program(server);
    other.push_back(bench::Measure([&] { program.Sync(); }));
  }
  bench::Report("calendar", 0.3, {bench::Median(ours), bench::Median(other)}, 1, "s");
}
