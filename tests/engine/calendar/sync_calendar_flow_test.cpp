/*
 * Runs the calendar synchronisation of one account against a local Radicale server and compares
 * what the server holds, what the database holds and what would be shown. A test usually puts
 * files on the server or changes stored events, calls Sync, and looks through ReadServer, Find and
 * Show. Where a fault is needed, an HTTP server stands between the two and answers some requests
 * itself. Some tests call steps such as StoreEvents, MergeCalendars or LeaveServer directly, to
 * fix an order that a full run would leave open. The recurring question is whose version survives,
 * and when the user must decide.
 */
#include "engine/calendar/sync_calendar_flow.h"

#include <gmock/gmock.h>

#include "engine/calendar/merge_calendars.h"
#include "engine/calendar/sync_calendar_flow_scheduler.h"
#include "engine/calendar/typed_servers.h"
#include "engine/frame/flow_manager.h"
#include "entity/ical_event_text.h"
#include "entity/reading_number.h"
#include "model/cache/accounts.h"
#include "model/lookup/calendar_sync_error.h"
#include "platform/base/ascii.h"
#include "platform/sockets/trust.h"
#include "protocol/config/local_config.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/text.h"
#include "storage/calendar/event_instances.h"
#include "tests/engine/asked_user.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/peers/proxy_server.h"
#include "tests/peers/radicale.h"
#include "tests/support/last_run.h"

namespace qx {
namespace {

const std::string kWork = "/anna/office/";

// The lines must end with a line break, since END:VEVENT follows at once. They may also close the
// event and open a second one, as long as the last is left open; that is how a series gets its
// moved dates. What comes before the event, such as a time zone, goes into the third argument.
std::string MakeFile(const std::string& uid, const std::string& lines, const std::string& more = "") {
  return "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nPRODID:-//Other//Client\r\n" + more + "BEGIN:VEVENT\r\nUID:" + uid +
         "\r\nDTSTAMP:20300101T000000Z\r\n" + lines + "END:VEVENT\r\nEND:VCALENDAR\r\n";
}

class SyncCalendarFlowTest : public testing::Test {
 protected:
  // The time zone is set before the client starts, because Show gives local times and the expected
  // texts count on Berlin, an hour ahead of UTC in January.
  SyncCalendarFlowTest() {
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    server_.AddUser("anna", "secret");
    // The name is handed over escaped for XML; the client has to show it as "Work & more".
    server_.AddCalendar(kWork, "Work &amp; more");
    client_.emplace(profile_.path());
    account_ = test::AddOfflineAccount(&*client_, "anna");
    UseServer(server_.address());
  }
  void UseServer(const std::string& host, const std::string& path = "") {
    entity::CalendarConfig config;
    config.host = host;
    config.path = path;
    cache::SetCalendarConfig(account_, &config);
  }

  // While the client synchronises with the one before.
  void TypeServer(test::Radicale* server) {
    // The server speaks TLS with a certificate of the tests' own authority, so the client must
    // know that authority before it tries the address.
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    TypedServers typed;
    typed.calendars = "localhost:" + std::to_string(server->StartTls());
    const auto done = client_->Expect<TypedServers::Callback>();
    typed.Try("anna", "secret", done);
    ASSERT_EQ(std::get<0>(done.Wait()).fault, TypedServers::kNone);
    const auto stored = client_->Expect<std::function<void(bool)>>();
    // This run still goes to the server before, and nobody waits for it. Store follows at once, so
    // it has to cope with a run that is under way; the tests rely on no event being lost in
    // between.
    FlowManager::GetInstance()->Get<SyncCalendarFlowScheduler>()->Sync(account_, {});
    typed.Store(account_, stored);
    ASSERT_TRUE(std::get<0>(stored.Wait()));
  }

  // The error's code; -1: none.
  int64_t Sync() {
    const auto done = client_->Expect<SyncCalendarCallback>();
    FlowManager::GetInstance()->Get<SyncCalendarFlowScheduler>()->Sync(account_, done);
    const shared::ErrorPtr error = std::get<0>(done.Wait());
    // 0 is an error as well: it is what a run returns while the user has to decide about lost
    // events. Success therefore needs a value of its own, and a test must not take 0 for it.
    return error ? static_cast<int64_t>(error->code) : -1;
  }

  // The assertions leave only this function, not the test that calls it. All four events lie at
  // the same hour, so tests count them rather than tell them apart by time.
  void FillCalendar() {
    for (const char* uid : {"a", "b", "c", "d"}) {
      server_.Put(kWork + uid + ".ics", MakeFile(uid, "DTSTART:20300107T080000Z\r\nDTEND:20300107T090000Z\r\n"));
    }
    ASSERT_EQ(Sync(), -1);
    ASSERT_EQ(Show().size(), 4u);
  }

  template <class Work>
  void Change(Work work) {
    // The work runs where the database is used and returns whether it succeeded. Several steps in
    // one call follow each other without a sync between them.
    ASSERT_TRUE(client_->OnDb([&] { return work(storage::GetCalendarProvider()); }));
  }
  std::vector<ical::CalendarMetaPtr> Calendars() {
    return client_->OnDb([&] {
      std::vector<ical::CalendarMetaPtr> calendars;
      storage::GetCalendarProvider()->GetCalendars(account_, storage::RowScope::kLive, &calendars);
      return calendars;
    });
  }
  ical::Event Find(const std::string& uid) {
    return client_->OnDb([&] {
      std::vector<ical::EventPtr> events;
      storage::GetCalendarProvider()->GetEventsByUid(account_, uid, &events);
      ical::Event event;
      // An event that is not found comes back with Id 0. Tests check for that, and others fill
      // such an event in and save it as a new one.
      if (events.empty()) return event;
      event.Id = events.front()->Id;
      // Only the id is taken from the search by UID; the event itself is then read by that id.
      storage::GetCalendarProvider()->GetEvent(&event);
      return event;
    });
  }
  // It goes into the first calendar of the account, so a sync must have brought one before.
  ical::Event MakeHere(const std::string& uid) {
    return {.CalendarId = Calendars().front()->Id, .Uid = uid, .DTStart = Time("20300107"), .AllDay = true};
  }
  // "01-07 09:00-10:30 Title", by the clock on this wall.
  std::vector<std::string> Show() {
    // Only January 2030 is looked at. Series that run on into later months appear with the dates
    // of this month, and an event outside it can be added without changing the count.
    const auto events = client_->OnDb([] { return shared::GetEventInstances({Time("20300101"), Time("20300201")}); });
    std::vector<std::string> shown;
    for (const shared::EventInstances& event : events) {
      for (const shared::EventInstance& instance : event.instances) {
        const auto start = platform::ToLocal(instance.start * 1000), end = platform::ToLocal(instance.end * 1000);
        char text[64];
        snprintf(text, sizeof(text), "%02d-%02d %02d:%02d-%02d-%02d %02d:%02d ", start.month, start.day, start.hour,
                 start.minute, end.month, end.day, end.hour, end.minute);
        shown.push_back(text + event.event->Summary);
      }
    }
    // Sorted by the text, which begins with the month and day, so the order in which events are
    // stored does not matter.
    std::ranges::sort(shown);
    return shown;
  }
  static int64_t Time(const char* text) { return ical::ParseTimeText(text, "").value(); }
  std::string ReadServer(const std::string& uid) { return server_.Get(kWork + uid + ".ics"); }
  // To the server, for one that stands between.
  test::HttpAnswer PassOn(const test::HttpRequest& request) const {
    std::vector<std::string> headers;
    // Only these four headers reach the server. If-Match and If-None-Match have to be among them,
    // or the server could not notice that a file has changed since the client read it.
    for (const char* name : {"Depth", "If-Match", "If-None-Match", "Content-Type"}) {
      const std::string value = request.Header(platform::ToLowerAscii(name));
      if (!value.empty()) headers.push_back(name + (": " + value));
    }
    test::HttpAnswer answer = server_.Ask(request.method, request.target, request.body, headers);
    // Of the answer's headers only these four kinds are kept. ETag matters most, as it tells the
    // client which version it has; a test that needs another header to pass has to add it here.
    std::erase_if(answer.headers, [](const std::string& line) {
      return !line.starts_with("ETag") && !line.starts_with("Allow") && !line.starts_with("DAV") &&
             !line.starts_with("Location");
    });
    return answer;
  }
  static void ExpectLines(const std::string& text, std::initializer_list<const char*> lines) {
    for (const char* line : lines) EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text;
  }

