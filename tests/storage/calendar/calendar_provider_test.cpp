/*
 * Tests the calendar provider together with the functions in shared that list, move and delete
 * single occurrences. Events go in by SaveEvent, whose second argument is true for a change made
 * here, which must be uploaded, and false for what the server has sent. Recurring events are
 * expanded when a time window is asked for; a changed occurrence is an event of its own that
 * points to its series by OriginalID. Alerts are rows made from alarms up to a stored date, and
 * tests that depend on the present set the clock and give it back at the end.
 */
#include "storage/app/app_config_provider.h"
#include "storage/base/damaged_databases.h"
#include "storage/calendar/event_instances.h"
#include "tests/storage/calendar/calendar_fixture.h"

namespace storage {
namespace {

using ical::Event;
using CalendarProviderTest = CalendarFixture;

// Mondays from 3 March 2025, 9 to 10 in Berlin, which is 08:00 UTC until summer time begins on 30
// March and 07:00 after it. The reminder comes at 8:45.
const std::string kWeekly =
    "DTSTART;TZID=Europe/Berlin:20250303T090000\nDTEND;TZID=Europe/Berlin:20250303T100000\nRRULE:FREQ=WEEKLY\n"
    "BEGIN:VALARM\nACTION:DISPLAY\nTRIGGER:-PT15M\nEND:VALARM";

TEST_F(CalendarProviderTest, EventsComeBackWhole) {
  const int64_t calendar = AddCalendar();
  // Has something of each kind that could get lost: a foreign time zone, a length instead of an
  // end, a date both added and excluded, people, an alarm counted from the end and a property the
  // parser does not know.
  Event event =
      MakeEvent(calendar,
                "DTSTAMP:20250101T000000Z\nDTSTART;TZID=America/New_York:20250303T090000\nDURATION:PT2H\n"
                "RDATE:20250401T130000Z,20250402T130000Z\nEXDATE:20250401T130000Z\nSEQUENCE:4\nSUMMARY:s\n"
                "ORGANIZER;CN=Li:mailto:li@example.com\nATTENDEE;PARTSTAT=ACCEPTED;ROLE=CHAIR:mailto:bo@x.org\n"
                "X-OWN:kept\nBEGIN:VALARM\nACTION:AUDIO\nTRIGGER;RELATED=END:-PT5M\nEND:VALARM");
  ASSERT_TRUE(provider_->SaveEvent(&event, false));
  Event read;
  read.Id = event.Id;
  ASSERT_TRUE(provider_->GetEvent(&read));
  EXPECT_EQ(read.ToICalString(), event.ToICalString());
  EXPECT_EQ(read.RDate, event.RDate);
  EXPECT_EQ(read.sequence, 4);
  EXPECT_EQ(read.GetOrganizerEmail(), "li@example.com");
  ASSERT_EQ(read.attendees.size(), 1u);
  EXPECT_EQ(read.attendees[0].Role, 2);
  ASSERT_EQ(read.alarms.size(), 1u);
  EXPECT_EQ(read.alarms[0].TriggerType, 1);
  // The alarm came without a UID and has been given one.
  EXPECT_FALSE(read.alarms[0].Uid.empty());

  // Saved again it is still one event with one of each.
  read.Summary = "new";
  ASSERT_TRUE(provider_->SaveEvent(&read, true));
  EXPECT_EQ(read.Id, event.Id);
  // One event, one attendee and one reminder: saving again replaces the rows that belong to the
  // event instead of adding to them.
  EXPECT_EQ(CountRows("Events") + CountRows("Attendees") + CountRows("Reminders"), 3);
  EXPECT_NE(read.Raw.find("X-OWN:kept"), std::string::npos);
  read.Id = 99;
  EXPECT_FALSE(provider_->GetEvent(&read));
}

TEST_F(CalendarProviderTest, NothingOutlivesItsCalendar) {
  // Saving makes alerts up to this date. Twenty days hold at least two occurrences of a weekly
  // event, whatever day it is today.
  GetAppConfigProvider()->SetGenerateAlertsDate(platform::NowSeconds() + 20 * 86400);
  const int64_t calendar = AddCalendar();
  for (int i = 0; i < 2; ++i) {
    Event event = MakeEvent(calendar, "ATTENDEE:mailto:a@b.c\n" + kWeekly);
    ASSERT_TRUE(provider_->SaveEvent(&event, true));
    EXPECT_GE(event.alerts.size(), 2u);
  }
  ASSERT_TRUE(provider_->DeleteCalendar(calendar));
  for (const char* table : {"Calendars", "Events", "Attendees", "Reminders", "Alerts"}) {
    EXPECT_EQ(CountRows(table), 0) << table;
  }
}

// A changed occurrence whose series is not here names 0 as the series.
TEST_F(CalendarProviderTest, AMissingSeriesTakesNothingAlong) {
  Event event = MakeEvent(AddCalendar(), kWeekly);
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  // Events that belong to no series also have 0 there, so a removal by 0 that went through would
  // take them along.
  EXPECT_FALSE(provider_->RemoveEvent(0));
  EXPECT_FALSE(provider_->DeleteEvent(0));
  EXPECT_TRUE(provider_->GetEvent(&event));
  EXPECT_FALSE(event.Deleted);
}

TEST_F(CalendarProviderTest, OneOccurrenceMovesAndOneGoes) {
  Event series = MakeEvent(AddCalendar(), kWeekly);
  series.HRef = "/c/u.ics";
  // Saved as the server has it, so that what is dirty later comes from the changes below.
  ASSERT_TRUE(provider_->SaveEvent(&series, false));
  const shared::TimeWindow march = {Time("20250301"), Time("20250401")};
  // Sorted because the instances come grouped by event, and the moved occurrence is a separate
  // event.
  const auto list = [&] {
    std::vector<std::string> starts;
    for (const auto& [event, instances] : shared::GetEventInstances(march)) {
      for (const shared::EventInstance& instance : instances) starts.push_back(ical::FormatUtc(instance.start));
    }
    std::ranges::sort(starts);
    return starts;
  };
  const int64_t second = Time("20250310T090000"), moved = Time("20250311T150000");
  // A move to the very same time is refused, and so is one that would end before it starts.
  EXPECT_FALSE(shared::ModifyEventInstance(series.Id, {second, second}, {second, second}));
  EXPECT_FALSE(shared::ModifyEventInstance(series.Id, {second, second}, {moved, moved - 1}));
  // The occurrence is named by its present time, 10 March at 9:00. This makes a second event with
  // OriginalID set, and the series leaves that day out.
  ASSERT_TRUE(shared::ModifyEventInstance(series.Id, {second, second + 3600}, {moved, moved + 3600}));
  // With 1 a single occurrence goes, which the series notes as an EXDATE; with 0, as further down,
  // the whole series goes.
  ASSERT_TRUE(shared::DeleteEventInstance(series.Id, 1, Time("20250317T090000")));
  // 10 March appears as 11 March 14:00 UTC, 17 March is gone, and 31 March is at 07:00 UTC because
  // summer time has begun.
  EXPECT_EQ(list(),
            (std::vector<std::string>{"20250303T080000Z", "20250311T140000Z", "20250324T080000Z", "20250331T070000Z"}));

  // On the server a series is one file: all of it goes up.
  std::map<int64_t, DirtyEvents> dirty;
  ASSERT_TRUE(provider_->GetDirtyEvents({series.CalendarId}, &dirty));
  const auto& changed = dirty[series.CalendarId].changed;
  ASSERT_EQ(changed.size(), 1u);
  ASSERT_EQ(changed.at("/c/u.ics").size(), 2u);
  // A copy, because the same map is filled again further down while the exception's Id is still
  // needed.
  const Event exception = *changed.at("/c/u.ics")[1];
  EXPECT_EQ(exception.OriginalID, series.Id);
  EXPECT_NE(exception.ToICalString().find("RECURRENCE-ID:20250310T080000Z"), std::string::npos);
  EXPECT_NE(changed.at("/c/u.ics")[0]->ToICalString().find("EXDATE:20250317T080000Z"), std::string::npos);

  ASSERT_TRUE(shared::DeleteEventInstance(exception.Id, 1, 0));
  // 3, 24 and 31 March remain: deleting the changed occurrence must not bring back the original
  // one of 10 March.
  EXPECT_EQ(list().size(), 3u);
  EXPECT_TRUE(shared::DeleteEventInstance(exception.Id, 1, 0));  // gone already
  ASSERT_TRUE(shared::DeleteEventInstance(series.Id, 0, 0));
  EXPECT_TRUE(list().empty());
  ASSERT_TRUE(provider_->GetDirtyEvents({series.CalendarId}, &dirty));
  EXPECT_EQ(dirty[series.CalendarId].deleted.size(), 1u);
  EXPECT_TRUE(dirty[series.CalendarId].changed.empty());
}

TEST_F(CalendarProviderTest, AnOccurrenceMovedTwiceIsThereOnce) {
  Event series = MakeEvent(AddCalendar(), kWeekly);
  ASSERT_TRUE(provider_->SaveEvent(&series, true));
  const int64_t start = Time("20250310T090000"), end = start + 3600;
  // Both rounds name the original time of 9:00, although the first has already moved the
  // occurrence to 11:00. The second has to change the existing exception to 10:00 instead of
  // adding another.
  for (const int64_t later : {7200, 3600}) {  // the second time by a window that has not heard of the first
    ASSERT_TRUE(shared::ModifyEventInstance(series.Id, {start, end}, {start + later, end + later}));
  }
  const auto found = shared::GetEventInstances({Time("20250310"), Time("20250311")});
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].instances.begin()->start, start + 3600);
}

