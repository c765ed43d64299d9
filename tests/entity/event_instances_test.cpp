/*
 * Checks how events with rules, extra dates and exceptions unfold into occurrences within a
 * window, how a series moves when one occurrence is dragged, and when alarms ring. Parse turns a
 * few lines into an event, GetInstances unfolds it, and List gives the starts as UTC text, so
 * expected values do not depend on the computer's zone. The zone itself is state of the whole
 * process: Time reads text without a Z by it, so it matters whether a call comes before or after
 * SetZone.
 */
#include "entity/event_instances.h"

#include <gtest/gtest.h>

#include <sstream>

#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "entity/series_change.h"
#include "platform/base/time.h"
#include "tests/support/test_support.h"

namespace shared {
namespace {

constexpr int64_t kDay = 86400;

// A test may leave another zone behind. SetUp puts Shanghai back before the next one, so the order
// of the tests does not matter.
class EventInstancesTest : public testing::Test {
 protected:
  void SetUp() override { SetZone("Asia/Shanghai"); }
  static void SetZone(const char* zone) {
    setenv("TZ", zone, 1);
    // The C library takes over a changed TZ only when it is told to.
    tzset();
  }

  // lines: of the VEVENT.
  static ical::Event Parse(const std::string& lines) {
    // The result is a copy, because the calendar that holds the event ends with this function.
    ical::Calendar calendar;
    EXPECT_TRUE(calendar.Parse("BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:u\n" + lines + "\nEND:VEVENT\nEND:VCALENDAR\n"));
    return *calendar.events.at(0);
  }
  static int64_t Time(const char* text) { return ical::ParseTimeText(text, "").value(); }  // local, or with Z
  // The starts in the order GetInstances returns them. The limits are read in the zone set at the
  // moment; replaced holds starts that are to be left out.
  static std::vector<std::string> List(const ical::Event& event, const char* from, const char* to,
                                       const std::vector<int64_t>& replaced = {}) {
    std::vector<std::string> starts;
    for (const EventInstance& instance : GetInstances(event, {Time(from), Time(to)}, replaced)) {
      starts.push_back(ical::FormatUtc(instance.start));
    }
    return starts;
  }
  using Texts = std::vector<std::string>;
};

// Its zone is in no database, and the computer is elsewhere.
TEST_F(EventInstancesTest, RepeatByTheClockOfAZoneThatOnlyTheInvitationExplains) {
  std::string zone = ical::WriteZone("Europe/Berlin", 0);
  // Only the first mention is renamed, which is the zone's own name. The rules for summer and
  // winter time stay those of Berlin.
  zone.replace(zone.find("Europe/Berlin"), 13, "My zone");
  ical::Calendar calendar;
  ASSERT_TRUE(calendar.Parse("BEGIN:VCALENDAR\n" + zone +
                             "BEGIN:VEVENT\nUID:u\nDTSTART;TZID=My zone:20250328T090000\nRRULE:FREQ=DAILY;COUNT=4\n"
                             "EXDATE;TZID=My zone:20250329T090000\nEND:VEVENT\nEND:VCALENDAR\n"));
  // Nine o'clock is 08:00Z on 28 March and 07:00Z from the 30th, when summer time begins. The
  // excluded 29th still counts among the four, so the series ends on the 31st.
  const Texts expected = {"20250328T080000Z", "20250330T070000Z", "20250331T070000Z"};
  EXPECT_EQ(List(*calendar.events.at(0), "20250301", "20250501"), expected);
  // So it does for whoever gets it from us, also after a change.
  calendar.events[0]->Summary = "x";
  ical::Calendar sent;
  ASSERT_TRUE(sent.Parse(calendar.ToICalString()));
  EXPECT_EQ(List(*sent.events.at(0), "20250301", "20250501"), expected) << calendar.ToICalString();
}

// "Change all": what was taken out of a series or changed in it is known by its start, and goes along.
TEST_F(EventInstancesTest, OccurrencesAreFoundAgainInAMovedSeries) {
  // The occurrence at from is dragged to to; first is the start the series must then have. Each
  // pair in found names an old start and its new one, where "" means that it has no counterpart.
  struct Move {
    const char *lines, *from, *to, *first;
    std::vector<std::pair<const char*, const char*>> found;
  };
  // In the first case Monday the 10th goes to Friday the 14th at ten. Monday the 3rd thus becomes
  // Friday the 7th, and Wednesday the 5th is now the earliest day, so the series starts there. The
  // hour changes for Wednesday as well. In the third case the series moves by two years, and what
  // was 52 weeks after the old start is 52 weeks after the new one.
  const Move moves[] = {
      // Of several days only Monday moves; Wednesday of the first week is still there.
      {"DTSTART:20250303T090000Z\nRRULE:FREQ=WEEKLY;BYDAY=MO,WE",
       "20250310T090000Z",
       "20250314T100000Z",
       "20250305T100000Z",
       {{"20250305T090000Z", "20250305T100000Z"}, {"20250310T090000Z", "20250314T100000Z"}}},
      // Tuesday becomes a second Wednesday, and the hour is another one.
      {"DTSTART:20250303T090000Z\nRRULE:FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR",
       "20250304T090000Z",
       "20250305T100000Z",
       "20250303T100000Z",
       {{"20250307T090000Z", "20250307T100000Z"}, {"20250305T090000Z", "20250305T100000Z"}, {"20250304T090000Z", ""}}},
      {"DTSTART:20250303T090000Z\nRRULE:FREQ=WEEKLY",
       "20250303T090000Z",
       "20270305T090000Z",
       "20270305T090000Z",
       {{"20260302T090000Z", "20280303T090000Z"}, {"20260303T090000Z", ""}}},
      {"DTSTART;VALUE=DATE:20250303\nRRULE:FREQ=DAILY;INTERVAL=2",
       "20250305",
       "20250304",
       "20250302",
       {{"20250307", "20250306"}}},
      // The day before the first is the last one, whatever the month.
      {"DTSTART:20250601T090000Z\nRRULE:FREQ=MONTHLY",
       "20250701T090000Z",
       "20250630T100000Z",
       "20250531T100000Z",
       {{"20250701T090000Z", "20250630T100000Z"}, {"20250901T090000Z", "20250831T100000Z"}}},
      {"DTSTART:20250601T090000Z\nRRULE:FREQ=MONTHLY", "20250701T090000Z", "20250628T090000Z", "20250628T090000Z", {}},
      // No rule names the day after the last workday.
      {"DTSTART:20250131T090000Z\nRRULE:FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1",
       "20250131T090000Z",
       "20250201T100000Z",
       "20250131T100000Z",
       {{"20250228T090000Z", "20250228T100000Z"}}},
      {"DTSTART:20250131T090000Z\nRRULE:FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1",
       "20250131T090000Z",
       "20250401T100000Z",
       "20250430T100000Z",
       {}},
      {"DTSTART:20250113T090000Z\nRRULE:FREQ=MONTHLY;BYDAY=MO;BYSETPOS=2",
       "20250113T090000Z",
       "20250114T100000Z",
       "20250114T100000Z",
       {{"20250210T090000Z", "20250211T100000Z"}}},
      // Not each month has a 31st.
      {"DTSTART:20250131T090000Z\nRRULE:FREQ=MONTHLY;BYMONTHDAY=31",
       "20250131T090000Z",
       "20250130T100000Z",
       "20250130T100000Z",
       {{"20250531T090000Z", "20250530T100000Z"}, {"20250831T090000Z", "20250830T100000Z"}}},
  };
  for (const Move& move : moves) {
    const ical::Event before = Parse(move.lines);
    ical::Event after = before;
    // Only the start and the rule of the copy change; the old event is still needed to look up
    // occurrences.
    MoveSeries(Time(move.from), Time(move.to), &after);
    EXPECT_EQ(after.DTStart, Time(move.first)) << after.RRule;
    for (const auto& [old, now] : move.found) {
      // A start that finds no counterpart leaves the map empty, which is compared as "".
      const std::map<int64_t, int64_t> found = FindOccurrences(before, after, {Time(old)});
      EXPECT_EQ(found.empty() ? "" : ical::FormatUtc(found.begin()->second), *now ? ical::FormatUtc(Time(now)) : "")
          << old;
    }
  }
}

// Mondays and Wednesdays at eight there are the evenings before them here.
TEST_F(EventInstancesTest, ASeriesFromElsewhereKeepsItsDaysHereAtAnotherHour) {
  SetZone("America/New_York");
  // Monday 08:00 in Shanghai is Sunday 20:00 in New York, and Wednesday is Tuesday evening.
  const ical::Event before =
      Parse("DTSTART;TZID=Asia/Shanghai:20250609T080000\nRRULE:FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,WE");
  const struct {
    const char *to, *tuesday;
    Texts starts;
  } moves[] = {
      {"20250610T090000", "20250610T130000Z", {"20250608T130000Z", "20250610T130000Z", "20250622T130000Z"}},
      {"20250611T090000", "20250611T130000Z", {"20250608T130000Z", "20250611T130000Z", "20250622T130000Z"}},
      {"20250610T220000", "20250611T020000Z", {"20250609T020000Z", "20250611T020000Z", "20250623T020000Z"}},
  };
  // Tuesday's occurrence is dragged, and Sunday's takes over the hour but keeps its day. Sunday
  // the 8th and Tuesday the 10th lie on either side of a Monday, where a week may begin, yet they
  // must stay in the same fortnight: the next Sunday is the 22nd, not the 15th.
  for (const auto& [to, tuesday, starts] : moves) {
    ical::Event after = before;
    MoveSeries(Time("20250610T200000"), Time(to), &after);
    EXPECT_EQ(List(after, "20250601", "20250624"), starts) << to << after.RRule;
    const std::vector<int64_t> old = {Time("20250608T200000"), Time("20250610T200000")};
    const std::map<int64_t, int64_t> found = FindOccurrences(before, after, old);
    // Both must be found before at() is used, which throws for a missing key.
    ASSERT_EQ(found.size(), 2) << to;
    EXPECT_EQ(ical::FormatUtc(found.at(old[0])), starts[0]);
    EXPECT_EQ(ical::FormatUtc(found.at(old[1])), tuesday);
  }

  // The evening before the last Friday is not always the last Thursday, also when the hour is changed again.
  ical::Event last = Parse("DTSTART;TZID=Asia/Shanghai:20250530T080000\nRRULE:FREQ=MONTHLY;BYDAY=-1FR");
  // In July 2025 the last Friday is the 25th, so its eve is Thursday the 24th, while the last
  // Thursday is the 31st. A rule that simply named the last Thursday would fail there.
  const Texts hours[] = {{"20250529T140000Z", "20250626T140000Z", "20250724T140000Z", "20250828T140000Z"},
                         {"20250530T010000Z", "20250627T010000Z", "20250725T010000Z", "20250829T010000Z"}};
  MoveSeries(Time("20250529T200000"), Time("20250529T100000"), &last);
  EXPECT_EQ(List(last, "20250501", "20250901"), hours[0]) << last.RRule;
  // This move starts from the outcome of the previous one, so the rule written by MoveSeries must
  // itself be movable. It goes past midnight UTC, which is why the dates are one higher.
  MoveSeries(Time("20250626T100000"), Time("20250626T210000"), &last);
  EXPECT_EQ(List(last, "20250501", "20250901"), hours[1]) << last.RRule;
  ical::Event fifth = Parse("DTSTART;TZID=Asia/Shanghai:20250530T080000\nRRULE:FREQ=MONTHLY;BYDAY=5FR");
  // The fifth Friday exists only in some months, and its eve may be a fourth Thursday, as on 28
  // August. In January it is still 14:00Z, because Shanghai's clock goes on ruling and not New
  // York's with its winter time.
  const Texts fifths = {"20250529T140000Z", "20250828T140000Z", "20251030T140000Z", "20260129T140000Z"};
  MoveSeries(Time("20250529T200000"), Time("20250529T100000"), &fifth);
  EXPECT_EQ(List(fifth, "20250501", "20260301"), fifths) << fifth.RRule;

  // At noon there it is midnight here, and in winter the day before.
  const ical::Event noon = Parse("DTSTART;TZID=Asia/Shanghai:20250609T123000\nRRULE:FREQ=WEEKLY;BYDAY=MO,WE");
  ical::Event morning = noon;
  // 23:30 on Sunday 28 December is Monday 12:30 in Shanghai. The new time, 09:00, is Sunday 22:00
  // there, so the series moves back by a day in its own zone.
  MoveSeries(Time("20251228T233000"), Time("20251228T090000"), &morning);
  const int64_t wednesday = Time("20250611T003000");
  const std::map<int64_t, int64_t> found = FindOccurrences(noon, morning, {wednesday});
  ASSERT_EQ(found.size(), 1);
  // In June the Wednesday occurrence is at 00:30 here. It must follow by Shanghai's clock to
  // Tuesday 22:00 there, which is 14:00Z on the 10th.
  EXPECT_EQ(ical::FormatUtc(found.at(wednesday)), "20250610T140000Z");
}

// Each row of the table holds zone, start, rule, the two ends of the window and then the expected
// starts, as many as there are.
TEST_F(EventInstancesTest, RepeatAsDateutilSays) {
  std::istringstream table(test::ReadText(test::DataFile("recurrences.tsv")));
  int count = 0;
  for (std::string line; std::getline(table, line); ++count) {
    std::istringstream columns(line);
    std::string zone, start, rule;
    columns >> zone >> start >> rule;
    TimeWindow window;
    columns >> window.start >> window.end;
    std::vector<int64_t> expected, found;
    for (int64_t time = 0; columns >> time;) expected.push_back(time);
    const ical::Event event = Parse("DTSTART;TZID=" + zone + ":" + start + "\nRRULE:" + rule);
    // The table's window includes its end, that of GetInstances does not, hence the added second.
    for (const EventInstance& instance : GetInstances(event, {window.start, window.end + 1}, {})) {
      found.push_back(instance.start);
    }
    EXPECT_EQ(found, expected) << line.substr(0, 150);
  }
  // Without this an empty or missing table would pass, as the loop would check nothing.
  EXPECT_GT(count, 200);
}

TEST_F(EventInstancesTest, ExceptionsAndExtraDates) {
  ical::Event event = Parse(
      "DTSTART;TZID=Europe/Berlin:20250303T090000\nDTEND;TZID=Europe/Berlin:20250303T100000\n"
      "RRULE:FREQ=WEEKLY;COUNT=6\nEXDATE;TZID=Europe/Berlin:20250310T090000\n"
      "RDATE;TZID=Europe/Berlin:20250312T150000\nRDATE;VALUE=PERIOD:20300101T100000Z/PT3H\n");
  // Extra dates are returned wherever they lie: the one of 2030 is far outside the window and
  // still listed.
  EXPECT_EQ(List(event, "20250301", "20250402"), (Texts{"20250303T080000Z", "20250312T140000Z", "20250317T080000Z",
                                                        "20250324T080000Z", "20250331T070000Z", "20300101T100000Z"}));
  // The extra date given as a period has its own length of three hours, not the event's one hour,
  // so it ends at 13:00Z.
  EXPECT_EQ(GetInstances(event, {0, 1}, {}).rbegin()->end, Time("20300101T130000Z"));
  // Of the six starts two are replaced, one made by the rule and one an extra date, which leaves
  // four.
  EXPECT_EQ(List(event, "20250301", "20250402", {Time("20250331T070000Z"), Time("20250312T140000Z")}).size(), 4u);

  // By the clock of its zone, wherever the computer is.
  SetZone("America/New_York");
  EXPECT_EQ(List(event, "20250328", "20250410"),
            (Texts{"20250312T140000Z", "20250331T070000Z", "20250407T070000Z", "20300101T100000Z"}));
}

// A window includes its start but not its end. An hour from 08:00Z is touched by a window that
// begins at 08:59:59, but not by one that begins at 09:00 or ends at 08:00. An event without any
// length still counts at the very start of a window.
TEST_F(EventInstancesTest, WindowsTouchOccurrences) {
  const ical::Event hour = Parse("DTSTART:20250701T080000Z\nDTEND:20250701T090000Z");
  EXPECT_EQ(List(hour, "20250701T085959Z", "20250702").size(), 1u);
  EXPECT_EQ(List(hour, "20250701T090000Z", "20250702").size(), 0u);
  EXPECT_EQ(List(hour, "20250701", "20250701T080000Z").size(), 0u);
  EXPECT_EQ(List(Parse("DTSTART:20250701T080000Z"), "20250701T080000Z", "20250702").size(), 1u);
}

TEST_F(EventInstancesTest, WholeDays) {
  SetZone("Europe/Berlin");
  // The end date is the first day after, so each occurrence lasts two days. The one of 28 March
  // reaches into the window that begins on the 29th.
  const ical::Event event = Parse(
      "DTSTART;VALUE=DATE:20250328\nDTEND;VALUE=DATE:20250330\nRRULE:FREQ=DAILY;INTERVAL=2;UNTIL=20250403\n"
      "EXDATE;VALUE=DATE:20250401");
  // The event was parsed in Berlin and is then unfolded in other zones, where its days must still
  // run from midnight to midnight. In Berlin the days from 30 March to 1 April have only 47 hours,
  // so adding 48 would end at one o'clock.
  const auto check = [&](const char* zone) {
    SetZone(zone);
    Texts days;
    for (const EventInstance& instance : GetInstances(event, {Time("20250329"), Time("20250410")}, {})) {
      const platform::CalendarTime start = platform::ToLocal(instance.start * 1000);
      const platform::CalendarTime end = platform::ToLocal(instance.end * 1000);
      // Hours are not negative, so the sum is zero only if both are midnight.
      EXPECT_EQ(start.hour + end.hour, 0) << zone;
      days.push_back(ical::FormatDate(start) + "-" + ical::FormatDate(end));
    }
    EXPECT_EQ(days, (Texts{"20250328-20250330", "20250330-20250401", "20250403-20250405"})) << zone;
  };
  check("Europe/Berlin");
  check("Asia/Shanghai");  // after a journey
  check("America/New_York");
}

// Their times lie below zero, which stands for none.
TEST_F(EventInstancesTest, ABirthdayFromBefore1970IsOneDayOfTheYear) {
  for (const char* rest : {"", "\nDTEND;VALUE=DATE:19410101", "\nDURATION:P1D"}) {
    const ical::Event birthday = Parse(std::string("DTSTART;VALUE=DATE:19401231\nRRULE:FREQ=YEARLY") + rest);
    // Midnight of 31 December in Shanghai is 16:00Z of the day before. The length must come out as
    // one day, whether it is given by an end, by a duration or not at all.
    EXPECT_EQ(List(birthday, "20260101", "20270101"), Texts{"20261230T160000Z"}) << rest;
  }
}

TEST_F(EventInstancesTest, Alarms) {
  const ical::Event daily = Parse("DTSTART:20250701T080000Z\nDTEND:20250701T090000Z\nRRULE:FREQ=DAILY");
  const TimeWindow window = {Time("20250705T074500Z"), Time("20250707T074500Z")};
  // An alarm is a number and what it counts from: 0 the start, 1 the end, 2 nothing, as it is then
  // a time itself. Quarter to eight on the 5th and on the 7th are both ends of the window, and
  // both ring; the 6th is replaced.
  const auto times = GetAlarmTimes(daily, window, {-900, 0}, {Time("20250706T080000Z")});
  ASSERT_EQ(times.size(), 2u);
  EXPECT_EQ(times.begin()->first, window.start);
  EXPECT_EQ(times.begin()->second.start, window.start + 900);
  EXPECT_EQ(times.rbegin()->first, window.end);
  // A week before, and after the end.
  EXPECT_EQ(GetAlarmTimes(daily, window, {-7 * kDay, 0}, {}).begin()->second.start, Time("20250712T080000Z"));
  // Ten minutes after the end at nine o'clock.
  EXPECT_EQ(GetAlarmTimes(daily, window, {600, 1}, {}).begin()->first, Time("20250705T091000Z"));
  EXPECT_EQ(GetAlarmTimes(daily, window, {window.end, 2}, {}).size(), 1u);
  EXPECT_EQ(GetAlarmTimes(daily, window, {window.end + 1, 2}, {}).size(), 0u);
  // The first of two days that are named one by one rings, too.
  const ical::Event dates = Parse("DTSTART:20250705T080000Z\nRDATE:20250706T080000Z,20250901T080000Z");
  EXPECT_EQ(GetAlarmTimes(dates, window, {0, 0}, {}).size(), 2u);
}

TEST_F(EventInstancesTest, RulesWithoutEndAreBounded) {
  // Some of these rules yield far too many times, some none at all: there is no 30 or 31 February,
  // and day 366 is never the first of a month. Others have intervals near the limit of 32 bits. A
  // search has to give up on all of them by itself.
  const char* const rules[] = {
      "FREQ=SECONDLY",
      "FREQ=SECONDLY;COUNT=2000000000",
      "FREQ=SECONDLY;BYMONTH=2;BYMONTHDAY=30",
      "FREQ=MINUTELY;INTERVAL=2000000000;BYSETPOS=-366",
      "FREQ=YEARLY;INTERVAL=2147483647",
      "FREQ=DAILY;BYMONTHDAY=31;BYMONTH=2",
      "FREQ=YEARLY;BYYEARDAY=366;BYMONTHDAY=1",
  };
  // Every second of every day, written out as lists. With BYSETPOS=-1 a whole year has to be
  // unfolded to find its last second.
  std::string everything = "FREQ=YEARLY;BYMONTH=1,2,3,4,5,6,7,8,9,10,11,12;BYDAY=SU,MO,TU,WE,TH,FR,SA";
  for (const auto& [name, count] : {std::pair("BYHOUR", 24), std::pair("BYMINUTE", 60), std::pair("BYSECOND", 60)}) {
    // The zero is written before the loop, so that a comma can precede each further number.
    everything += std::string(";") + name + "=0";
    for (int i = 1; i < count; ++i) everything += "," + std::to_string(i);
  }
  std::vector<std::string> all(std::begin(rules), std::end(rules));
  all.push_back(everything);
  all.push_back(everything + ";BYSETPOS=-1;COUNT=5");
  const int64_t begin = platform::TicksMs();
  for (const std::string& rule : all) {
    const ical::Event event = Parse("DTSTART:19700101T000000Z\nRRULE:" + rule);
    // The series begins in 1970 and the window in 2025, about 1.75 billion seconds later. Walking
    // there second by second would take too long, so both the results and the steps need a limit.
    EXPECT_LE(GetInstances(event, {Time("20250701"), Time("20250801")}, {}).size(), 10000u) << rule;
  }
  EXPECT_LT(platform::TicksMs() - begin, 10000);  // seconds and more for each rule without a limit
}

}  // namespace
}  // namespace shared