  // The client is declared last of the three, so it is destroyed before the server and the folder
  // that it uses.
  const test::TemporaryFolder profile_;
  test::Radicale server_;
  std::optional<test::Client> client_;
  int64_t account_ = 0;
};

// The name of the zone is not one from the usual database, so the offset can come only from the
// rules given here. In January the standard time holds: 09:00 at -0500 is 14:00 UTC and 15:00 in
// Berlin.
constexpr char kNewYork[] =
    "BEGIN:VTIMEZONE\r\nTZID:New York office\r\nBEGIN:STANDARD\r\nDTSTART:20071104T020000\r\n"
    "TZOFFSETFROM:-0400\r\nTZOFFSETTO:-0500\r\nRRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=1SU\r\nEND:STANDARD\r\n"
    "BEGIN:DAYLIGHT\r\nDTSTART:20070311T020000\r\nTZOFFSETFROM:-0500\r\nTZOFFSETTO:-0400\r\n"
    "RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=2SU\r\nEND:DAYLIGHT\r\nEND:VTIMEZONE\r\n";

TEST_F(SyncCalendarFlowTest, EventsOfAnotherClientComeAndGoBackAsTheyWere) {
  // Four days from the 7th, of which the 8th is left out and the 9th moves from 08:00 to 14:00
  // UTC. In Berlin this gives the 7th at 09:00, the 9th at 15:00 and the 10th at 09:00.
  const std::string series =
      "DTSTART:20300107T080000Z\r\nDTEND:20300107T090000Z\r\nRRULE:FREQ=DAILY;COUNT=4\r\n"
      "EXDATE:20300108T080000Z\r\nSUMMARY:Series\r\nEND:VEVENT\r\nBEGIN:VEVENT\r\nUID:series\r\n"
      "DTSTAMP:20300101T000000Z\r\nRECURRENCE-ID:20300109T080000Z\r\nDTSTART:20300109T140000Z\r\n"
      "DTEND:20300109T150000Z\r\nSUMMARY:Moved\r\n";
  const struct {
    const char* uid;
    std::string lines, zone;
  } events[] = {
      {"single", "DTSTART:20300107T120000Z\r\nDTEND:20300107T133000Z\r\nSUMMARY:Single\r\nX-ROOM;A=b:12\r\n", ""},
      {"day", "DTSTART;VALUE=DATE:20300112\r\nDTEND;VALUE=DATE:20300113\r\nSUMMARY:Day\r\n", ""},
      {"days", "DTSTART:20300114T170000Z\r\nDTEND:20300116T080000Z\r\nSUMMARY:Days\r\n", ""},
      {"york",
       "DTSTART;TZID=New York office:20300118T090000\r\nDTEND;TZID=New York office:20300118T100000\r\n"
       "RRULE:FREQ=MONTHLY;COUNT=9\r\nSUMMARY:York\r\n",
       kNewYork},
      {"series", series, ""},
  };
  for (const auto& event : events)
    server_.Put(kWork + event.uid + ".ics", MakeFile(event.uid, event.lines, event.zone));
  ASSERT_EQ(Sync(), -1);
  ASSERT_EQ(Calendars().size(), 1u);
  EXPECT_EQ(Calendars()[0]->DisplayName, "Work & more");
  const std::vector<std::string> shown = {"01-07 09:00-01-07 10:00 Series", "01-07 13:00-01-07 14:30 Single",
                                          "01-09 15:00-01-09 16:00 Moved",  "01-10 09:00-01-10 10:00 Series",
                                          "01-12 00:00-01-13 00:00 Day",    "01-14 18:00-01-16 09:00 Days",
                                          "01-18 15:00-01-18 16:00 York"};
  EXPECT_EQ(Show(), shown);

  // Changes only the location of each event and then demands every line of the file as it was put
  // there. Properties that the client has no use for, such as X-ROOM with its parameter, and the
  // exact spelling of times and zones must therefore survive an upload.
  const auto change_all = [&](const std::string& room) {
    for (const auto& event : events) {
      ical::Event changed = Find(event.uid);
      changed.Location = room;
      Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&changed, true); });
    }
    ASSERT_EQ(Sync(), -1);
    for (const auto& event : events) {
      const std::string text = ReadServer(event.uid);
      EXPECT_NE(text.find("LOCATION:" + room), std::string::npos) << text;
      // The split is at the line feed and the trimming takes the carriage return, so a line is
      // found whatever comes before or after it.
      for (const std::string_view line : shared::SplitAndTrim(event.lines, '\n')) {
        EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text;
      }
    }
  };
  change_all("Room 7");
  ExpectLines(ReadServer("york"), {"BEGIN:VTIMEZONE", "TZOFFSETTO:-0500"});
  EXPECT_EQ(Show(), shown);
  // Another run without changes must not shift the times by what the client has itself uploaded.
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(Show(), shown);

  // In Tokyo 08:00 UTC is 17:00, but the event of a whole day keeps its date and runs from
  // midnight to midnight. The upload that follows must still contain the old lines, so the local
  // zone may not leak into the files.
  setenv("TZ", "Asia/Tokyo", 1);  // the computer travels
  tzset();
  const std::vector<std::string> shown_there = {"01-07 17:00-01-07 18:00 Series", "01-07 21:00-01-07 22:30 Single",
                                                "01-09 23:00-01-10 00:00 Moved",  "01-10 17:00-01-10 18:00 Series",
                                                "01-12 00:00-01-13 00:00 Day",    "01-15 02:00-01-16 17:00 Days",
                                                "01-18 23:00-01-19 00:00 York"};
  EXPECT_EQ(Show(), shown_there);
  change_all("Room 8");
  EXPECT_EQ(Show(), shown_there);
}