// Otherwise the server does not know which one has changed, and shows both.
TEST_F(CalendarProviderTest, AChangedOccurrenceIsNamedAsItsSeriesIsNow) {
  const std::string day = "DTSTART;VALUE=DATE:20250303\nDTEND;VALUE=DATE:20250304\n", rule = "RRULE:FREQ=DAILY\n",
                    hours = "DTSTART:20250303T090000Z\nDTEND:20250303T100000Z\n",
                    later = "DTSTART:20250306T150000Z\nDTEND:20250306T160000Z\n";
  struct Case {
    std::string series, changed;
    bool all_day;  // from now on
    std::string start, name;
  };
  // In the first case whole days become hours, so the name gains a time; in the second, hours
  // become whole days and the name shrinks to a date. In the third the series keeps whole days
  // while the changed occurrence has hours: the name follows the series, not the occurrence.
  const Case cases[] = {
      {day, "RECURRENCE-ID;VALUE=DATE:20250304\n" + day, false, "20250304T080000Z", "RECURRENCE-ID:20250304T080000Z"},
      {hours, "RECURRENCE-ID:20250304T090000Z\n" + later, true, "20250304", "RECURRENCE-ID;VALUE=DATE:20250304"},
      {day, "RECURRENCE-ID;VALUE=DATE:20250304\n" + later, true, "20250305", "RECURRENCE-ID;VALUE=DATE:20250305"},
  };
  for (const auto& [first, changed, all_day, start, name] : cases) {
    Event series = MakeEvent(AddCalendar(), first + rule);
    ASSERT_TRUE(provider_->SaveEvent(&series, false));
    Event exception = MakeEvent(series.CalendarId, changed);
    exception.OriginalID = series.Id;
    ASSERT_TRUE(provider_->SaveEvent(&exception, false));
    series.AllDay = all_day;
    ASSERT_TRUE(provider_->SaveEvent(&series, true));
    // The text has still the old form of the name at this point; saving has to write it anew in
    // the form that the series now asks for.
    exception.RecurrenceID = Time(start.c_str());
    ASSERT_TRUE(provider_->SaveEvent(&exception, true));
    // The line end belongs to the comparison, since a bare date is also the beginning of a date
    // with a time.
    EXPECT_TRUE(exception.Raw.contains(name + "\r\n")) << exception.Raw;
  }
}

