/*
 * Pins down how iCalendar text becomes events and goes back to text. Most tests parse a small
 * calendar, look at the fields or change them, write the event and often parse the result again,
 * because an event keeps the text it came from in Raw and writing must carry over lines that no
 * field describes. Others compare zone rules found in files with those of the computer, feed in
 * broken or huge input, and join the edits of two sides against the version both knew. Expected
 * times rest on the local zone, which the fixture sets to Shanghai before each test.
 */
#include "entity/ical.h"

#include <gtest/gtest.h>

#include "entity/ical_event_text.h"
#include "entity/ical_merge.h"
#include "entity/ical_zone.h"

namespace ical {
namespace {

constexpr int64_t kJuly = 1751331600;  // 2025-07-01 01:00 UTC, 09:00 in Shanghai, 03:00 in Berlin

class ICalTest : public testing::Test {
 protected:
  // TZ outlives a test that changes it, so it is set anew here. Without tzset the C library may go
  // on using the zone it read before.
  void SetUp() override {
    setenv("TZ", "Asia/Shanghai", 1);
    tzset();
  }
  // Wraps the event in a calendar and returns it; `before` takes what has to precede it, such as a
  // VTIMEZONE. Exactly one event is expected, and at(0) throws if there is none, which ends the
  // test.
  static EventPtr ParseOne(const std::string& event, const std::string& before = "") {
    Calendar calendar;
    EXPECT_TRUE(calendar.Parse("BEGIN:VCALENDAR\r\n" + before + event + "END:VCALENDAR\r\n"));
    EXPECT_EQ(calendar.events.size(), 1u);
    return calendar.events.at(0);
  }
};

// Gathers what a careless reader or writer would damage: escaped commas and backslashes, a
// semicolon and a colon inside quoted parameters, a folded ATTENDEE line, an HTML twin of the
// description and a property without a field. Lines end in CRLF because the text is compared byte
// for byte with what is written.
const std::string kMeeting =
    "BEGIN:VEVENT\r\n"
    "UID:m-1@example.com\r\n"
    "DTSTAMP:20250601T000000Z\r\n"
    "DTSTART;TZID=Europe/Berlin:20250701T030000\r\n"
    "DTEND;TZID=Europe/Berlin:20250701T040000\r\n"
    "SUMMARY;LANGUAGE=de:Sitzung\\, wöchentlich\r\n"
    "DESCRIPTION:a\\nb \\\\ c\r\n"
    "X-ALT-DESC;FMTTYPE=text/html:<p>a</p>\r\n"
    "RRULE:FREQ=WEEKLY;COUNT=5\r\n"
    "EXDATE;TZID=Europe/Berlin:20250708T030000,20250715T030000\r\n"
    "ORGANIZER;CN=\"Li; Wei\":MAILTO:li@example.com\r\n"
    "ATTENDEE;CUTYPE=INDIVIDUAL;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=\r\n"
    " TRUE;CN=Bo;X-NUM-GUESTS=0:mailto:Bo@example.com\r\n"
    "SEQUENCE:3\r\n"
    "X-OWN;X-P=\"a:b\":kept\\,as is\r\n"
    "BEGIN:VALARM\r\n"
    "ACTION:DISPLAY\r\n"
    "TRIGGER;RELATED=END:-PT15M\r\n"
    "X-WR-ALARMUID:a-1\r\n"
    "END:VALARM\r\n"
    "END:VEVENT\r\n";

TEST_F(ICalTest, ReadsAnInvitation) {
  Calendar calendar;
  // The reader has to cope with bare LF next to CRLF, a method in lower case and a last line
  // without a line break.
  ASSERT_TRUE(calendar.Parse("BEGIN:VCALENDAR\nMETHOD:request\n" + kMeeting + "END:VCALENDAR"));
  EXPECT_EQ(calendar.method, 1);
  const Event& event = *calendar.events.at(0);
  EXPECT_EQ(event.DTStart, kJuly);
  EXPECT_EQ(event.GetEndTime(), kJuly + 3600);
  EXPECT_EQ(event.TimeZone, "Europe/Berlin");
  EXPECT_EQ(event.Summary, "Sitzung, wöchentlich");
  EXPECT_EQ(event.Description, "a\nb \\ c");
  EXPECT_EQ(event.RRule, "FREQ=WEEKLY;COUNT=5");
  // Excluded times are turned into UTC on reading: 03:00 in Berlin is 01:00 UTC in July.
  EXPECT_EQ(event.ExDate, (std::vector<std::string>{"20250708T010000Z", "20250715T010000Z"}));
  EXPECT_EQ(event.GetOrganizerEmail(), "li@example.com");
  // The file writes Bo with a capital letter, so addresses are compared without regard to case.
  EXPECT_EQ(event.GetAttendeeStatus("bo@example.com"), 1);
  EXPECT_EQ(event.attendees.at(0).Role, 3);
  EXPECT_TRUE(event.attendees[0].rsvp);
  EXPECT_EQ(event.sequence, 3);
  ASSERT_EQ(event.alarms.size(), 1u);
  // RELATED=END makes the trigger type 1, and -PT15M becomes -900 seconds, counted from the end of
  // the event.
  EXPECT_EQ(event.alarms[0].TriggerType, 1);
  EXPECT_EQ(event.alarms[0].Timestamp, -900);
  // Raw keeps the fold and the unknown lines too. Writing an unchanged event exactly as it came
  // depends on that.
  EXPECT_EQ(event.Raw, kMeeting);
}

TEST_F(ICalTest, AnEditTouchesOnlyItsOwnLines) {
  const EventPtr event = ParseOne(kMeeting);
  EXPECT_EQ(event->ToICalString(), kMeeting);

  // As it comes back from the database, which has no columns for these.
  event->created = event->last_modified = 0;
  // The missing RSVP must not count as an edit. The parameter is still in the original line, and
  // the later check after an edit of this attendee expects it back as true.
  event->attendees[0].rsvp = false;
  EXPECT_EQ(event->ToICalString(), kMeeting);

  event->Description = "new";
  // Half an hour more makes 04:30 in Berlin. The line must keep its TZID instead of turning into
  // UTC.
  event->DTEnd += 1800;
  event->attendees[0].Status = 2;
  event->alarms[0].Uid = "G-1";
  event->AddAlarm(-86400);
  const std::string text = event->ToICalString();
  EXPECT_NE(text.find("DTEND;TZID=Europe/Berlin:20250701T043000\r\n"), text.npos);
  EXPECT_NE(text.find("SUMMARY;LANGUAGE=de:Sitzung"), text.npos);
  EXPECT_NE(text.find("X-OWN;X-P=\"a:b\":kept\\,as is\r\n"), text.npos);
  // The HTML form would still show the old description, so it has to go when the plain text
  // changes.
  EXPECT_EQ(text.find("X-ALT-DESC"), text.npos);
  // The new identifier gets a line of its own, and the one that another program gave the alarm
  // stays.
  EXPECT_NE(text.find("X-WR-ALARMUID:a-1\r\nUID:G-1\r\n"), text.npos);
  const EventPtr again = ParseOne(text);
  EXPECT_EQ(again->attendees.at(0).Status, 2);
  EXPECT_TRUE(again->attendees[0].rsvp);
  EXPECT_EQ(again->Description, "new");
  ASSERT_EQ(again->alarms.size(), 2u);
  EXPECT_EQ(again->alarms[1].Timestamp, -86400);
}

TEST_F(ICalTest, OrganisersHaveNoStatus) {
  // The old PARTSTAT must be removed from the organiser's line, and no ROLE is written there,
  // although both are set. In the attendee's line, status 2 becomes ACCEPTED and role 2 becomes
  // CHAIR. The address after the colon is left as it was.
  for (const auto& [old, written] : {std::pair("ORGANIZER;PARTSTAT=ACCEPTED", "ORGANIZER;CN=Li;RSVP=TRUE"),
                                     std::pair("ATTENDEE", "ATTENDEE;CN=Li;RSVP=TRUE;PARTSTAT=ACCEPTED;ROLE=CHAIR")}) {
    ContentLine line(old, "mailto:li@example.com");
    WriteAttendee({.Name = "Li", .Status = 2, .Role = 2, .rsvp = true}, &line);
    EXPECT_EQ(line.text(), std::string(written) + ":mailto:li@example.com");
  }
}

TEST_F(ICalTest, NewEvents) {
  Event event;
  event.Uid = "n-1";
  event.DTStart = kJuly;
  event.Duration = "PT1H30M";
  // The line break must be escaped on writing, or the rest of the summary would be read as a
  // second DTSTART. The hundred letters make the line longer than the usual fold. On the way back
  // CRLF has become a single LF.
  event.Summary = std::string(100, 'x') + "\r\nDTSTART:19700101";
  // There is no DTEnd, so the end comes from the duration: an hour and a half is 5400 seconds.
  EXPECT_EQ(event.GetEndTime(), kJuly + 5400);
  EXPECT_NE(event.ToICalString().find("DTSTART:20250701T010000Z\r\n"), std::string::npos);
  EXPECT_EQ(ParseOne(event.ToICalString())->DTStart, kJuly);
  EXPECT_EQ(ParseOne(event.ToICalString())->Summary, std::string(100, 'x') + "\nDTSTART:19700101");

  // What repeats without a zone repeats by the local clock.
  event.RRule = "FREQ=WEEKLY;BYDAY=TU";
  EXPECT_NE(event.ToICalString().find("DTSTART;TZID=Asia/Shanghai:20250701T090000\r\n"), std::string::npos);

  event.AllDay = true;
  // kJuly is 09:00 in Shanghai, so nine hours earlier is local midnight, where an all-day event
  // starts.
  event.DTStart = kJuly - 9 * 3600;
  event.Duration = "";
  // 16:00 UTC on July 7 is midnight of July 8 in Shanghai. An all-day event writes its exclusions
  // as dates, so 20250708 comes back.
  event.ExDate = {"20250707T160000Z"};
  // With neither an end nor a duration, an all-day event lasts one day.
  EXPECT_EQ(event.GetEndTime(), event.DTStart + 86400);
  const EventPtr again = ParseOne(event.ToICalString());
  EXPECT_TRUE(again->AllDay);
  EXPECT_EQ(again->DTStart, event.DTStart);
  EXPECT_EQ(again->ExDate, std::vector<std::string>{"20250708"});

  // An event without a Uid cannot be written, and the empty text reports that.
  event.Uid = "";
  EXPECT_EQ(event.ToICalString(), "");
}

TEST_F(ICalTest, AllDayEventsKeepTheirDayOnAJourney) {
  const EventPtr event = ParseOne("BEGIN:VEVENT\nUID:d\nDTSTART;VALUE=DATE:20250701\nSUMMARY:a\nEND:VEVENT\n");
  // DTStart was fixed as midnight in Shanghai, which is 18:00 on June 30 in Berlin. Working out
  // the date from that moment would move the event a day back, so the date of the original line
  // has to win as long as the start was not edited.
  for (const char* zone : {"Europe/Berlin", "America/New_York", "Pacific/Auckland"}) {
    setenv("TZ", zone, 1);
    tzset();
    // The new summary makes the event differ from its original text, so merely returning Raw would
    // not do.
    event->Summary += "b";
    EXPECT_NE(event->ToICalString().find("DTSTART;VALUE=DATE:20250701\r\n"), std::string::npos) << zone;
  }
}

TEST_F(ICalTest, AnExceptionIsMadeFromItsSeries) {
  // The copy still has the Raw of the whole series, with its RRULE, EXDATE and Berlin times.
  // Writing must follow the cleared fields and let none of these lines through.
  Event event = *ParseOne(kMeeting);
  event.ClearRecurrence();
  event.TimeZone.clear();
  // Three weeks after the first meeting is July 22, beyond the two excluded days. RecurrenceID
  // names the place in the series, while DTStart says when this one really begins, here an hour
  // later.
  event.RecurrenceID = kJuly + 21 * 86400;
  event.DTStart = event.RecurrenceID + 3600;
  event.DTEnd = event.DTStart + 3600;
  const EventPtr again = ParseOne(event.ToICalString());
  EXPECT_EQ(again->RecurrenceID, event.RecurrenceID);
  EXPECT_EQ(again->DTStart, event.DTStart);
  EXPECT_EQ(again->DTEnd, event.DTEnd);
  EXPECT_FALSE(again->IsRecurring());
  EXPECT_TRUE(again->ExDate.empty());
}

TEST_F(ICalTest, ZonesOfOtherMakers) {
  const auto start = [&](const std::string& tzid, const std::string& before = "") {
    return ParseOne("BEGIN:VEVENT\nUID:z\nDTSTART;TZID=" + tzid + ":20250701T030000\nEND:VEVENT\n", before);
  };
  // The first name is the one Windows uses for Berlin's zone, the second has a maker's prefix
  // before the usual name. Both must lead to the same moment.
  EXPECT_EQ(start("W. Europe Standard Time")->DTStart, kJuly);
  EXPECT_EQ(start("/example.org/20050126_1/Europe/Berlin")->DTStart, kJuly);
  // The same name is quoted in the parameter and has an escaped comma in the TZID line, so both
  // must be unescaped before they are compared. Its offset of +0200 makes 03:00 into 01:00 UTC.
  const EventPtr own =
      start("\"Somewhere, else\"",
            "BEGIN:VTIMEZONE\r\nTZID:Somewhere\\, else\r\nBEGIN:STANDARD\r\nDTSTART:16010101T000000\r\n"
            "TZOFFSETFROM:+0200\r\nTZOFFSETTO:+0200\r\nEND:STANDARD\r\nEND:VTIMEZONE\r\n");
  EXPECT_EQ(own->DTStart, kJuly);
  EXPECT_NE(own->Raw.find("DTSTART:20250701T010000Z"), std::string::npos);  // the file's rules are gone later
  // 03:00 in Shanghai is 19:00 UTC of the day before, six hours ahead of kJuly.
  EXPECT_EQ(start("../../etc/passwd")->DTStart, kJuly - 6 * 3600);          // nobody knows it: local
  for (const char* name : {"GMT+02:00", "GMT+02:00;VALUE=DATE-TIME"}) {     // without the quotes that a colon needs
    const std::string offset =
        "BEGIN:VTIMEZONE\nTZID:GMT+02:00\nBEGIN:STANDARD\nDTSTART:19700101T000000\nTZOFFSETFROM:+0200\n"
        "TZOFFSETTO:+0200\nEND:STANDARD\nEND:VTIMEZONE\n";
    EXPECT_EQ(start(name, offset)->DTStart, kJuly) << name;
  }

  // The file's own rules, as other programs write them, say the same as the zone database: also where the clock
  // changes.
  std::string rules = WriteZone("Europe/Berlin", 0);
  // Under a name that the zone database does not have, the times can come only from the rules in
  // the text. The 13 is the length of the old name.
  rules.replace(rules.find("Europe/Berlin"), 13, "My zone");
  // On March 30 the clock in Berlin jumps from 02:00 to 03:00, so 02:30 does not exist; on October
  // 26 it occurs twice. Both readers must settle these cases the same way. The years 1975 and 2060
  // try the ends of the rules.
  for (const char* time :
       {"19750701T120000", "19850115T120000", "20250330T013000", "20250330T023000", "20250330T033000",
        "20250701T120000", "20251026T013000", "20251026T023000", "20251026T033000", "20600701T120000"}) {
    const EventPtr event =
        ParseOne(std::string("BEGIN:VEVENT\nUID:z\nDTSTART;TZID=My zone:") + time + "\nEND:VEVENT\n", rules);
    EXPECT_EQ(event->DTStart, ParseTimeText(time, "Europe/Berlin")) << time;
  }
  // These rules lack their offsets. No time is checked here, just that the event is still read.
  start("Broken",
        "BEGIN:VTIMEZONE\nTZID:Broken\nBEGIN:STANDARD\nDTSTART:16010101T000000\nEND:STANDARD\nEND:VTIMEZONE\n");

  // Both ways through a change of the clock, and far in the future.
  for (const int64_t time : {int64_t{1743294600}, int64_t{1743298200}, int64_t{2540000000}, int64_t{2556000000}}) {
    EXPECT_EQ(FromWallClock(ToWallClock(time, "Europe/Berlin"), "Europe/Berlin"), time);
    EXPECT_EQ(FromWallClock(ToWallClock(time, ""), ""), time);
  }
}

// Zones whose rules were changed lately, as the computer knows them; and a file that knows better still.
TEST_F(ICalTest, TheComputersRulesHoldUnlessTheFileHasOthers) {
  // The expected UTC times need zone data that has these changes: Mexico City stays at -6 in June,
  // Cairo is at +3, Almaty at +5 and Asuncion at -3. On a computer with older data this test
  // fails.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"America/Mexico_City", "20270609T090000", "20270609T150000Z"},
      {"Africa/Cairo", "20270609T090000", "20270609T060000Z"},
      {"Asia/Almaty", "20270609T090000", "20270609T040000Z"},
      {"America/Asuncion", "20270609T090000", "20270609T120000Z"},
  };
  for (const auto& [zone, time, utc] : cases) {
    const std::string lines = std::string("BEGIN:VEVENT\nUID:z\nDTSTART;TZID=") + zone + ":" + time + "\n";
    EXPECT_EQ(FormatUtc(ParseOne(lines + "END:VEVENT\n")->DTStart), utc) << zone;
    Calendar sent;
    sent.events = {ParseOne(lines + "RRULE:FREQ=WEEKLY\nEND:VEVENT\n", WriteZone(zone, kJuly))};
    EXPECT_EQ(sent.events[0]->TimeZone, zone) << "they say the same";

    // None of the four zones uses +0930, so the file clearly means something else by the name.
    // 09:00 then is 23:30 UTC of the day before.
    const std::string own = std::string("BEGIN:VTIMEZONE\nTZID:") + zone +
                            "\nBEGIN:STANDARD\nDTSTART:20200101T000000\nTZOFFSETFROM:+0930\nTZOFFSETTO:+0930\n"
                            "END:STANDARD\nEND:VTIMEZONE\n";
    EXPECT_EQ(FormatUtc(ParseOne(lines + "END:VEVENT\n", own)->DTStart), "20270608T233000Z");
    // A series needs its rules for later days as well, so the file's offset must survive writing
    // and reading under whatever name TimeZone has by then. Ninety days later its clock must still
    // show 9.
    sent.events = {ParseOne(lines + "RRULE:FREQ=WEEKLY\nEND:VEVENT\n", own)};
    Calendar again;
    ASSERT_TRUE(again.Parse(sent.ToICalString()));
    EXPECT_EQ(FormatUtc(again.events.at(0)->DTStart), "20270608T233000Z") << sent.ToICalString();
    EXPECT_EQ(ToWallClock(again.events[0]->DTStart + 90 * 86400, again.events[0]->TimeZone).hour, 9);
  }
}

// Some makers write the offset of the day of writing, and nothing of the other half of the year.
TEST_F(ICalTest, AFileThatKnowsOnlyWinterDoesNotAbolishSummer) {
  // Taken literally, +0100 would put the meeting at 02:00 UTC, an hour late. +0200 is right in
  // July but would shift the series in winter. Berlin uses both offsets, so the known zone wins,
  // unlike with the +0930 of the test before.
  for (const char* offset : {"+0100", "+0200"}) {
    const std::string half = std::string("BEGIN:VTIMEZONE\nTZID:Europe/Berlin\nBEGIN:STANDARD\n") +
                             "DTSTART:19700101T000000\nTZOFFSETFROM:" + offset + "\nTZOFFSETTO:" + offset +
                             "\nEND:STANDARD\nEND:VTIMEZONE\n";
    const EventPtr event = ParseOne(
        "BEGIN:VEVENT\nUID:z\nDTSTART;TZID=Europe/Berlin:20250701T030000\nRRULE:FREQ=WEEKLY\nEND:VEVENT\n", half);
    EXPECT_EQ(event->DTStart, kJuly);
    EXPECT_EQ(event->TimeZone, "Europe/Berlin") << "a series keeps its hour in winter";
  }
}

// Every zone in which a clock is put reads the same for others as here.
TEST_F(ICalTest, WrittenZonesSayWhatTheComputerKnows) {
  for (const char* name : {"America/New_York", "America/Santiago", "Africa/Cairo", "Asia/Jerusalem", "Asia/Gaza",
                           "America/Nuuk", "Africa/Casablanca", "Europe/Dublin", "Australia/Lord_Howe", "UTC"}) {
    const std::string text = WriteZone(name, kJuly);
    const std::optional<std::vector<Component>> components = ParseComponents(text);
    ASSERT_TRUE(components && components->size() == 1) << text;
    // The rules are rebuilt from the written text alone, so that nothing the computer knows about
    // the name can hide a mistake in it.
    const ZoneRules rules(components->front());
    // The extra minute moves the samples slowly through the hours of the day over about fifteen
    // years, so they meet changes of the clock at varying distances. The assertion ends the test
    // at the first difference instead of reporting thousands.
    for (int64_t time = kJuly; time < kJuly + 15 * 366 * 86400; time += 6 * 3600 + 60) {
      const platform::CalendarTime found = rules.ToWallClock(time), expected = ToWallClock(time, name);
      ASSERT_EQ(FormatDateTime(found), FormatDateTime(expected)) << text;
    }
  }
}

TEST_F(ICalTest, DaysWithoutMidnightAreDays) {
  for (const char* zone : {"America/Santiago", "Asia/Beirut", "America/New_York"}) {
    setenv("TZ", zone, 1);
    tzset();
    // In Santiago and Beirut the clock skips midnight on one of these days, so the day begins at
    // 01:00. In New York midnight exists, but March 14 has 23 hours. Going through all the pairs
    // also covers ordinary days.
    for (const char* day : {"20270905", "20270328", "20270314"}) {
      const std::string start = std::string("DTSTART;VALUE=DATE:") + day;
      const EventPtr event =
          ParseOne("BEGIN:VEVENT\nUID:d\n" + start + "\nDTEND;VALUE=DATE:" + day + "\nSUMMARY:a\nEND:VEVENT\n");
      EXPECT_EQ(FormatDate(ToWallClock(event->DTStart, "")), day) << zone;
      // Day numbers are compared rather than seconds, since such a day is shorter than 86400
      // seconds.
      EXPECT_EQ(GetDayNumber(event->GetEndTime()) - GetDayNumber(event->DTStart), 1) << zone << " one day at least";
      // Storing the computed end and changing the summary forces the dates to be written anew from
      // moments that need not be midnight.
      event->DTEnd = event->GetEndTime();
      event->Summary = "b";
      EXPECT_NE(event->ToICalString().find(start + "\r\n"), std::string::npos) << event->ToICalString();
    }
  }
}

TEST_F(ICalTest, CalendarsCarryTheirZones) {
  Calendar calendar;
  calendar.method = 3;
  calendar.events.push_back(ParseOne(kMeeting));
  const std::string text = calendar.ToICalString();
  EXPECT_TRUE(text.starts_with("BEGIN:VCALENDAR\r\nMETHOD:CANCEL\r\nPRODID:-//Brellin//Quorvane\r\nVERSION:2.0\r\n"));
  EXPECT_NE(text.find("BEGIN:VTIMEZONE\r\nTZID:Europe/Berlin\r\n"), text.npos) << text;
  // Somebody who does not know the zone finds there which time held at the meeting.
  const size_t since = text.find("\nDTSTART:", text.find("BEGIN:DAYLIGHT"));
  ASSERT_NE(since, text.npos) << text;
  // The first eight characters after the nine of the search text are the date. Dates in this form
  // sort like text, so the summer rule is shown to begin before July 1, 2025.
  EXPECT_LT(text.substr(since + 9, 8), FormatUtc(kJuly).substr(0, 8)) << text;
  Calendar again;
  ASSERT_TRUE(again.Parse(text));
  EXPECT_EQ(again.method, 3);
  EXPECT_EQ(again.events.at(0)->DTStart, kJuly);
  // One event that cannot be written, here for want of a Uid, makes the whole calendar empty
  // rather than leaving that event out.
  calendar.events.push_back(std::make_shared<Event>());
  EXPECT_EQ(calendar.ToICalString(), "");
}

TEST_F(ICalTest, HostileAndBrokenFiles) {
  Calendar calendar;
  // An event from before shows that a failed Parse empties the list, so a caller cannot take old
  // events for new ones.
  calendar.events.push_back(std::make_shared<Event>());
  EXPECT_FALSE(calendar.Parse("no calendar"));
  EXPECT_TRUE(calendar.events.empty());
  std::string deep;
  // Half a million components open inside each other and none is closed. The reader has to give up
  // in good order rather than go down one call per level until the stack is full.
  for (int i = 0; i < 500000; ++i) deep += "BEGIN:VEVENT\n";
  EXPECT_FALSE(calendar.Parse(deep));
  std::string many = "BEGIN:VCALENDAR\n";
  // This makes 20001 events, which is too many, and none of them may be left in the list.
  for (int i = 0; i <= 20000; ++i) many += "BEGIN:VEVENT\nEND:VEVENT\n";
  EXPECT_FALSE(calendar.Parse(many + "END:VCALENDAR"));
  EXPECT_TRUE(calendar.events.empty());

  const EventPtr event = ParseOne(
      "BEGIN:VEVENT\nUID:b\nDTSTART:20251301T000000\nDURATION:P99999999999D\nSUMMARY:\xFF\nnonsense\nSEQUENCE:x\n"
      "DTEND\nEXDATE:,,20250101T000000Z,x\nBEGIN:VALARM\nTRIGGER:soon\nEND:VALARM\nEND:VTODO\nATTENDEE;CN=\"x:y\nEND:"
      "VEVENT \n");
  // Each bad line costs only its own value: month 13 gives a start of 0, an impossible duration
  // counts as 0, a byte that is not UTF-8 becomes U+FFFD, and one of four excluded dates remains.
  // The alarm goes because its trigger cannot be read. The stray END:VTODO and the blank after the
  // last END do no harm.
  EXPECT_EQ(event->DTStart, 0);
  EXPECT_EQ(event->GetDurationSeconds(), 0);
  EXPECT_EQ(event->Summary, "\uFFFD");
  EXPECT_EQ(event->ExDate.size(), 1u);
  EXPECT_TRUE(event->alarms.empty());
  EXPECT_NE(event->ToICalString(), "");
}

// Some programs keep the HTML form of a text in a parameter, or a whole file in a line.
TEST_F(ICalTest, LongLinesStayAndWhatNoCalendarNeedsIsNotRead) {
  const std::string much(200'000, 'x'), slashes(200'000, '/');
  const std::string lines[] = {
      "DESCRIPTION;ALTREP=\"data:text/html," + much + "\":Hello", "ATTACH:" + much, "RRULE:FREQ=DAILY;X=" + much,
      "RDATE;VALUE=PERIOD:20250702T010000Z/PT1H,20250703T010000Z/PT1H/PT1H,20250704T010000Z" + slashes};
  std::string event = "BEGIN:VEVENT\r\nUID:l\r\nDTSTART;TZID=Asia" + slashes + ":20250701T090000\r\n";
  for (const std::string& line : lines) event += line + "\r\n";
  const EventPtr read = ParseOne(event + "END:VEVENT\r\n");
  // A zone name with so many slashes is unknown, so 09:00 is taken as local time.
  EXPECT_EQ(read->DTStart, kJuly);
  EXPECT_EQ(read->Description, "Hello");
  // The overlong rule is not read into the field. In RDATE the first period remains, while the one
  // with a second slash and the one with the endless tail are dropped.
  EXPECT_EQ(read->RRule, "");
  EXPECT_EQ(read->RDate, std::vector<std::string>{"20250702T010000Z/PT1H"});
  EXPECT_EQ(FindZone(std::string(300, 'x') + "/Europe/Berlin"), "");

  read->Summary = "new";
  // The edit forces the event to be written anew, and even the lines that were not read must come
  // out unchanged, once each.
  const std::string text = read->ToICalString();
  const std::optional<std::vector<Component>> written = ParseComponents(text);
  for (const std::string& line : lines) {
    EXPECT_EQ(std::ranges::count(written->front().lines, line, &ContentLine::text), 1) << line.substr(0, 20);
  }
}

// What each side has made of an event that both had as "a" at 9:00.
TEST_F(ICalTest, EditsOfBothSidesAreJoined) {
  // Puts the lines into an event with a fixed UID. They may close that event and open another,
  // which is how the series below get their exceptions.
  const auto read = [](const std::string& lines) {
    Calendar file;
    EXPECT_TRUE(file.Parse("BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:u\nDTSTAMP:20250101T000000Z\n" + lines +
                           "END:VEVENT\nEND:VCALENDAR\n"));
    return file.events;
  };
  const std::string nine = "DTSTART:20250701T010000Z\n", ten = "DTSTART:20250701T020000Z\n",
                    eleven = "DTSTART:20250701T030000Z\n", a = "SUMMARY:a\n", b = "SUMMARY:b\n", c = "SUMMARY:c\n";
  const std::string guests = "ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:li@x\nATTENDEE;PARTSTAT=";
  const struct {
    std::string known, there, edited, joined;
    bool is_edited;
  } cases[] = {
      {nine + a, nine + b, ten + a, ten + b, true},
      {nine + a, nine + b, nine + a, nine + b, false},
      {nine + a, nine + b, nine + b, nine + b, false},
      // Notes are kept, and so is what gives way.
      {nine + a + "DESCRIPTION:x\n", nine + a + "DESCRIPTION:y\n", nine + a + "DESCRIPTION:z\n",
       nine + a + "DESCRIPTION:y\\nz\n", true},
      {nine + a, ten + b, eleven + c, eleven + c + "DESCRIPTION:b\\n2025-07-01 10:00\n", true},
      // Li has accepted, and the user has asked Bo to come.
      {nine + a + "ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:li@x\n", nine + a + "ATTENDEE;PARTSTAT=ACCEPTED:mailto:li@x\n",
       nine + a + guests + "NEEDS-ACTION:mailto:bo@x\n",
       nine + a + "ATTENDEE;PARTSTAT=ACCEPTED:mailto:li@x\nATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:bo@x\n", true},
  };
  // The first version is what both sides knew, the second what is there now, the third the user's.
  // A field that one side changed takes that change. If both changed the start or summary, the
  // user's wins and the other goes into the description: 02:00 UTC appears there as 10:00,
  // Shanghai time. is_edited tells whether the result differs from what is there.
  for (const auto& [known, there, edited, expected, is_edited] : cases) {
    const JoinedEvents joined = JoinEdits(WriteVersion(read(known)), read(there), read(edited));
    EXPECT_EQ(joined.is_edited, is_edited) << there << edited;
    // Serves as a comparison of events: if joining finds nothing edited, the result equals the
    // expected event.
    const JoinedEvents same = JoinEdits("", read(expected), joined.events);
    EXPECT_FALSE(same.is_edited) << WriteVersion(joined.events) << "is not\n" << expected;
  }
  // The user has moved the second day, until now like its series; somebody else has given it a room.
  const std::string series = nine + a + "RRULE:FREQ=DAILY;COUNT=3\n",
                    second = "END:VEVENT\nBEGIN:VEVENT\nUID:u\nRECURRENCE-ID:20250702T010000Z\n";
  const std::string here = second + "DTSTART:20250702T050000Z\n" + a,
                    there = second + "DTSTART:20250702T010000Z\nLOCATION:9\n" + a;
  const EventPtr day = JoinEdits(WriteVersion(read(series)), read(series + there), read(series + here)).events.at(1);
  // Moving the day and giving it a room do not conflict, so the start is 05:00 UTC on July 2, the
  // room is 9 and no note is added.
  EXPECT_EQ(std::tuple(day->DTStart, day->Location, day->Description), std::tuple(1751432400, "9", ""));
  // Or the series has moved there: its second day is still the one that the user has moved.
  const std::vector<EventPtr> days =
      JoinEdits(WriteVersion(read(series)), read(ten + a + "RRULE:FREQ=DAILY;COUNT=3\n"), read(series + here)).events;
  ASSERT_EQ(days.size(), 2u);
  // The RecurrenceID has followed the series from 01:00 to 02:00 UTC on July 2, or the exception
  // would match no day of it. The user's own start at 05:00 stays.
  EXPECT_EQ(std::tuple(days[1]->RecurrenceID, days[1]->DTStart), std::tuple(1751421600, 1751432400));
  // Or its first day was cut off there: the others are still those that they were.
  const std::vector<EventPtr> left =
      JoinEdits(WriteVersion(read(series)), read("DTSTART:20250702T010000Z\n" + a + "RRULE:FREQ=DAILY;COUNT=2\n"),
                read(series + "EXDATE:20250703T010000Z\n" + here))
          .events;
  ASSERT_EQ(left.size(), 2u);
  // Here the series starts a day later but has one day fewer, so its days were not moved. The
  // RecurrenceID stays at 01:00 UTC on July 2; shifting it by a day would hit July 3, which the
  // user has excluded.
  EXPECT_EQ(std::tuple(left[1]->RecurrenceID, left[1]->DTStart), std::tuple(1751418000, 1751432400));
  EXPECT_EQ(left[0]->ExDate, std::vector<std::string>{"20250703T010000Z"});
  // Of two versions that were sent it has one: neither is the work of others.
  const std::string sent = WriteVersion(read(nine + a)) + WriteVersion(read(nine + b));
  for (const std::string& there : {a, b}) {
    // Both a and b are known versions, so the user's c replaces either one without leaving it as a
    // note.
    EXPECT_EQ(JoinEdits(sent, read(nine + there), read(nine + c)).events.at(0)->Description, "");
    EXPECT_EQ(JoinEdits(sent, read(nine + there), read(nine + c)).events.at(0)->Summary, "c");
  }
}

}  // namespace
}  // namespace ical