TEST_F(SyncCalendarFlowTest, WhatTheUserDoesGoesToTheServerAlsoLater) {
  ASSERT_EQ(Sync(), -1);
  // The changes below are made while no server answers, and have to wait in the database until one
  // does.
  UseServer("127.0.0.1:1");  // offline
  const int64_t calendar = Calendars().at(0)->Id;
  const auto add = [&](const std::string& uid, const std::string& rule) {
    ical::Event event{.CalendarId = calendar,
                      .Uid = uid,
                      .Summary = "Mine",
                      .DTStart = Time("20300107T080000Z"),
                      .DTEnd = Time("20300107T090000Z"),
                      .TimeZone = "Europe/Berlin",
                      .RRule = rule};
    Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
    return event.Id;
  };
  add("single", "");
  // The file name has to be made from this UID so that it neither leaves the calendar's folder nor
  // breaks the address. The listing below finds three files in that folder, one for each event.
  add("../../bert/?#<&", "");  // as a stranger's invitation may name it
  const int64_t series = add("series", "FREQ=DAILY;COUNT=4");
  Change([&](storage::CalendarProvider*) {
    constexpr int64_t kDay = 86400, kHour = 3600;
    const int64_t start = Time("20300107T080000Z");
    // The second date, on the 8th, is deleted and the third moves by six hours, from 08:00 to
    // 14:00 UTC. That is 15:00 in Berlin, the T150000 looked for on the server.
    return shared::DeleteEventInstance(series, 1, start + kDay) &&
           shared::ModifyEventInstance(series, {start + 2 * kDay, start + 2 * kDay + kHour},
                                       {start + 2 * kDay + 6 * kHour, start + 2 * kDay + 7 * kHour});
  });
  const std::vector<std::string> shown = Show();
  // One date for each of the two single events and three of the series, which has four less the
  // deleted one.
  EXPECT_EQ(shown.size(), 5u);
  EXPECT_NE(Sync(), -1);
  // A run that fails must leave the user's changes visible.
  EXPECT_EQ(Show(), shown);

  UseServer(server_.address());
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(server_.List(kWork).size(), 3u);
  ExpectLines(ReadServer("single"), {"DTSTART;TZID=Europe/Berlin:20300107T090000", "BEGIN:VTIMEZONE"});
  ExpectLines(ReadServer("series"), {"RRULE:FREQ=DAILY;COUNT=4", "EXDATE", "RECURRENCE-ID", "T150000"});
  EXPECT_EQ(Show(), shown);

  Change([&](storage::CalendarProvider* provider) { return provider->RemoveEvent(series); });
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(server_.List(kWork).size(), 2u);
  EXPECT_EQ(Show().size(), 2u);
}

TEST_F(SyncCalendarFlowTest, ChangesOfBothSidesAreJoined) {
  const std::string lines = "DTSTART:20300107T120000Z\r\nDTEND:20300107T130000Z\r\nX-ROOM:1\r\nSUMMARY:";
  const std::string series = "Old\r\nRRULE:FREQ=DAILY;COUNT=4\r\n";
  // Four cases: "both" is changed on each side, "mine" only here, "gone" is only deleted on the
  // server, and "kept" is changed here and deleted there.
  for (const char* uid : {"both", "gone", "mine", "kept"})
    server_.Put(kWork + uid + ".ics", MakeFile(uid, lines + series));
  ASSERT_EQ(Sync(), -1);
  const int64_t id = Find("both").Id;
  for (const char* uid : {"both", "mine", "kept"}) {
    ical::Event event = Find(uid);
    event.Summary = "Here";
    Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  }
  constexpr int64_t kDay = 86400, kHour = 3600;
  const int64_t start = Time("20300107T120000Z");
  Change([&](storage::CalendarProvider*) {
    // Moves the second date of the series by an hour here, while the server's new version leaves
    // out the third. As they concern different dates, both have to be in the result.
    return shared::ModifyEventInstance(id, {start + kDay, start + kDay + kHour},
                                       {start + kDay + kHour, start + kDay + 2 * kHour});
  });
  // The title is still the old one in this version, so it counts as unchanged there and the one
  // typed here wins without a conflict.
  server_.Put(kWork + "both.ics", MakeFile("both", lines + series + "LOCATION:Room 9\r\nEXDATE:20300109T120000Z\r\n"));
  server_.Delete(kWork + "gone.ics");
  server_.Delete(kWork + "kept.ics");
  ASSERT_EQ(Sync(), -1);
  ExpectLines(ReadServer("both"), {"SUMMARY:Here", "LOCATION:Room 9", "EXDATE", "RECURRENCE-ID", "X-ROOM:1"});
  EXPECT_EQ(Find("both").Location, "Room 9");
  EXPECT_EQ(Find("both").Id, id);  // a window may show it
  ExpectLines(ReadServer("mine"), {"SUMMARY:Here"});
  EXPECT_EQ(Find("gone").Id, 0);
  ExpectLines(ReadServer("kept"), {"SUMMARY:Here"});  // what somebody still works on is not deleted
  const std::vector<std::string> shown = Show();
  // After the merge both sides agree, and a further run finds nothing to change.
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(Show(), shown);
}

TEST_F(SyncCalendarFlowTest, MovedDatesOfTwoDevicesAreAllThere) {
  // Ends the event before and begins another with the same UID, so a moved date can follow the
  // series in one file.
  const std::string next = "END:VEVENT\r\nBEGIN:VEVENT\r\nUID:u\r\n";
  const auto move = [&](const std::string& day, const std::string& hour) {
    return next + "RECURRENCE-ID:203001" + day + "T080000Z\r\nDTSTART:203001" + day + "T" + hour +
           "0000Z\r\nDTEND:203001" + day + "T" + hour + "3000Z\r\n";
  };
  const std::string series = "DTSTART:20300107T080000Z\r\nDTEND:20300107T083000Z\r\nRRULE:FREQ=DAILY;COUNT=5\r\n";
  const auto put = [&](const std::string& lines) { server_.Put(kWork + "u.ics", MakeFile("u", lines)); };
  put(series + move("10", "14"));
  ASSERT_EQ(Sync(), -1);
  // The new moved date stands before the one already known, so the client must match them by
  // RECURRENCE-ID and not by their place in the file.
  put(series + move("08", "12") + move("10", "14"));
  ASSERT_EQ(Sync(), -1);
  const auto get_hours = [&] {
    std::string hours;
    // From "01-07 09:00-..." this takes "07 09:", the day and the hour at which the date begins.
    for (const std::string& line : Show()) hours += line.substr(3, 6) + " ";
    return hours;
  };
  EXPECT_EQ(get_hours(), "07 09: 08 13: 09 09: 10 15: 11 09: ");

  const int64_t calendar = Calendars().front()->Id;
  // Here the whole series moves, meanwhile another device moves one date of it and deletes another.
  Change([&](storage::CalendarProvider* provider) {
    std::vector<ical::EventPtr> events;
    if (!provider->GetEventFile(calendar, "u", &events)) return false;
    for (const ical::EventPtr& event : events) {
      (event->RecurrenceID == 0 ? event->DTStart : event->RecurrenceID) += 3600;
      if (event->RecurrenceID == 0) event->DTEnd += 3600;
      if (!provider->SaveEvent(event.get(), true)) return false;
    }
    return true;
  });
  // The other device still names the dates by the old start, 08:00. Since the series now begins at
  // 09:00, its changes can be joined only if their names move by the same hour, as the lines
  // checked at the end show.
  put(series + "EXDATE:20300111T080000Z\r\n" + move("09", "16") + move("08", "12") + move("10", "14"));
  // The second round shows that the joined series is stable. The 7th moves to 10:00 local time,
  // the three moved dates keep their own hours, and the 11th is gone.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(Sync(), -1);
    EXPECT_EQ(get_hours(), "07 10: 08 13: 09 17: 10 15: ");
  }
  ExpectLines(ReadServer("u"), {"RECURRENCE-ID:20300109T090000Z", "EXDATE:20300111T090000Z"});
}