// RANGE=THISANDFUTURE: a change for one occurrence and all behind it, which ring at their new times.
TEST_F(CalendarProviderTest, OneChangeMayBeForAllBehindIt) {
  Event series = MakeEvent(AddCalendar(), kWeekly);
  ASSERT_TRUE(provider_->SaveEvent(&series, false));
  // Moves 17 March 9:00 to 18 March 11:00, which is one day and two hours later, and shortens it
  // from 60 to 30 minutes. The same shift and length hold for those behind it.
  Event change = MakeEvent(series.CalendarId,
                           "RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=Europe/Berlin:20250317T090000\n"
                           "DTSTART;TZID=Europe/Berlin:20250318T110000\nDTEND;TZID=Europe/Berlin:20250318T113000\n"
                           "BEGIN:VALARM\nACTION:DISPLAY\nTRIGGER:PT0S\nEND:VALARM");
  change.OriginalID = series.Id;
  ASSERT_TRUE(provider_->SaveEvent(&change, false));
  // Gives start and length in minutes, so that a shift without the new length would show.
  const auto list = [](const char* from, const char* to) {
    std::set<std::string> starts;
    for (const auto& [event, instances] : shared::GetEventInstances({Time(from), Time(to)})) {
      for (const shared::EventInstance& one : instances) {
        starts.insert(ical::FormatUtc(one.start) + " " + std::to_string((one.end - one.start) / 60));
      }
    }
    return starts;
  };
  // 3 and 10 March stay as they were; 17 and 24 March appear a day later at 11:00 in Berlin, 10:00
  // UTC.
  EXPECT_EQ(list("20250301", "20250327"), (std::set<std::string>{"20250303T080000Z 60", "20250310T080000Z 60",
                                                                 "20250318T100000Z 30", "20250325T100000Z 30"}));
  // Monday, 6 October becomes Tuesday at 11:00, 09:00 UTC in summer time.
  ASSERT_EQ(list("20251001", "20251008"), std::set<std::string>{"20251007T090000Z 30"}) << "for ever";
  // An occurrence under the change is named by its new time, 25 March 11:00, not by the 24 March
  // 9:00 of the series.
  ASSERT_TRUE(shared::DeleteEventInstance(change.Id, 1, Time("20250325T110000")));
  EXPECT_EQ(list("20250320", "20250403"), std::set<std::string>{"20250401T090000Z 30"});
  ASSERT_TRUE(provider_->GenerateAlerts(Time("20250402"), Time("20250409")));
  std::vector<ical::Alert> alerts;
  int64_t next = 0;
  ASSERT_TRUE(provider_->GetDueAlerts(Time("20250409"), &alerts, &next));
  // Just the alarm of the change rings, at the start on 8 April. The series' own reminder for 7
  // April at 8:45 must not come as well.
  ASSERT_EQ(alerts.size(), 1u);
  EXPECT_EQ(alerts[0].AlarmTime, Time("20250408T110000"));

  // Its first day goes alone, wherever it goes.
  ASSERT_TRUE(shared::ModifyEventInstance(change.Id, {Time("20250318T110000"), Time("20250318T113000")},
                                          {Time("20250319T150000"), Time("20250319T160000")}));
  EXPECT_EQ(list("20250315", "20250409"),
            (std::set<std::string>{"20250319T140000Z 60", "20250401T090000Z 30", "20250408T090000Z 30"}));
  ASSERT_TRUE(shared::DeleteEventInstance(change.Id, 1, Time("20250401T110000")));
  EXPECT_EQ(list("20250320", "20250416"), (std::set<std::string>{"20250408T090000Z 30", "20250415T090000Z 30"}));
}

