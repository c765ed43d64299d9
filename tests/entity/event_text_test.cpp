/*
 * Checks the sentences that describe an event to a reader: the rule of a series in Chinese words,
 * the span of time it takes, and the prefix of a meeting mail's subject. Whole strings are
 * compared except where zones are crossed, so a changed comma fails too. Dates depend on the local
 * zone, which belongs to the whole process, so the tests that need one set TZ and call tzset
 * before they format.
 */
#include "entity/event_text.h"

#include <gtest/gtest.h>

#include "entity/ical_event_text.h"
#include "entity/series_change.h"

namespace shared {
namespace {

TEST(EventTextTest, RulesInWords) {
  // BYSETPOS is put in order with positions from the end last: -1,2,-3 reads as 2, -3, -1. Days in
  // a row become one range, here 1 to 6. Unreadable parts are skipped, but without a usable FREQ a
  // fixed phrase comes back. UNTIL at 15:59:59 UTC is 23:59:59 in Shanghai, so it still names June
  // 30.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"FREQ=DAILY", "每天"},
      {"FREQ=DAILY;INTERVAL=3;COUNT=4", "每3天，共4次"},
      {"FREQ=WEEKLY;BYDAY=MO,WE", "每周的周一、周三"},
      {"FREQ=DAILY;BYDAY=MO,FR", "每周的周一、周五"},
      {"FREQ=MONTHLY;BYMONTHDAY=1,-1", "每月的第1天、倒数第1天"},
      {"FREQ=MONTHLY;BYDAY=SU;BYSETPOS=-1", "每月倒数第1个星期的周日"},
      {"FREQ=MONTHLY;BYDAY=SU;BYSETPOS=-1,2,-3", "每月第2个星期、倒数第3个星期、倒数第1个星期的周日"},
      {"FREQ=MONTHLY;BYDAY=2TU;COUNT=6", "每月第2个周二，共6次"},
      {"FREQ=MONTHLY;BYDAY=MO,-1FR", "每月周一、倒数第1个周五"},
      {"FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13", "每月第13天的周五"},
      {"FREQ=MONTHLY;BYDAY=TH;BYMONTHDAY=-1,1,2,3,4,5,6", "每月倒数第1天、第1天至第6天的周四"},
      {"freq=yearly;bymonth=3;byday=su;bysetpos=2", "每年3月第2个星期的周日"},
      {"FREQ=YEARLY;BYMONTH=3,4;BYMONTHDAY=5", "每年3月、4月的第5天"},
      {"FREQ=YEARLY;BYWEEKNO=-1", "每年的倒数第1周"},
      {"FREQ=YEARLY;BYYEARDAY=100", "每年的第100天"},
      {"FREQ=DAILY;UNTIL=20250630T155959Z", "每天，结束于：2025-6-30"},
      {"FREQ=DAILY;UNTIL=20250630", "每天，结束于：2025-6-30"},
      {"FREQ=WEEKLY;BYDAY=MO,XX,,99TU;INTERVAL=x", "每周的周一"},
      {"FREQ=HOURLY", "不可描述的重复"},
      {"INTERVAL=2", "不可描述的重复"},
  };
  setenv("TZ", "Asia/Shanghai", 1);
  tzset();
  for (const auto& [rule, text] : cases) EXPECT_EQ(DescribeRecurrenceRule(rule, true), text) << rule;
  EXPECT_EQ(DescribeRecurrenceRule("FREQ=DAILY;UNTIL=20250630", false), "每天");
}

TEST(EventTextTest, TimesOfEvents) {
  // The end is exclusive: a span up to 20190509 reads as ending on 5-8. AllDay is not set below,
  // so the wording has to follow from the two times.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"20190506T090000", "20190506T103000", "2019-5-6 周一 9:00～10:30"},
      {"20190506T220000", "20190507T010000", "2019-5-6 22:00 到 2019-5-7 1:00"},
      {"20190506", "20190507", "2019-5-6 周一 全天"},
      {"20190506", "20190509", "2019-5-6 到 2019-5-8 全天"},
      {"20191026", "20191028", "2019-10-26 到 2019-10-27 全天"},  // 49 hours
  };
  setenv("TZ", "Europe/Berlin", 1);
  tzset();
  for (const auto& [start, end, text] : cases) {
    ical::Event event;
    event.DTStart = ical::ParseTimeText(start, "").value();
    event.DTEnd = ical::ParseTimeText(end, "").value();
    EXPECT_EQ(FormatEventTime(event), text);
    event.RRule = "FREQ=DAILY";
    EXPECT_EQ(FormatEventTime(event), text + std::string("，重复时间：每天"));
  }
}

// People elsewhere name the days of their own calendar.
TEST(EventTextTest, RulesOfOtherZones) {
  // 21:00 in New York is 10:00 of the next day in Shanghai, so weekdays and month days move by one
  // and December 31 becomes January 1. 9:00 there is 22:00 of the same day here and moves nothing.
  const struct {
    const char *start, *zone, *rule, *text;
  } cases[] = {
      {"20261230T210000", "America/New_York", "FREQ=WEEKLY;BYDAY=WE,SA", "每周的周四、周日"},
      {"20261230T090000", "America/New_York", "FREQ=WEEKLY;BYDAY=WE", "每周的周三"},
      {"20261230T030000", "Pacific/Auckland", "FREQ=WEEKLY;BYDAY=WE", "每周的周二"},
      {"20261226T210000", "America/New_York", "FREQ=MONTHLY;BYDAY=SA;BYMONTHDAY=22,23,24,25,26,27,28",
       "每月第23天至第29天的周日"},
      {"20261231T210000", "America/New_York", "FREQ=YEARLY;BYMONTH=12;BYMONTHDAY=31", "每年1月的第1天"},
      {"20261230T210000", "America/New_York", "FREQ=DAILY", "每天"},
  };
  setenv("TZ", "Asia/Shanghai", 1);
  tzset();
  for (const auto& [start, zone, rule, text] : cases) {
    const ical::Event event{.DTStart = ical::ParseTimeText(start, zone).value(), .TimeZone = zone, .RRule = rule};
    EXPECT_TRUE(FormatEventTime(event).ends_with(text)) << FormatEventTime(event);
  }
  const int64_t evening = ical::ParseTimeText("20261230T210000", "America/New_York").value();
  EXPECT_EQ(GetRuleHere({.DTStart = evening, .TimeZone = "America/New_York"}), "");  // what happens once does so here
}

TEST(EventTextTest, SubjectsOfAnswers) {
  // The first number is the calendar's method, 1 for a request and 3 for a cancellation.
  EXPECT_EQ(GetMeetingSubjectPrefix(1, 0, false), "会议更新：");
  EXPECT_EQ(GetMeetingSubjectPrefix(2, 3, true), "Tentatively accepted: ");
  EXPECT_EQ(GetMeetingSubjectPrefix(2, 4, true), "");
  EXPECT_EQ(GetMeetingSubjectPrefix(3, 2, true), "Meeting cancelled: ");
  EXPECT_EQ(GetMeetingSubjectPrefix(0, 1, false), "");
}

}  // namespace
}  // namespace shared