// The user has changed the title and accepted; somebody else has changed the title, too, or has made the event himself.
TEST_F(SyncCalendarFlowTest, WhatBothSidesHaveChangedIsTheUsers) {
  const auto make = [](const char* uid, const char* title) {
    return MakeFile(uid, std::string("DTSTART:20300107T120000Z\r\nDTEND:20300107T130000Z\r\n"
                                     "ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:anna@x\r\nSUMMARY:") +
                             title + "\r\n");
  };
  server_.Put(kWork + "changed.ics", make("changed", "Old"));
  ASSERT_EQ(Sync(), -1);
  const int64_t calendar = Calendars().at(0)->Id;
  // "changed" is known to both sides, "new" is made on each side without the other's knowledge,
  // and "renamed" is about to arrive under a file name that does not come from its UID.
  for (const char* uid : {"changed", "new", "renamed"}) {
    ical::Calendar file;
    ASSERT_TRUE(file.Parse(make(uid, "Here")));
    ical::Event event = *file.events.at(0);
    // For the two that are not stored yet this is 0, so they are saved as new events.
    event.Id = Find(uid).Id;
    event.CalendarId = calendar;
    event.attendees.at(0).Status = ical::kAccepted;
    Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  }
  for (const char* uid : {"changed", "new"}) server_.Put(kWork + uid + ".ics", make(uid, "There"));
  Change([&](storage::CalendarProvider*) {
    // Stored directly, without a run, because only the arrival of the file matters here. The UID
    // has to lead to the event of the user, although the path is another one.
    return StoreEvents(calendar, {{kWork + "other-name.ics", {.etag = "e", .text = make("renamed", "There")}}});
  });
  ExpectLines(Find("renamed").ToICalString(), {"SUMMARY:Here", "PARTSTAT=ACCEPTED"});
  // The server never had this file, so the event is taken out before the run that compares the
  // other two.
  Change([&](storage::CalendarProvider* provider) { return provider->DeleteEventsByUid(calendar, "renamed"); });
  ASSERT_EQ(Sync(), -1);
  for (const char* uid : {"changed", "new"}) {
    // The user's title wins and the other one is kept in the description, so neither text is lost.
    // The acceptance survives although both files on the server still say NEEDS-ACTION.
    ExpectLines(ReadServer(uid), {"SUMMARY:Here", "DESCRIPTION:There", "PARTSTAT=ACCEPTED"});
    EXPECT_EQ(Find(uid).Summary, "Here");
  }
}

// Somebody has put it into a calendar that the user shares.
TEST_F(SyncCalendarFlowTest, AnEventThatHasEndedTheClientIsLeftOut) {
  const std::string bad = MakeFile("bad", "DTSTART:20300107T120000Z\r\n");
  // Sets up the marks in the profile as if the last run had ended while it read this very text.
  // The number is made from the text, so the same string has to be stored below.
  test::BeginAfterCrash(profile_ / "marks", entity::GetReadingNumber(bad));
  server_.Put(kWork + "good.ics", MakeFile("good", "DTSTART:20300107T120000Z\r\n"));
  ASSERT_EQ(Sync(), -1);
  const int64_t calendar = Calendars().at(0)->Id;
  Change([&](storage::CalendarProvider*) {
    // Both come in one call, which shows that the event left out does not hold up its neighbour.
    return StoreEvents(calendar,
                       {{kWork + "bad.ics", {.etag = "e", .text = bad}},
                        {kWork + "fine.ics", {.etag = "e", .text = MakeFile("fine", "DTSTART:20300108\r\n")}}});
  });
  EXPECT_EQ(Find("bad").Id, 0);
  EXPECT_NE(Find("fine").Id, 0);
}

// The server has taken what was sent, and the client has not heard of it. What the user does next holds.
TEST_F(SyncCalendarFlowTest, ALostAnswerUndoesNothing) {
  std::atomic<bool> broken = false;
  const test::HttpServer between([&](const test::HttpRequest& request) {
    test::HttpAnswer answer = PassOn(request);
    // The server has already taken the file when the answer is replaced by one that says nothing,
    // so the client cannot tell whether its upload arrived.
    if (broken && request.method == "PUT") answer.talk = [](test::Peer&) {};
    return answer;
  });
  UseServer("127.0.0.1:" + std::to_string(between.port()));
  ASSERT_EQ(Sync(), -1);
  const int64_t calendar = Calendars().at(0)->Id;
  const auto save = [&](const char* uid, const char* title) {
    ical::Event event = Find(uid);
    event.CalendarId = calendar;
    event.Uid = uid;
    // Title and description are the same on purpose. If the client took its own lost upload for
    // somebody else's change, the merge would put the title from the server into the description.
    event.Summary = event.Description = title;
    event.DTStart = Time("20300107T080000Z");
    Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  };
  const auto lose_answer = [&] {
    broken = true;
    EXPECT_NE(Sync(), -1);
    broken = false;
  };
  // The first round uploads an event that the server does not know, the second changes one that it
  // has; each goes through a lost answer.
  for (const char* const title : {"Second", "Third"}) {  // one is new there, the other changed
    save("kept", "First");
    lose_answer();
    ExpectLines(ReadServer("kept"), {"SUMMARY:First"});
    save("kept", title);
    ASSERT_EQ(Sync(), -1);
    // The line break at the end belongs to the check: it rules out that anything has been added
    // behind the title.
    ExpectLines(ReadServer("kept"), {(std::string("DESCRIPTION:") + title + "\r\n").c_str()});
    EXPECT_EQ(Find("kept").Summary, title);
  }
  save("deleted", "First");
  lose_answer();
  ExpectLines(ReadServer("deleted"), {"SUMMARY:First"});
  const int64_t deleted = Find("deleted").Id;
  Change([&](storage::CalendarProvider* provider) { return provider->RemoveEvent(deleted); });
  ASSERT_EQ(Sync(), -1);
  // Only "kept" is left. The client deletes the other one on the server too, although it never
  // heard that its upload had arrived.
  EXPECT_EQ(server_.List(kWork).size(), 1u);
  EXPECT_EQ(Show().size(), 1u);
}