// As strangers invite to them, and colleagues share them.
TEST_F(CalendarProviderTest, WhatHappensEveryMinuteLeavesRoomForAllOthers) {
  const int64_t own = AddCalendar(), shared_one = AddCalendar();
  const auto save = [&](int64_t calendar, const std::string& lines, int count) {
    for (int i = 0; i < count; ++i) {
      Event event = MakeEvent(calendar, lines);
      // Each copy needs a UID of its own to count as a different event.
      event.Uid = lines + std::to_string(i);
      ASSERT_TRUE(provider_->SaveEvent(&event, false));
    }
  };
  // Counts occurrences by title and local day, which shows whether a crowded event has pushed
  // another one off some day.
  const auto list = [](const char* from, const char* to) {
    std::map<std::string, std::map<std::string, int>> found;  // by title and day
    for (const auto& [event, instances] : shared::GetEventInstances({Time(from), Time(to)})) {
      for (const shared::EventInstance& one : instances) {
        ++found[event->Summary][ical::FormatDate(platform::ToLocal(one.start * 1000))];
      }
    }
    return found;
  };
  // Would give 1,440 occurrences a day, each overlapping dozens of others.
  save(own,
       "SUMMARY:Minute\nDTSTART:20250101T000000Z\nDURATION:PT1H\nRRULE:FREQ=MINUTELY\n"
       "BEGIN:VALARM\nTRIGGER:PT0S\nEND:VALARM\nBEGIN:VALARM\nTRIGGER:-PT1M\nEND:VALARM",
       1);
  save(own, "SUMMARY:Day\nDTSTART:20250101T100000Z\nRRULE:FREQ=DAILY", 1);
  save(own, "SUMMARY:Once\nDTSTART:20250331T120000Z", 1);
  EXPECT_EQ(list("20250101", "20250103")["Minute"], (std::map<std::string, int>{{"20250101", 50}, {"20250102", 50}}));
  ASSERT_TRUE(provider_->GenerateAlerts(Time("20250103T000000Z"), Time("20250105T000000Z")));
  // Two days with two alarms for each minute would ask for some 5,760 alerts; 100 are made.
  EXPECT_EQ(CountRows("Alerts"), 2 * 50);
  auto found = list("20250301", "20250401");
  EXPECT_EQ(found["Minute"].size(), 31u);
  EXPECT_EQ(found["Day"].size(), 31u);
  // Lies on the last day of the window, where a limit used up from the front would leave no room.
  EXPECT_EQ(found["Once"].size(), 1u);

  // Each occurrence lasts nine days, so a great many reach into the window from before its start.
  save(own, "SUMMARY:Second\nDTSTART:20250101T000000Z\nDURATION:P9D\nRRULE:FREQ=SECONDLY", 20);
  // 500 daily events make 15,500 occurrences in March, more than the 10,000 allowed below. Some
  // have to be left out, yet each day must still show some of them, and the user's own events must
  // stay complete.
  save(shared_one, "SUMMARY:Theirs\nDTSTART:20250101T000000Z\nRRULE:FREQ=DAILY", 500);
  found = list("20250301", "20250401");
  EXPECT_EQ(found["Day"].size(), 31u);
  EXPECT_EQ(found["Once"].size(), 1u);
  EXPECT_EQ(found["Theirs"].size(), 31u);
  int all = 0;
  for (const auto& [title, days] : found) {
    for (const auto& [day, count] : days) all += count;
  }
  EXPECT_LE(all, 10'000);
}

TEST_F(CalendarProviderTest, WholeDaysAreTheSameAcrossTheWorld) {
  // Without tzset the C library may go on using the zone it read before.
  const auto travel = [](const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
  };
  travel("Asia/Shanghai");
  Event day = MakeEvent(AddCalendar(), "DTSTART;VALUE=DATE:20250112\nDTEND;VALUE=DATE:20250113");
  // In Shanghai its midnight lies eight hours before zero, so neither a negative time nor one near
  // zero may be taken for no time at all.
  Event birthday = MakeEvent(day.CalendarId, "DTSTART;VALUE=DATE:19700101");  // the day from which time is counted
  ASSERT_TRUE(provider_->SaveEvent(&day, true) && provider_->SaveEvent(&birthday, true));
  for (const char* zone : {"America/New_York", "Pacific/Auckland", "America/Santiago"}) {
    travel(zone);
    Event read{.Id = day.Id}, first{.Id = birthday.Id};
    ASSERT_TRUE(provider_->GetEvent(&read) && provider_->GetEvent(&first));
    // Time() uses the zone just set, so the expected number differs from zone to zone. A whole day
    // is kept as a date and becomes local midnight when it is read; a stored moment of Shanghai
    // would show as 11 January in New York.
    EXPECT_EQ(read.DTStart, Time("20250112")) << zone;
    EXPECT_NE(read.ToICalString().find("DTEND;VALUE=DATE:20250113"), std::string::npos);
    EXPECT_EQ(first.DTStart, Time("19700101")) << zone;
    // Without a DTEND a whole-day event ends at the next midnight.
    EXPECT_EQ(first.GetEndTime(), Time("19700102")) << zone;
  }
}

TEST_F(CalendarProviderTest, AReminderMovesAlongWithItsEvent) {
  Event event = MakeEvent(AddCalendar(), "DTSTART:20250303T090000Z\nDTEND:20250303T100000Z");
  // Type 2 is a fixed moment, here a minute before the start; type 0 is a distance from the start,
  // here ten minutes.
  event.alarms = {{.Timestamp = event.DTStart - 60, .TriggerType = 2}, {.Timestamp = -600, .TriggerType = 0}};
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  const int64_t start = event.DTStart + 86'400;
  // The event does not recur, so no occurrence has to be named and the first window stays empty.
  ASSERT_TRUE(shared::ModifyEventInstance(event.Id, {}, {start, start + 3600}));
  ASSERT_TRUE(provider_->GetEvent(&event));
  ASSERT_EQ(event.alarms.size(), 2u);
  // The fixed moment moves by the same 86,400 seconds as the event. The distance stays -600, since
  // it follows the start by itself.
  EXPECT_EQ(event.alarms[0].Timestamp, start - 60);
  EXPECT_EQ(event.alarms[1].Timestamp, -600);
}

TEST_F(CalendarProviderTest, AnEditDuringTheUploadIsNotLost) {
  Event event = MakeEvent(AddCalendar(), "DTSTART:20250303T090000Z\nSUMMARY:a");
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  const auto states = [&] {
    std::map<std::string, EventSyncState> found;
    EXPECT_TRUE(provider_->GetEventSyncStates(event.CalendarId, &found));
    return found;
  };
  // States go by the address on the server, and a new event has none before its upload.
  EXPECT_TRUE(states().empty());
  Event edited = event;
  edited.Summary = "b";
  ASSERT_TRUE(provider_->SaveEvent(&edited, true));
  // The server got the text with "a" while "b" was saved here. Address and etag are recorded, but
  // the event stays dirty, or "b" would not be sent.
  ASSERT_TRUE(provider_->SetUploaded({std::make_shared<Event>(event)}, "/u.ics", "1"));
  EXPECT_TRUE(states().at("/u.ics").dirty);
  // Read again so that the copy handed over next is the one now stored; that upload then clears
  // the mark.
  ASSERT_TRUE(provider_->GetEvent(&edited));
  EXPECT_EQ(edited.Summary, "b");
  ASSERT_TRUE(provider_->SetUploaded({std::make_shared<Event>(edited)}, "/u.ics", "2"));
  EXPECT_FALSE(states().at("/u.ics").dirty);
  EXPECT_EQ(states().at("/u.ics").etag, "2");
}

TEST_F(CalendarProviderTest, ASeriesMovesToAnotherCalendar) {
  const int64_t from = AddCalendar(), to = AddCalendar();
  Event series = MakeEvent(from, kWeekly);
  series.HRef = "/from/u.ics";
  ASSERT_TRUE(provider_->SaveEvent(&series, false));
  const int64_t start = Time("20250310T090000");
  // Adds a changed occurrence, so that two events have to move together.
  ASSERT_TRUE(shared::ModifyEventInstance(series.Id, {start, start + 3600}, {start + 60, start + 3600}));
  ASSERT_TRUE(provider_->MoveEvent(series, to));
  std::map<int64_t, DirtyEvents> dirty;
  ASSERT_TRUE(provider_->GetDirtyEvents({from, to}, &dirty));
  // In the old calendar both rows remain as deleted under their address until the server has been
  // told; in the new one they are listed by UID, as they have no address there yet.
  EXPECT_EQ(dirty[from].deleted.at("/from/u.ics").size(), 2u);
  const auto& created = dirty[to].created.at("u");
  ASSERT_EQ(created.size(), 2u);
  // The copies have new Ids, so the changed occurrence must point to the new series and not to the
  // one left behind.
  EXPECT_EQ(created[1]->OriginalID, created[0]->Id);
  EXPECT_EQ(created[1]->RecurrenceID, start);
  // The two rows marked as deleted are not counted. One of the two live events recurs, and both
  // have an alarm, because the changed occurrence took over that of its series.
  EXPECT_EQ(provider_->CountEvents(), 2);
  EXPECT_EQ(provider_->CountRecurringEvents(), 1);
  EXPECT_EQ(provider_->CountEventsWithAlarm(), 2);
}

TEST_F(CalendarProviderTest, AlertsOfTheNextWeeks) {
  const int64_t now = Time("20250401T120000"), week = 7 * 86400;
  platform::SetClockForTests(now * 1000);
  const int64_t calendar = AddCalendar();
  Event weekly = MakeEvent(calendar, kWeekly);  // Mondays, 8:45
  Event single = MakeEvent(calendar, "UID:s\nDTSTART:20250402T100000Z\nBEGIN:VALARM\nTRIGGER:PT0S\nEND:VALARM");
  single.Uid = "s";
  ASSERT_TRUE(provider_->SaveEvent(&weekly, true) && provider_->SaveEvent(&single, true));
  EXPECT_EQ(CountRows("Alerts"), 0);  // no weeks have been generated
  ASSERT_TRUE(provider_->GenerateAlerts(now, now + 3 * week));
  // Generating the same weeks twice must not double the alerts: 7, 14 and 21 April at 8:45 and the
  // single one on 2 April make four.
  ASSERT_TRUE(provider_->GenerateAlerts(now, now + 3 * week));
  EXPECT_EQ(CountRows("Alerts"), 4);

  std::vector<ical::Alert> due;
  int64_t seconds = 0;
  ASSERT_TRUE(provider_->GetDueAlerts(now, &due, &seconds));
  EXPECT_TRUE(due.empty());
  EXPECT_EQ(seconds, 24 * 3600);  // the single one, at noon
  ASSERT_TRUE(provider_->GetDueAlerts(Time("20250407T084500"), &due, &seconds));
  // An alert is due at its very second. They come in order of time, the single one first, and the
  // next is a week away, on 14 April at 8:45.
  ASSERT_EQ(due.size(), 2u);
  EXPECT_EQ(seconds, week);
  EXPECT_EQ(due[1].Begin, Time("20250407T090000"));
  EXPECT_EQ(due[1].End, Time("20250407T100000"));

  // One that was put off stays when the rest is made again.
  due[1].AlarmTime += 600;
  // State 1 marks an alert that the user has put off.
  due[1].State = 1;
  ASSERT_TRUE(provider_->UpdateAlert(due[1]) && provider_->DeleteAlerts({due[0].Id}));
  // Takes the alerts of 14 and 21 April; the one put off cannot be made again from the event and
  // is left.
  ASSERT_TRUE(provider_->DeletePendingAlerts(now));
  EXPECT_EQ(CountRows("Alerts"), 1);
  // Occurrences that are gone ring no more, nor do events.
  ASSERT_TRUE(provider_->GenerateAlerts(now + week, now + 3 * week));
  EXPECT_EQ(CountRows("Alerts"), 3);
  ASSERT_TRUE(shared::DeleteEventInstance(weekly.Id, 1, Time("20250414T090000")));
  EXPECT_EQ(CountRows("Alerts"), 2);
  // Takes the alert that was put off as well, since its event is gone.
  ASSERT_TRUE(provider_->RemoveEvent(weekly.Id));
  EXPECT_EQ(CountRows("Alerts"), 0);
  // The clock holds for the whole process, so later tests would otherwise live in April 2025.
  platform::SetClockForTests(std::nullopt);
}

TEST_F(CalendarProviderTest, AnInvitationCannotRingAllDay) {
  const int64_t now = Time("20250401T120000");
  platform::SetClockForTests(now * 1000);
  ASSERT_TRUE(GetAppConfigProvider()->SetGenerateAlertsDate(now + 3 * 86'400));
  // Once a second for three days with 500 reminders each would be about 130 million alerts. Saving
  // must stop far earlier, but still leave at least one.
  std::string lines = "DTSTART:20250401T120500\nRRULE:FREQ=SECONDLY";
  for (int i = 0; i < 500; ++i) {
    lines += "\nBEGIN:VALARM\nTRIGGER:-PT" + std::to_string(i) + "S\nEND:VALARM";
  }
  Event event = MakeEvent(AddCalendar(), lines);
  ASSERT_TRUE(provider_->SaveEvent(&event, false));
  EXPECT_GE(event.alerts.size(), 1u);
  EXPECT_LE(event.alerts.size(), 400u);
  platform::SetClockForTests(std::nullopt);
}

// Made on another device for the next minutes. Here the user sees that it is late.
TEST_F(CalendarProviderTest, AReminderThatBecameDueOnItsWayRingsOnce) {
  const int64_t now = Time("20250401T120000");
  platform::SetClockForTests(now * 1000);
  ASSERT_TRUE(GetAppConfigProvider()->SetGenerateAlertsDate(now + 86'400));
  // The reminder was for 11:55, five minutes before the present, while the event itself is still
  // to come.
  const std::string lines = "DTSTART:20250401T120500\nBEGIN:VALARM\nTRIGGER:-PT10M\nEND:VALARM";
  Event made_here = MakeEvent(AddCalendar(), lines), arrived = made_here;
  arrived.Uid = "arrived";
  arrived.HRef = "/arrived.ics";
  ASSERT_TRUE(provider_->SaveEvent(&made_here, true) && provider_->SaveEvent(&arrived, false));
  // Whoever makes the event here sees that the time has passed, so nothing rings; the one from the
  // server rings late.
  EXPECT_TRUE(made_here.alerts.empty());
  ASSERT_EQ(arrived.alerts.size(), 1u);
  ASSERT_TRUE(provider_->DeleteAlerts({arrived.alerts.front().Id}));  // the user has closed it
  // The next sync saves the same event again. The closed reminder must not come back, nor when the
  // event moves to another calendar.
  ASSERT_TRUE(provider_->SaveEvent(&arrived, false));
  EXPECT_TRUE(arrived.alerts.empty());
  ASSERT_TRUE(provider_->MoveEvent(arrived, AddCalendar()));
  EXPECT_EQ(CountRows("Alerts"), 0);
  platform::SetClockForTests(std::nullopt);
}

TEST_F(CalendarProviderTest, AReminderThatWasPutOffRingsAlsoWhenItsEventHasChanged) {
  const int64_t now = Time("20250401T120000");
  platform::SetClockForTests(now * 1000);
  ASSERT_TRUE(GetAppConfigProvider()->SetGenerateAlertsDate(now + 86'400));
  // The reminder falls on 12:00, exactly the present, and is still made.
  Event event = MakeEvent(AddCalendar(), "DTSTART:20250401T120500\nBEGIN:VALARM\nTRIGGER:-PT5M\nEND:VALARM");
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  ASSERT_EQ(event.alerts.size(), 1u);
  // Put off until 12:10. A minute later the time from the event, 12:00, is past, so an alert made
  // anew from the event could not stand in for this one.
  event.alerts[0].AlarmTime = now + 600;
  event.alerts[0].State = 1;
  ASSERT_TRUE(provider_->UpdateAlert(event.alerts[0]));
  platform::SetClockForTests((now + 60) * 1000);
  // Counts from 12:00 and not from the clock, so 600 means that 12:10 has been kept.
  const auto next = [&] {
    std::vector<ical::Alert> due;
    int64_t seconds = 0;
    EXPECT_TRUE(provider_->GetDueAlerts(now, &due, &seconds));
    return seconds;
  };
  event.Summary = "Plans";
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  EXPECT_EQ(next(), 600);
  // The move makes a new event, and the alert that was put off has to go along to it.
  ASSERT_TRUE(provider_->MoveEvent(event, AddCalendar()));
  EXPECT_EQ(next(), 600);
  platform::SetClockForTests(std::nullopt);
}

TEST_F(CalendarProviderTest, CalendarsOfTheServerAreMarkedOnly) {
  ical::CalendarMeta known;
  known.AccountId = 7;
  // A calendar with a SyncId is known to the server, so its removal leaves a marked row until it
  // has been reported; the one without goes at once.
  known.SyncId = "token";
  ASSERT_TRUE(provider_->AddCalendar(&known));
  // AddCalendar fills in the name if the caller has given none.
  EXPECT_EQ(known.CollectionName.size(), 36u);
  Event event = MakeEvent(known.Id, "DTSTART:20250303T090000Z");
  event.HRef = "/u.ics";
  ASSERT_TRUE(provider_->SaveEvent(&event, false));
  const int64_t unknown = AddCalendar();
  ASSERT_TRUE(provider_->RemoveCalendar(known.Id) && provider_->RemoveCalendar(unknown));
  std::vector<ical::CalendarMetaPtr> calendars;
  ASSERT_TRUE(provider_->GetCalendars(7, RowScope::kLive, &calendars));
  EXPECT_TRUE(calendars.empty());
  ASSERT_TRUE(provider_->GetCalendars(7, RowScope::kAll, &calendars));
  EXPECT_EQ(calendars.size(), 1u);
  int64_t count = 0;
  EXPECT_TRUE(provider_->HasEvents(known.Id, &count));
  // The event's row is still in the table, but with its calendar removed it no longer counts.
  EXPECT_EQ(count, 0);
  EXPECT_EQ(CountRows("Events"), 1);
}

// Does without the fixture, because the damaged file has to be there before the storage is first
// initialized.
TEST(CalendarStorageTest, DamagedAndLaterFiles) {
  platform::ExitManager exit_manager;
  const test::TemporaryFolder folder;
  shared::RegisterPathProvider(folder.path());
  test::WriteText(folder / "calendar.db", std::string(5000, 'x'));
  ASSERT_TRUE(CalendarStorage::GetInstance()->Initialize());
  size_t aside = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
    aside += entry.path().filename().string().starts_with("calendar.db.damaged-");
  }
  // The damaged file was renamed and a new one begun, which is why Initialize succeeded.
  EXPECT_EQ(aside, 1u);
  {
    Connection2 connection;
    connection.set_journal_mode(Connection2::kWal);
    // Version 2 is higher than the storage knows. The connection closes with the block, before the
    // storage tries the file.
    ASSERT_TRUE(connection.Open(folder / "calendar.db") && connection.SetUserVersion(2));
  }
  EXPECT_FALSE(CalendarStorage::GetInstance()->Initialize());
  // After the refusal there is no provider at all, so callers have to expect null;
  // HoldsLaterDatabase tells them the reason.
  EXPECT_EQ(GetCalendarProvider(), nullptr);
  EXPECT_TRUE(HoldsLaterDatabase(folder.path()));
  // Takes back the path, as its folder is deleted at the end of the test.
  shared::RegisterPathProvider("");
}

}  // namespace
}  // namespace storage