// What one calendar or one event meets at the server is no matter of the others. It is told, and tried again.
TEST_F(SyncCalendarFlowTest, WhatIsRefusedStopsNothingElse) {
  const std::string lines = "DTSTART:20300107T120000Z\r\nDTEND:20300107T130000Z\r\nSUMMARY:There\r\n";
  server_.AddCalendar("/anna/broken/", "Broken");
  server_.Put("/anna/broken/b.ics", MakeFile("b", lines));
  server_.Put(kWork + "old.ics", MakeFile("old", lines));
  std::map<std::string, int> faults;  // by method and path
  const test::HttpServer between([&](const test::HttpRequest& request) {
    const auto fault = faults.find(request.method + " " + request.target);
    // A request named in the map never reaches the server, so what it would have done there has
    // not happened.
    if (fault != faults.end()) return test::HttpAnswer{.code = fault->second, .body = "no"};
    return PassOn(request);
  });
  UseServer("127.0.0.1:" + std::to_string(between.port()));
  faults = {{"REPORT /anna/broken/", 503}};
  // The error of one calendar is returned although the other one has been read in the same run.
  EXPECT_EQ(Sync(), 503);
  EXPECT_NE(Find("old").Id, 0);
  EXPECT_EQ(Find("b").Id, 0);

  const int64_t calendar = Find("old").CalendarId;
  for (const char* uid : {"full", "fits"}) {
    Change([&](storage::CalendarProvider* provider) {
      ical::Event event{.CalendarId = calendar, .Uid = uid, .Summary = "Mine", .DTStart = Time("20300107T080000Z")};
      return provider->SaveEvent(&event, true);
    });
  }
  server_.Put(kWork + "new.ics", MakeFile("new", lines));
  // Replaces the whole map, so the fault of the broken calendar is over and its event arrives in
  // this run.
  faults = {{"PUT " + kWork + "full.ics", 507}};
  EXPECT_EQ(Sync(), 507);
  EXPECT_NE(ReadServer("fits"), "");
  EXPECT_NE(Find("new").Id, 0) << "what others have entered comes all the same";
  EXPECT_NE(Find("b").Id, 0);
  faults.clear();
  // The refused event has stayed marked for upload and goes out without another edit by the user.
  EXPECT_EQ(Sync(), -1);
  EXPECT_NE(ReadServer("full"), "");
}

// It says no tag for what it takes, and the connection breaks before the event is read again.
TEST_F(SyncCalendarFlowTest, WhatIsEditedAfterAnUploadWithoutAnAnswerIsNotLost) {
  std::atomic<bool> broken = false;
  const test::HttpServer between([&](const test::HttpRequest& request) {
    // The upload itself still succeeds; only the reading afterwards fails. With the ETag removed
    // from the answer, the client then does not know the version that its own upload has made.
    if (broken && request.method == "REPORT") return test::HttpAnswer{.code = 503, .body = "no"};
    test::HttpAnswer answer = PassOn(request);
    const auto is_tag = [](const std::string& line) { return line.starts_with("ETag"); };
    if (request.method == "PUT") std::erase_if(answer.headers, is_tag);
    return answer;
  });
  UseServer("127.0.0.1:" + std::to_string(between.port()));
  ASSERT_EQ(Sync(), -1);
  ical::Event event{.CalendarId = Calendars().at(0)->Id, .Uid = "mine", .DTStart = Time("20300107T080000Z")};
  const auto save = [&](const char* title) {
    event.Summary = title;
    Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  };
  save("First");
  broken = true;
  EXPECT_EQ(Sync(), 503);
  ExpectLines(ReadServer("mine"), {"SUMMARY:First"});
  event = Find("mine");
  save("Second");
  broken = false;
  // The server still has "First". Taking that for news from others would overwrite what the user
  // typed after the upload, so the second title has to win on both sides.
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(Find("mine").Summary, "Second");
  ExpectLines(ReadServer("mine"), {"SUMMARY:Second"});
}

// It keeps its own version, and the user's stays here until he has decided.
TEST_F(SyncCalendarFlowTest, ARefusedChangeIsTold) {
  server_.Put(kWork + "a.ics", MakeFile("a", "DTSTART:20300107T120000Z\r\nSUMMARY:There\r\n"));
  const test::HttpServer between([&](const test::HttpRequest& request) {
    return request.method == "PUT" ? test::HttpAnswer{.code = 403, .body = "no"} : PassOn(request);
  });
  UseServer("127.0.0.1:" + std::to_string(between.port()));
  ASSERT_EQ(Sync(), -1);
  ical::Event event = Find("a");
  event.Summary = "Here";
  Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  EXPECT_EQ(Sync(), 403);
  EXPECT_EQ(ui::GetCalendarSyncErrorSource(account_), "refused");
  // The id leads to the event that the server has refused, so the user can be shown which one it
  // is.
  EXPECT_EQ(ui::GetRefusedEvent(account_), event.Id);
  EXPECT_EQ(Find("a").Summary, "Here");
  // Gives up the change made here. The next run then has nothing to upload, so it meets no refusal
  // and brings back the server's version.
  Change([&](storage::CalendarProvider*) { return DropEdits(event.Id); });
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(Find("a").Summary, "There");
}

// It may have lost them, or somebody has tidied up on his phone: only the user knows.
TEST_F(SyncCalendarFlowTest, WhoMissesAllEventsIsNotGivenThemUnasked) {
  FillCalendar();
  const auto decide = [&](bool restore) {
    // True sends the lost events to the server again, false deletes them here as well.
    Change([&](storage::CalendarProvider*) { return DecideLoss(account_, restore); });
  };
  const auto empty = [&] {
    for (const std::string& path : server_.List(kWork)) server_.Delete(path);
  };
  empty();
  server_.Put(kWork + "late.ics", MakeFile("late", "DTSTART:20300108T080000Z\r\nDTEND:20300108T090000Z\r\n"));
  // The first round asks, and the second, with a new client on the same profile, must ask again.
  // Each sees the four old events and the late one, while the server has only the late one.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(Sync(), 0);
    EXPECT_EQ(Show().size(), 5u) << "nothing goes, and what is new comes";
    EXPECT_EQ(server_.List(kWork).size(), 1u);
    client_.reset();  // the question outlives a restart
    client_.emplace(profile_.path());
    UseServer(server_.address());
  }
  decide(true);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(Sync(), -1);
  // The four that were sent again and the late one.
  EXPECT_EQ(server_.List(kWork).size(), 5u);
  empty();
  ASSERT_EQ(Sync(), 0);
  decide(false);
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(Show().size(), 0u);
}

TEST_F(SyncCalendarFlowTest, WhoMissesAllCalendarsIsNotGivenThemUnasked) {
  // The second round fills the calendar again under the same path, so each answer is tried from
  // four stored events.
  for (const bool restore : {true, false}) {
    FillCalendar();
    // The whole calendar goes this time, not only its files. The new one has no events, and its
    // presence alone must not make the loss look intended.
    server_.Delete(kWork);
    server_.AddCalendar("/anna/new/", "New");
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(Sync(), 0);
      EXPECT_EQ(Show().size(), 4u);
    }
    Change([&](storage::CalendarProvider*) { return DecideLoss(account_, restore); });
    for (int i = 0; i < 2; ++i) ASSERT_EQ(Sync(), -1);
    EXPECT_EQ(Show().size(), restore ? 4u : 0u);
    // The calendar has been made again at its old path, with its events in it.
    if (restore) EXPECT_EQ(server_.List(kWork).size(), 4u);
    // An empty calendar disappears without a question, so this run ends without an error.
    server_.Delete("/anna/new/");
    ASSERT_EQ(Sync(), -1);
  }
}

// It waits for the next run when another device deletes its calendar.
TEST_F(SyncCalendarFlowTest, WhatHasNotBeenSentDoesNotGoWithItsCalendar) {
  // One calendar remains, so this is not the case in which all are gone. The question comes
  // because an event here has not been uploaded yet.
  server_.AddCalendar("/anna/other/");
  server_.Put(kWork + "a.ics", MakeFile("a", "DTSTART:20300107T080000Z\r\nDTEND:20300107T090000Z\r\n"));
  ASSERT_EQ(Sync(), -1);
  ical::Event event = MakeHere("here");
  Change([&](storage::CalendarProvider* provider) { return provider->SaveEvent(&event, true); });
  server_.Delete(kWork);
  ASSERT_EQ(Sync(), 0);
  EXPECT_EQ(Show().size(), 2u);
  Change([&](storage::CalendarProvider*) { return DecideLoss(account_, true); });
  ASSERT_EQ(Sync(), -1);
  // The event that the server once had and the one it never saw both arrive.
  EXPECT_EQ(server_.List(kWork).size(), 2u);
}

// The old one may be gone for good. The user may have taken his events along, under other names.
TEST_F(SyncCalendarFlowTest, NothingIsLostOnTheWayToAnotherServer) {
  const std::string when = "DTSTART:20300107T080000Z\r\nDTEND:20300107T090000Z\r\n";
  for (const char* uid : {"moved", "left", "edited"}) server_.Put(kWork + uid + ".ics", MakeFile(uid, when));
  // In the first round the new server has a calendar at the same path as the old one, in the
  // second at another, so that its calendar has to be made there.
  for (const std::string& there : {"/anna/office/", "/anna/home/"}) {
    SCOPED_TRACE(there);
    if (there != kWork) {  // back to the first one, as it was
      Change([&](storage::CalendarProvider* provider) { return provider->DeleteAccountCalendars(account_); });
    }
    UseServer(server_.address());
    // Without this the second round would still go to the folder found on the server before.
    cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.CalendarHomeSet.clear(); });
    ASSERT_EQ(Sync(), -1);
    ASSERT_EQ(Show().size(), 3u);
    ical::Event edited = Find("edited"), made = MakeHere("made");
    edited.Summary = "Edited";
    Change([&](storage::CalendarProvider* provider) {
      return provider->SaveEvent(&edited, true) && provider->SaveEvent(&made, true) &&
             provider->WillUpload({std::make_shared<ical::Event>(made)}, "/old/made.ics");  // and nobody answered
    });

    test::Radicale other;
    other.AddUser("anna", "secret");
    other.AddCalendar(there);
    // The same event under another file name. In the first round it has to be recognised by its
    // UID, so that four files remain and not five.
    other.Put(there + "otherwise.ics", MakeFile("moved", when));
    TypeServer(&other);

    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Sync(), 0);
      // In the second round the copy in the other calendar may be shown as well, hence at least
      // four.
      EXPECT_GE(Show().size(), 4u);
    }
    Change([&](storage::CalendarProvider*) { return DecideLoss(account_, true); });
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Sync(), -1);
    // "moved", "left", "edited" and "made". In the second round all four are uploaded to the
    // calendar that is made at the old path.
    EXPECT_EQ(other.List(kWork).size(), 4u);
    EXPECT_NE(other.Get(kWork + "edited.ics").find("Edited"), std::string::npos);
  }
}

// A few more than are stored at once: so few would go without a question.
TEST_F(SyncCalendarFlowTest, WhatHasJustArrivedStaysOnTheWayToAnotherServer) {
  ASSERT_EQ(Sync(), -1);
  EventFiles files;
  for (int i = 0; i < 253; ++i) {
    const std::string uid = std::to_string(i);
    files[kWork + uid + ".ics"] = {.etag = "e", .text = MakeFile(uid, "DTSTART;VALUE=DATE:20300107\r\n")};
  }
  const auto stored = client_->Expect<std::function<void(bool)>>();
  const int64_t calendar = Calendars().front()->Id;
  Change([&](storage::CalendarProvider*) {
    // StoreAnswer reports through its callback, which is waited for only after this call. The
    // server is thus left while part of the files may still have to be stored, and those that
    // arrive late must be treated like the first ones.
    StoreAnswer(calendar, std::move(files), stored);
    return LeaveServer(account_);
  });
  EXPECT_TRUE(std::get<0>(stored.Wait()));
  // The calendar on the server is empty, so all 253 events are missing there.
  EXPECT_EQ(Sync(), 0) << "the user is asked";
  EXPECT_EQ(Show().size(), 253u);
}

TEST_F(SyncCalendarFlowTest, WhoTakesTheOldServerBackHasAllAsBefore) {
  FillCalendar();
  test::Radicale other;
  other.AddUser("anna", "secret");
  other.AddCalendar("/anna/empty/");
  TypeServer(&other);
  // The other server's only calendar is empty, so the four events count as lost there and the
  // question is open when the first server returns.
  ASSERT_EQ(Sync(), 0);
  ASSERT_EQ(ui::GetCalendarSyncErrorSource(account_), "lost");
  TypeServer(&server_);
  EXPECT_EQ(ui::GetCalendarSyncErrorSource(account_), "") << "the answer would concern all events";
  // All four events are on this server unchanged, so they have to be matched with their files
  // again; nothing is uploaded twice and nothing is asked.
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(Show().size(), 4u);
  EXPECT_EQ(server_.List(kWork).size(), 4u);
}

// The new server has the calendar, and has not said yet what lies in it.
TEST_F(SyncCalendarFlowTest, WhatIsNotComparedYetKeepsItsEdits) {
  FillCalendar();
  ical::Event edited = Find("a");
  edited.Summary = "Edited";
  const std::string collection = Calendars().front()->CollectionName;
  Change([&](storage::CalendarProvider* provider) {
    // All steps run in one call, so no answer of the server comes between them. "Delete" may
    // remove the three events that the old server had, but the edited one has not been compared
    // with the new server and its edit exists only here.
    return provider->SaveEvent(&edited, true) && LeaveServer(account_) &&
           MergeCalendars(account_, {{.collection = collection}}, {}) && DecideLoss(account_, false);
  });
  EXPECT_EQ(Show(), std::vector<std::string>{"01-07 09:00-01-07 10:00 Edited"});
}

TEST_F(SyncCalendarFlowTest, WhatWaitsForTheUserDoesNotGoWithItsCalendar) {
  server_.AddCalendar("/anna/other/");
  FillCalendar();
  // First only the events go, and the question is asked while the calendar is still listed. That
  // the calendar then goes too must not be taken as the answer to it.
  for (const char* uid : {"a", "b", "c", "d"}) server_.Delete(kWork + uid + ".ics");
  ASSERT_EQ(Sync(), 0);
  server_.Delete(kWork);
  EXPECT_EQ(Sync(), 0);
  EXPECT_EQ(Show().size(), 4u);
}

// The next answer, about another calendar, must not concern it.
TEST_F(SyncCalendarFlowTest, ACalendarThatComesBackUnchangedWaitsForNobody) {
  FillCalendar();
  Change(
      [&](storage::CalendarProvider*) { return MergeCalendars(account_, {{.collection = "other"}}, {}).has_value(); });
  ASSERT_EQ(Sync(), -1);
  Change([&](storage::CalendarProvider*) { return DecideLoss(account_, false); });
  EXPECT_EQ(Show().size(), 4u);
}

// The old one has taken its events, and not been asked for its calendars since.
TEST_F(SyncCalendarFlowTest, ANewCalendarGoesToTheOtherServerWithItsEvents) {
  server_.Put(kWork + "a.ics", MakeFile("a", "DTSTART:20300107T080000Z\r\nDTEND:20300107T090000Z\r\n"));
  ASSERT_EQ(Sync(), -1);
  test::Radicale other;
  other.AddUser("anna", "secret");
  other.AddCalendar("/anna/empty/");
  server_.Delete(kWork);  // the run that is under way does not list it, either
  const int64_t calendar = Calendars().front()->Id;
  // Without a sync id the calendar looks like one made here that no server has listed yet,
  // although its event has already been uploaded. It has to be made on the other server, and the
  // event sent once more, without a question.
  Change([&](storage::CalendarProvider* provider) { return provider->SetCalendarSyncId(calendar, ""); });
  TypeServer(&other);
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(Show().size(), 1u);
  EXPECT_EQ(other.List(kWork).size(), 1u);
}

TEST_F(SyncCalendarFlowTest, CalendarsThemselvesTravel) {
  server_.AddCalendar("/anna/old/", "Old");
  ASSERT_EQ(Sync(), -1);
  ASSERT_EQ(Calendars().size(), 2u);
  ical::CalendarMeta mine{
      .AccountId = account_, .DisplayName = "Mine & yours", .Privileges = caldav::kAll, .Color = 0xFF112233};
  const auto calendars = Calendars();
  // The name of a collection is the last part of its path, here "old" from "/anna/old/".
  const auto old = std::ranges::find(calendars, "old", &ical::CalendarMeta::CollectionName);
  ASSERT_NE(old, calendars.end());
  Change([&](storage::CalendarProvider* provider) {
    if (!provider->AddCalendar(&mine) || !provider->RemoveCalendar((*old)->Id)) return false;
    ical::Event event{
        .CalendarId = mine.Id, .Uid = "first", .Summary = "First", .DTStart = Time("20300107"), .AllDay = true};
    return provider->SaveEvent(&event, true);
  });
  // A server that makes no calendars keeps nobody from having one.
  const int64_t options = cache::GetAccountConfig(account_)->CalendarAllowedOptions;
  // Takes away the one bit that says the server can make calendars. The run has to end without an
  // error, and the calendar and its event wait here.
  cache::SetCalendarAllowedOptions(account_, options & ~static_cast<int64_t>(webdav::kAllowMkcalendar));
  ASSERT_EQ(Sync(), -1);
  EXPECT_EQ(Calendars().size(), 2u);
  EXPECT_NE(Find("first").Id, 0);
  cache::SetCalendarAllowedOptions(account_, options);
  ASSERT_EQ(Sync(), -1);
  // Now the calendar is made on the server and the event that waited is uploaded into it.
  EXPECT_NE(server_.Get("/anna/" + mine.CollectionName + "/first.ics"), "");
  EXPECT_EQ(server_.Ask("PROPFIND", "/anna/old/").code, 404);
  Change([&](storage::CalendarProvider* provider) { return provider->SetCalendarName(mine.Id, "Ours"); });
  ASSERT_EQ(Sync(), -1);
  const test::HttpAnswer answer = server_.Ask("PROPFIND", "/anna/" + mine.CollectionName + "/");
  // The colour is stored with the alpha first, 0xFF112233, and sent with it last, #112233FF.
  ExpectLines(answer.body, {"Ours", "#112233FF"});

  server_.Delete("/anna/" + mine.CollectionName + "/");
  // Another calendar remains, and the single event in this one had been uploaded, so it goes here
  // without a question.
  ASSERT_EQ(Sync(), -1);
  ASSERT_EQ(Calendars().size(), 1u);
  EXPECT_EQ(Find("first").Id, 0);
}

TEST_F(SyncCalendarFlowTest, TheServerIsFoundByTheAddress) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const std::string address = "https://localhost:" + std::to_string(server_.StartTls());
  // The table leads from the domain of the mail address to the server, so the test does not depend
  // on a lookup in the network.
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", {.caldav_server = address, .caldav_https = true}}});
  server_.AddUser("anna@example.org", "secret");
  server_.Ask("MKCOL", "/anna@example.org/");
  // Sync and the checks use account_, so from here on they concern this account and not that of
  // the constructor.
  account_ = test::AddOfflineAccount(&*client_, "anna@example.org");
  ASSERT_EQ(Sync(), -1);
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
  ASSERT_TRUE(config->CalendarConfig);
  EXPECT_TRUE(config->CalendarConfig->https);
  // The @ of the user's name is escaped in the stored path, although the folder was made with a
  // plain one.
  EXPECT_EQ(config->CalendarHomeSet, "/anna%40example.org/");
  EXPECT_NE(config->CalendarAllowedOptions & webdav::kAllowMkcalendar, 0);
}

// That the server wants a login is all it says before: the website of the domain may do so, too.
TEST_F(SyncCalendarFlowTest, AServerBesideTheMailsGetsTheLoginWhenTheUserAgrees) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  test::ProxyServer proxy(test::ProxyServer::kHttp);
  // The proxy leads port 443 to the test server, so the client can look at the mail host under the
  // usual port although the server listens on another.
  proxy.LeadElsewhere({{443, server_.StartTls()}});
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(
      std::make_shared<proxy::CustomProxy>(
          proxy::CustomProxy{proxy::CustomProxy::kHttp, "127.0.0.1", proxy.port(), "", ""}),
      true);
  server_.AddUser("anna@anna.test", "secret");
  account_ = test::AddOfflineAccount(&*client_, "anna@anna.test");
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto mails = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    // The host of the mails becomes the place where a calendar server is looked for; the domain of
    // the address, anna.test, is not in the table.
    mails->host = "localhost";
    info->config.IMAPServerConfig = std::move(mails);
  });
  test::AskedUser user;
  // The first run asks, and the second must not ask again. Both end without an error, since an
  // open question is no fault of the synchronisation.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Sync(), -1);
  EXPECT_THAT(user.questions(), testing::ElementsAre("anna@anna.test localhost"));
  // The name does not appear in the server's log, so the login has not been sent before the user
  // agrees.
  EXPECT_FALSE(server_.ReadLog().contains("anna@anna.test"));
  EXPECT_FALSE(cache::GetAccountConfig(account_)->CalendarConfig);

  int64_t synced = 0;
  // Takes the place of the service that would start the run, so the test sees that the answer asks
  // for one and then starts it itself.
  test::FakeServices::Install().calendars->sync_later = [&](int64_t account) { synced = account; };
  user.Answer(true);
  EXPECT_EQ(synced, account_);
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(cache::GetAccountConfig(account_)->CalendarHomeSet, "/anna%40anna.test/");
  EXPECT_EQ(user.questions().size(), 1u);
  // The proxy belongs to the whole process, and later tests would go through it after this one has
  // ended.
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(SyncCalendarFlowTest, AServerThatWantsAnotherPasswordIsLeftAlone) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const std::string address = "https://localhost:" + std::to_string(server_.StartTls());
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", {.caldav_server = address, .caldav_https = true}}});
  server_.AddUser("anna@example.org", "not that of the mails");
  account_ = test::AddOfflineAccount(&*client_, "anna@example.org");
  Sync();
  ASSERT_TRUE(cache::GetAccountConfig(account_)->CalendarConfig);
  // A configuration with an empty host is stored after the refusal. It says that this server has
  // been tried, so later runs do not send the password again.
  EXPECT_EQ(cache::GetAccountConfig(account_)->CalendarConfig->host, "");
  const std::string heard = server_.ReadLog();
  EXPECT_EQ(Sync(), -1);  // as the next start does
  // The log is the proof: the second run has not sent the server anything.
  EXPECT_EQ(server_.ReadLog(), heard);

  server_.AddUser("anna@example.org", "secret");
  // The password is right now, but nothing tells the client so. Only when the stored refusal is
  // dropped does it look for the server again.
  ForgetRefusals(account_);
  EXPECT_EQ(Sync(), -1);
  EXPECT_EQ(cache::GetAccountConfig(account_)->CalendarHomeSet, "/anna%40example.org/");
}

TEST_F(SyncCalendarFlowTest, TheUserTypesAServerThatIsNotFound) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  cache::SetCalendarConfig(account_, nullptr);
  const std::string port = std::to_string(server_.StartTls());
  const test::HttpServer stranger([](const test::HttpRequest&) { return test::HttpAnswer{404}; },
                                  test::CertificateAuthority::Get().Issue("DNS:localhost"));
  const auto stranger_port = std::to_string(stranger.port());
  const auto try_it = [&](const std::string& calendars, const std::string& contacts, const std::string& password) {
    TypedServers typed;
    // An empty text here means that the field is not set at all. That differs from a field set to
    // "", which takes the server away, as the end of the test does.
    if (!calendars.empty()) typed.calendars = calendars;
    if (!contacts.empty()) typed.contacts = contacts;
    const auto done = client_->Expect<TypedServers::Callback>();
    typed.Try("anna", password, done);
    const TypedServers::Result result = std::get<0>(done.Wait());
    if (result.fault == TypedServers::kNone) {
      const auto stored = client_->Expect<std::function<void(bool)>>();
      typed.Store(account_, stored);
      EXPECT_TRUE(std::get<0>(stored.Wait()));
    }
    return result.fault;
  };
  const struct {
    std::string typed;
    const char* password;
    TypedServers::Fault fault;
  } cases[] = {{"http://localhost:" + port, "secret", TypedServers::kAddress},
               {"my server", "secret", TypedServers::kAddress},
               {"localhost:1", "secret", TypedServers::kNoAnswer},
               {"127.0.0.1:" + stranger_port, "secret", TypedServers::kCertificate},
               {"localhost:" + stranger_port, "secret", TypedServers::kNothingThere},
               {"localhost:" + port, "wrong", TypedServers::kLogin}};
  for (const auto& [typed, password, fault] : cases) {
    SCOPED_TRACE(typed + " " + password);
    // Each address is tried once for calendars and once for contacts alone, so both fields have to
    // report the same fault.
    EXPECT_EQ(try_it(typed, "", password), fault);
    EXPECT_EQ(try_it("", typed, password), fault);
    // An address that failed is not stored, and the account stays without a server.
    EXPECT_FALSE(cache::GetAccountConfig(account_)->CalendarConfig);
  }

  server_.AddAddressBook("/anna/people/");
  // One is typed with a space in front and without a scheme, the other with the scheme and a path.
  // Both have to lead to the same address book.
  for (const std::string& typed : {" localhost:" + port, "https://localhost:" + port + "/anna/"}) {
    EXPECT_EQ(try_it(typed, typed, "secret"), TypedServers::kNone) << typed;
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
    EXPECT_EQ(config->ContactConfig->path, "/anna/people/");
    ASSERT_EQ(Sync(), -1);
    EXPECT_EQ(Calendars().size(), 1u);
  }
  TypedServers none;  // the field is empty again
  none.calendars = none.contacts = "";
  const auto stored = client_->Expect<std::function<void(bool)>>();
  none.Store(account_, stored);
  EXPECT_TRUE(std::get<0>(stored.Wait()));
  EXPECT_EQ(GetServerToShow(*cache::GetAccountConfig(account_), DavService::kCalendars), "");
}

// Some have no other address than the one at which they are looked for.
TEST_F(SyncCalendarFlowTest, AServerThatFailsWhereItWasFoundIsLeftAlone) {
  const test::HttpServer failing([](const test::HttpRequest&) { return test::HttpAnswer{500}; });
  // The path is the one at which a server is looked for. When that fails there is no other place
  // to go, so the run has to end with the server's error.
  UseServer("127.0.0.1:" + std::to_string(failing.port()), "/.well-known/caldav");
  EXPECT_EQ(Sync(), 500);
}

// A server in maintenance, or a proxy that wants a login.
TEST_F(SyncCalendarFlowTest, AStrangeAnswerLeavesTheCalendarsAlone) {
  server_.Put(kWork + "single.ics", MakeFile("single", "DTSTART:20300107T120000Z\r\nSUMMARY:Single\r\n"));
  ASSERT_EQ(Sync(), -1);
  // A page instead of XML, XML that breaks off, and a complete answer that lists nothing. All come
  // with 207, so the status alone must not lead the client to delete calendars.
  for (const char* body :
       {"<html>Soon back</html>", "<multistatus xmlns=\"DAV:\"><response>", "<multistatus xmlns=\"DAV:\"/>"}) {
    const test::HttpServer strange(
        [&](const test::HttpRequest&) { return test::HttpAnswer{.code = 207, .body = body}; });
    UseServer("127.0.0.1:" + std::to_string(strange.port()));
    Sync();
    EXPECT_EQ(Calendars().size(), 1u) << body;
    EXPECT_NE(Find("single").Id, 0) << body;
  }
}

TEST_F(SyncCalendarFlowTest, AListingThatIsNotWholeDeletesNothing) {
  FillCalendar();
  std::string listing;
  const test::HttpServer between([&](const test::HttpRequest& request) {
    // Only the request that lists the events gets the prepared text. The others go to the real
    // server, so the client finds its calendar as usual and gets as far as the listing.
    const bool lists = request.body.find("calendar-query") != std::string::npos;
    return lists ? test::HttpAnswer{.code = listing.starts_with("<multi") ? 207 : 200, .body = listing}
                 : PassOn(request);
  });
  UseServer("127.0.0.1:" + std::to_string(between.port()));
  const auto tell = [](const char* name, const char* status) {
    return "<response><href>" + kWork + name + "</href><propstat><prop><getetag>1</getetag></prop><status>HTTP/1.1 " +
           status + "</status></propstat></response>";
  };
  const std::string first = "<multistatus xmlns=\"DAV:\">" + tell("a.ics", "200 OK"), end = "</multistatus>";
  const std::string shortened =
      "<response><href>" + kWork + "</href><status>HTTP/1.1 507 Insufficient Storage</status></response>";
  std::string failing = first;
  for (const char* name : {"b.ics", "c.ics", "d.ics"}) failing += tell(name, "500 Internal Server Error");
  int number = 0;
  // In turn: a listing the server itself calls shortened, one with a failure for three of the four
  // files, one that breaks off before its end, a login page, and nothing at all. None of them
  // proves that a file is gone.
  for (const std::string& answer :
       {first + shortened + end, failing + end, first, std::string("<html>Log in</html>"), std::string()}) {
    listing = answer;
    const std::string news = "new" + std::to_string(++number);  // so that it is asked for
    // The event lies in 2031, outside the month that Show looks at, so the count stays at 4 even
    // if the client stores it.
    server_.Put(kWork + news + ".ics", MakeFile(news, "DTSTART:20310107T080000Z\r\n"));
    Sync();
    EXPECT_EQ(Show().size(), 4u) << answer;
  }
}

}  // namespace
}  // namespace qx
